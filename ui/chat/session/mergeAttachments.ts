import type { AttachmentReference } from '#ui/data/schema/selections.ts'

/** By id: the first keeps its place, the last its choice. */
export function mergeAttachments(...lists: (readonly AttachmentReference[] | null | undefined)[]): AttachmentReference[] {
  return [...new Map(lists.flatMap(list => list ?? []).filter(({ id }) => id).map(attachment => [attachment.id, attachment])).values()]
}
