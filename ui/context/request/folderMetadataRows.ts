/*
 * Flattens the folder tree into rows for the chosen ids, each with its full path and the stored
 * summary data.
 */
import type { AttachmentFolderNode } from '#ui/data/attachments/attachmentFolders.ts'
import { readAttachmentsStudioFolderMetadata } from '#ui/data/attachments/folderSummaries.ts'

/** A folder as the model sees it. */
export type FolderMetadataRow = ReturnType<typeof describeFolder>

function describeFolder(folder: AttachmentFolderNode, path: string) {
  // A folder without metadata still gets a complete row, filled with these defaults.
  const { summary = 'No folder metadata yet.', attachmentCount = 0, processedCount = 0, topTags = [], typeCounts = {} }
    = readAttachmentsStudioFolderMetadata(folder) ?? {}
  return { id: folder.id, name: folder.name, path, summary, attachmentCount, processedCount, topTags, typeCounts }
}

/** The named folders, wherever they lie, in the order of their paths. */
export function buildFolderMetadataRows(folders: readonly AttachmentFolderNode[], folderIds: readonly string[]): FolderMetadataRow[] {
  // Walks the whole tree, so a chosen folder is found below one that was not chosen. B inside A
  // gets the path "A / B" even if A itself has no row.
  const rowsBelow = (nodes: readonly AttachmentFolderNode[], parentPath: string): FolderMetadataRow[] => nodes.flatMap((folder) => {
    const path = parentPath + folder.name
    return [...folderIds.includes(folder.id) ? [describeFolder(folder, path)] : [], ...rowsBelow(folder.childrenFolders, `${path} / `)]
  })
  return rowsBelow(folders, '').sort((a, b) => a.path.localeCompare(b.path))
}
