/*
 * Collects the attachment ids in a split's image studio state, and puts new ids in their place.
 * Both go by the same table of fields, so a list added there is covered by both. Entries of
 * another shape are skipped when collecting and kept when remapping, and the input itself is not
 * changed.
 */
import type { ConversationTextChatSplitRow } from '#ui/data/schema/schema.ts'

/** Where the media studio's state names attachments: lists of ids, or of records with an id field. */
const ID_FIELDS: [list: string, idField?: string][] = [
  ['history', 'attachmentId'],
  ['activeImageIds'],
  ['spotlightImageIds'],
  ['additionalContext', 'id'],
  ['comparisonImageIds'],
  ['promptHistory', 'historyAttachmentId'],
]

type StudioState = Record<string, unknown>
const isRecord = (value: unknown): value is StudioState => typeof value === 'object' && value !== null && !Array.isArray(value)

export function collectImageStudioAttachmentIds(state: unknown): string[] {
  if (!isRecord(state))
    return []
  // Ids are trimmed, and blank ones and other types dropped: ' a ', '' and 5 give just 'a'.
  // Duplicates stay.
  return ID_FIELDS.flatMap(([list, idField]) => {
    const entries = state[list]
    return Array.isArray(entries) ? entries.map(entry => idField ? (entry as StudioState | null)?.[idField] : entry) : []
  }).flatMap(id => typeof id === 'string' && id.trim() ? [id.trim()] : [])
}

/** The split with its attachments under their new ids; unknown ones keep theirs. */
export function remapSplitAttachmentIds<S extends Pick<ConversationTextChatSplitRow, 'attachments' | 'extras'>>({ split, attachmentIdMap }: { split: S, attachmentIdMap: ReadonlyMap<string, string> }): S {
  // Looks up the trimmed id, as collected above. With 'a' mapped to 'b', ' a ' becomes 'b', while
  // an unknown ' x ' becomes 'x'.
  const remap = <T>(id: T): T | string => typeof id === 'string' && id.trim() ? attachmentIdMap.get(id.trim()) ?? id.trim() : id
  const remapEntry = (entry: unknown, idField?: string) => idField ? isRecord(entry) ? { ...entry, [idField]: remap(entry[idField]) } : entry : remap(entry)

  const attachments = split.attachments?.map(attachment => ({ ...attachment, id: remap(attachment.id) })) ?? split.attachments
  const state = split.extras?.imageStudioState
  if (!isRecord(state))
    return { ...split, attachments }
  // Lists that the state lacks are not added to it.
  const lists = ID_FIELDS.flatMap(([list, idField]) => Array.isArray(state[list]) ? [[list, state[list].map(entry => remapEntry(entry, idField))]] : [])
  return { ...split, attachments, extras: { ...split.extras, imageStudioState: { ...state, ...Object.fromEntries(lists) } } }
}
