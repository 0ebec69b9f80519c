/*
 * Stores the folders of attachments and builds the tree in which the library shows them. Reading
 * takes folders and attachments as flat rows, groups them by parent and by folder, and nests them
 * in memory from the top level down. Moving and deleting use the same flat rows to find out what
 * lies below a folder. Failures come back in a Result instead of being thrown.
 */
import type { AttachmentRow, AttachmentsStudioFolderRow } from '../schema/schema.ts'
import { desc, eq, inArray } from 'drizzle-orm'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { deleting } from '../deleting.ts'
import { DEFAULT_ATTACHMENTS_STUDIO_FOLDER_ID } from '../folders.ts'
import { assertParent, foldersBelow } from '../folderTree.ts'
import { schemaAttachments as attachments, schemaAttachmentsStudioFolders as folders } from '../schema/schema.ts'

type NewFolder = typeof folders.$inferInsert

/** Each list has its newest entry first. */
export interface AttachmentFolderNode extends AttachmentsStudioFolderRow {
  attachments: AttachmentRow[]
  childrenFolders: AttachmentFolderNode[]
}

/**
 * The id settles the order of folders created at the same moment. Grouping keeps this order, so
 * each list of subfolders is newest first as well.
 */
const fetchFolderRows = () => getWorkspaceDb().select().from(folders).orderBy(desc(folders.createdAt), desc(folders.id))

/**
 * An existing folder with this id keeps its name and place, so calling this again changes nothing.
 */
export function createAttachmentsStudioFolderIfNotExistsById(id: string, folder: Omit<NewFolder, 'id'>): Promise<Result<void>> {
  return Result.from(async () => {
    await getWorkspaceDb().insert(folders).values({ ...folder, id }).onConflictDoNothing()
  })
}

/** Where everything goes that is given no folder. */
export function ensureDefaultContextStudioFolder(): Promise<Result<void>> {
  const folder = { name: 'Misc', folderParentId: null, isExpanded: true, sortOrder: -1 }
  return createAttachmentsStudioFolderIfNotExistsById(DEFAULT_ATTACHMENTS_STUDIO_FOLDER_ID, folder)
}

/** The whole library. What lies in no known folder, as after an import, is shown in the default one. */
export function fetchAttachmentsStudioFolders(): Promise<Result<AttachmentFolderNode[]>> {
  return Result.from(async () => {
    const [stored, items] = await Promise.all([fetchFolderRows(), getWorkspaceDb().select().from(attachments).orderBy(desc(attachments.createdAt))])
    const known = new Set(stored.map(({ id }) => id))
    // Covers both an empty folderId and one whose folder is gone. The stored row is not changed;
    // the attachment is just listed elsewhere.
    const folderOf = ({ folderId }: AttachmentRow) => folderId && known.has(folderId) ? folderId : DEFAULT_ATTACHMENTS_STUDIO_FOLDER_ID
    const byFolder = Map.groupBy(items, folderOf)
    // The default folder is made on demand: a library without stray attachments does not get one
    // from being read.
    const needsDefault = byFolder.has(DEFAULT_ATTACHMENTS_STUDIO_FOLDER_ID) && !known.has(DEFAULT_ATTACHMENTS_STUDIO_FOLDER_ID)
    if (needsDefault)
      await Result.orThrow(ensureDefaultContextStudioFolder())
    // Rows read before the default folder was made lack it, so they are read again. Otherwise the
    // stray attachments would hang on no node.
    const byParent = Map.groupBy(needsDefault ? await fetchFolderRows() : stored, ({ folderParentId }) => folderParentId)
    // Descends from null, so a folder whose chain of parents does not end there is not reached. A
    // loop of folders would vanish from the tree with its attachments, which the check on moving
    // prevents.
    const nodesBelow = (parentId: string | null): AttachmentFolderNode[] =>
      (byParent.get(parentId) ?? []).map(folder => ({ ...folder, attachments: byFolder.get(folder.id) ?? [], childrenFolders: nodesBelow(folder.id) }))
    return nodesBelow(null)
  })
}

/**
 * Puts each folder right before its own descendants: A with a child B, followed by C, gives A, B,
 * C.
 */
export function flattenAttachmentFolders(nodes: readonly AttachmentFolderNode[]): AttachmentFolderNode[] {
  return nodes.flatMap(node => [node, ...flattenAttachmentFolders(node.childrenFolders)])
}

export function fetchAttachmentsStudioFolderById(id: string): Promise<Result<AttachmentsStudioFolderRow | undefined>> {
  return Result.from(async () => (await getWorkspaceDb().select().from(folders).where(eq(folders.id, id)))[0])
}

export function saveAttachmentsStudioFolder(folder: Omit<NewFolder, 'id'>): Promise<Result<AttachmentsStudioFolderRow>> {
  return Result.from(async () => (await getWorkspaceDb().insert(folders).values(folder).returning())[0]!)
}

/** The given folders and all below them, however deep; ids without a folder are left out. */
export function collectSubfolderIds(ids: readonly string[]): Promise<Result<string[]>> {
  return Result.from(async () => {
    const rows = await getWorkspaceDb().select({ id: folders.id, folderParentId: folders.folderParentId }).from(folders)
    return [...foldersBelow(rows.filter(({ id }) => ids.includes(id)).map(({ id }) => id), rows)]
  })
}

export function updateAttachmentsStudioFolder(id: string, changes: Partial<Omit<NewFolder, 'id'>>): Promise<Result<AttachmentsStudioFolderRow>> {
  return Result.from(async () => {
    // A move to the top level (null) cannot make a loop, and other changes leave the parent alone,
    // so neither needs the rows.
    if (changes.folderParentId)
      assertParent({ id, folderParentId: changes.folderParentId }, await fetchFolderRows())
    const [row] = await getWorkspaceDb().update(folders).set(changes).where(eq(folders.id, id)).returning()
    if (!row)
      throw new Error('Failed to update Context Studio folder')
    return row
  })
}

/** Deletes the folder with its subfolders. Delete their content first: the database would leave it without a folder. */
export function deleteAttachmentsStudioFolderById(id: string): Promise<Result<AttachmentsStudioFolderRow[]>> {
  return Result.from(async () => {
    // The ids are collected while the parent links still exist, then all levels go in one
    // statement.
    const ids = (await collectSubfolderIds([id])).unwrap()
    return deleting('attachmentFolder', getWorkspaceDb().delete(folders).where(inArray(folders.id, ids)).returning())
  })
}
