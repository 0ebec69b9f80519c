/*
 * Reads and writes the rows of attachments and sorts them into lists by type for selection.
 * Changes to a single attachment pass through one helper, which stamps the time, fails when the
 * row is missing and announces the stored row. Inserts, moves and the release of interrupted
 * processing announce their rows too, after the database has answered. Most functions answer with
 * a Result; releaseInterruptedProcessing does not, so its failures reject.
 */
import type { SQLiteUpdateSetSource } from 'drizzle-orm/sqlite-core'
import type { AttachmentMetadata, AttachmentRow, AttachmentType } from '../schema/schema.ts'
import type { AttachmentReference } from '../schema/selections.ts'
import { desc, eq, inArray, isNull, notInArray, or } from 'drizzle-orm'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { DEFAULT_ATTACHMENTS_STUDIO_FOLDER_ID } from '../folders.ts'
import { mergeExtras } from '../mergeExtras.ts'
import { schemaAttachments as attachments, schemaAttachmentsStudioFolders as folders } from '../schema/schema.ts'
import { announceAttachments } from './attachmentsChanged.ts'

type NewAttachment = typeof attachments.$inferInsert

export interface SelectableAttachment extends AttachmentRow { isSelected: boolean }

export interface SelectableAttachmentsByKind {
  documents: SelectableAttachment[]
  images: SelectableAttachment[]
  webpages: SelectableAttachment[]
  youTubeLinks: SelectableAttachment[]
}

/**
 * The satisfies clause makes the type check fail when an attachment type is added without a list
 * for it.
 */
const LIST_OF_TYPE = { document: 'documents', image: 'images', webpage: 'webpages', youTubeLink: 'youTubeLinks' } as const satisfies Record<
  AttachmentType,
  keyof SelectableAttachmentsByKind
>

/**
 * Keeps the order of the rows within each list. A row whose type has no list, which only stored
 * data could bring, is skipped.
 */
export function groupByKind(rows: readonly SelectableAttachment[]): SelectableAttachmentsByKind {
  const lists: SelectableAttachmentsByKind = { documents: [], images: [], webpages: [], youTubeLinks: [] }
  for (const row of rows)
    lists[LIST_OF_TYPE[row.type]]?.push(row)
  return lists
}

/**
 * An empty list is answered without the database, since an insert without values is an error in
 * drizzle.
 */
export function saveAttachments(rows: NewAttachment[]): Promise<Result<AttachmentRow[]>> {
  return Result.from(async () => rows.length > 0 ? announceAttachments(await getWorkspaceDb().insert(attachments).values(rows).returning()) : [])
}

export type PendingAttachment = Pick<NewAttachment, 'name' | 'fileId' | 'metadata' | 'extras' | 'folderId'>

/** The rows of files that are written already. */
export function saveAttachmentRecords(
  pending: PendingAttachment[],
  type: AttachmentType,
  folderId = DEFAULT_ATTACHMENTS_STUDIO_FOLDER_ID,
): Promise<Result<AttachmentRow[]>> {
  // A record's own folder wins over the shared one, and null counts as not given: with folderId
  // 'x' for the call, records with 'y' and null go to 'y' and 'x'.
  return saveAttachments(pending.map(record => ({ ...record, type, folderId: record.folderId ?? folderId })))
}

export function fetchAllAttachments(): Promise<Result<AttachmentRow[]>> {
  return Result.from(() => getWorkspaceDb().select().from(attachments).orderBy(desc(attachments.createdAt)))
}

export function fetchNewestAttachments(count: number): Promise<Result<AttachmentRow[]>> {
  return Result.from(() => getWorkspaceDb().select().from(attachments).orderBy(desc(attachments.createdAt)).limit(count))
}

export function fetchAttachmentsOfType(type: AttachmentType): Promise<Result<AttachmentRow[]>> {
  return Result.from(() => getWorkspaceDb().select().from(attachments).where(eq(attachments.type, type)).orderBy(desc(attachments.createdAt)))
}

/** In the order of the ids; unknown ones are left out. */
export function fetchAttachmentsByIds(ids: readonly string[]): Promise<Result<AttachmentRow[]>> {
  return Result.from(async () => {
    // The database promises no order for a list of ids, so the rows are put in order through the
    // map. The set drops repeats: 'b', 'a', 'b' and an unknown 'x' give the rows of b and a.
    const rows = ids.length > 0 ? await getWorkspaceDb().select().from(attachments).where(inArray(attachments.id, [...new Set(ids)])) : []
    const byId = new Map(rows.map(row => [row.id, row]))
    return [...new Set(ids)].flatMap(id => byId.get(id) ?? [])
  })
}

/** The default folder also holds what lies in no known one, as the library shows it. */
export function fetchAttachmentsByFolderIds(folderIds: readonly string[]): Promise<Result<AttachmentRow[]>> {
  // The check for null is needed beside notInArray, because in SQL a null compared with a list is
  // neither in nor out of it. For other folders this stays undefined, and drizzle's or leaves it
  // out.
  const isHomeless = folderIds.includes(DEFAULT_ATTACHMENTS_STUDIO_FOLDER_ID)
    ? or(isNull(attachments.folderId), notInArray(attachments.folderId, getWorkspaceDb().select({ id: folders.id }).from(folders)))
    : undefined
  return Result.from(() =>
    folderIds.length > 0
      ? getWorkspaceDb().select().from(attachments).where(or(inArray(attachments.folderId, [...folderIds]), isHomeless)).orderBy(desc(attachments.createdAt))
      : [],
  )
}

export async function loadSelectableAttachments(references: readonly AttachmentReference[] | null = []): Promise<Result<SelectableAttachmentsByKind>> {
  // A missing or null isSelected counts as not selected. When an id occurs twice, it keeps its
  // first position but takes the last isSelected. References to deleted attachments drop out in
  // the fetch.
  const chosen = new Map(references?.map(({ id, isSelected }) => [id, isSelected === true]))
  return (await fetchAttachmentsByIds([...chosen.keys()])).map(rows => groupByKind(rows.map(row => ({ ...row, isSelected: chosen.get(row.id)! }))))
}

/** One statement reads and writes, so that of two writers neither undoes the other. */
function change(attachmentId: string, values: SQLiteUpdateSetSource<typeof attachments>): Promise<Result<AttachmentRow>> {
  return Result.from(async () => {
    // Drizzle leaves out columns whose value is undefined, so callers can pass undefined for what
    // should stay and null for what should be emptied.
    const [row] = await getWorkspaceDb()
      .update(attachments)
      .set({ ...values, updatedAt: new Date().toISOString() })
      .where(eq(attachments.id, attachmentId))
      .returning()
    // An update that matches nothing is no error for the database. Without this check an unknown
    // id would look like success.
    if (!row)
      throw new Error('Attachment not found')
    announceAttachments([row])
    return row
  })
}

/**
 * Gives null rather than an empty list when no tag is left, so "no tags" is stored in one form: ['
 * a ', ''] gives ['a'], and [' '] gives null.
 */
function cleanTags(tags: readonly string[] | null | undefined): string[] | null {
  const cleaned = (tags ?? []).map(tag => tag.trim()).filter(Boolean)
  return cleaned.length > 0 ? cleaned : null
}

export function updateAttachmentStarState({ attachmentId, isStarred }: { attachmentId: string, isStarred: boolean }): Promise<Result<AttachmentRow>> {
  // The merge is built on the column rather than on a value read earlier, so the other extras
  // survive.
  return change(attachmentId, { extras: mergeExtras(attachments.extras, { isStarred }) })
}

export async function updateAttachmentName({ attachmentId, name }: { attachmentId: string, name: string }): Promise<Result<AttachmentRow>> {
  return name.trim() ? change(attachmentId, { name: name.trim() }) : Result.err(new Error('Attachment name cannot be empty'))
}

export function updateAttachmentStructuredMetadata(
  { attachmentId, metadata }: { attachmentId: string, metadata: AttachmentMetadata },
): Promise<Result<AttachmentRow>> {
  // Replaces the metadata as a whole. Fields missing from the given object are lost, so pass the
  // complete one.
  return change(attachmentId, { metadata })
}

interface Descriptions { shortDescription?: string | null, longDescription?: string | null, tags?: string[] | null }

/** What is not given is emptied. */
export function updateAttachmentMetadata(
  { attachmentId, shortDescription, longDescription, tags }: Descriptions & { attachmentId: string },
): Promise<Result<AttachmentRow>> {
  // Undefined and null both become null here, unlike in updateAttachmentProcessingState. A text of
  // blanks is stored as an empty string, not as null.
  return change(attachmentId, { shortDescription: shortDescription?.trim() ?? null, longDescription: longDescription?.trim() ?? null, tags: cleanTags(tags) })
}

export interface AttachmentProcessingState extends Descriptions {
  attachmentId: string
  processingStatus: AttachmentRow['processingStatus']
  processedAt?: string | null
  /** Laid over the stored extras; a key without a value is removed. */
  extras?: Record<string, unknown>
}

/** Descriptions and tags that are not given stay. */
export function updateAttachmentProcessingState(
  { attachmentId, processingStatus, processedAt, shortDescription, longDescription, tags, extras }: AttachmentProcessingState,
): Promise<Result<AttachmentRow>> {
  // A null description also turns into undefined and so stays as stored. An empty list of tags is
  // different: it is given, and cleanTags makes it null, which empties the column. Without a time,
  // processedAt becomes now for 'processed' and null for any other status, which clears an earlier
  // time.
  return change(attachmentId, {
    processingStatus,
    processedAt: processedAt ?? (processingStatus === 'processed' ? new Date().toISOString() : null),
    shortDescription: shortDescription?.trim(),
    longDescription: longDescription?.trim(),
    tags: tags ? cleanTags(tags) : undefined,
    extras: extras && mergeExtras(attachments.extras, extras),
  })
}

export function moveAttachmentsToFolder({ attachmentIds, folderId }: { attachmentIds: string[], folderId: string }): Promise<Result<AttachmentRow[]>> {
  return Result.from(async () => {
    // Nothing to move means no statement and no announcement. Ids without a row are passed over
    // silently, so the answer may be shorter than the list.
    if (attachmentIds.length === 0)
      return []
    const moved = { folderId, updatedAt: new Date().toISOString() }
    return announceAttachments(await getWorkspaceDb().update(attachments).set(moved).where(inArray(attachments.id, attachmentIds)).returning())
  })
}

/** Attachments whose processing the end of the program cut off count as not processed, so that the user can begin it anew. */
export async function releaseInterruptedProcessing(): Promise<void> {
  // Takes in each row marked as processing, whoever set the mark. It must run before new
  // processing begins, or that would be marked as not processed while still at work.
  announceAttachments(
    await getWorkspaceDb().update(attachments).set({ processingStatus: 'notProcessed' }).where(eq(attachments.processingStatus, 'processing')).returning(),
  )
}
