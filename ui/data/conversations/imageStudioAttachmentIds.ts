import { isRecord } from '#shared/isRecord.ts'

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

export function collectImageStudioAttachmentIds(state: unknown): string[] {
  if (!isRecord(state))
    return []
  return ID_FIELDS.flatMap(([list, idField]) => {
    const entries = state[list]
    return Array.isArray(entries) ? entries.map(entry => idField ? (entry as StudioState | null)?.[idField] : entry) : []
  }).flatMap(id => typeof id === 'string' && id.trim() ? [id.trim()] : [])
}
