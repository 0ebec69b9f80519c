/*
 * Turns the flat folders and their attachments into the nested nodes that the studio tree shows.
 * Folders are sorted first and then grouped by parent, and the tree is built from the root
 * downwards by recursion, with each folder's attachments joined to its subfolders. The display
 * settings decide on order and on empty folders; showCounts is not applied here, as the count is
 * put into each node regardless.
 */
import type { AttachmentRow } from '#ui/data/schema/schema.ts'
import type { StudioNode, StudioNodeLook } from '#ui/kit/studio/StudioTree.vue'
import type { LibraryFolder } from './contextLibrary.ts'
import { compareNames } from '#ui/core/texts/compareNames.ts'
import { folderName } from '#ui/core/texts/folderName.ts'
import { DEFAULT_ATTACHMENTS_STUDIO_FOLDER_ID } from '#ui/data/folders.ts'
import { ATTACHMENT_KINDS } from '../attachments/attachmentKinds.ts'

export interface FolderDisplay {
  sortBy: 'name' | 'createdAt'
  direction: 'asc' | 'desc'
  /** What comes first within a folder. */
  first: 'folders' | 'files'
  showEmpty: boolean
  showCounts: boolean
}
export const DEFAULT_FOLDER_DISPLAY: FolderDisplay = { sortBy: 'name', direction: 'asc', first: 'folders', showEmpty: true, showCounts: true }

interface NodeLook extends StudioNodeLook { folder?: LibraryFolder, item?: AttachmentRow, count?: number }
export interface LibraryNode extends StudioNode { key: string, data: NodeLook, children?: LibraryNode[] }

interface TreeSource {
  folders: Iterable<LibraryFolder>
  itemsByFolder: ReadonlyMap<string, readonly AttachmentRow[]>
  expandedKeys: Record<string, boolean>
  display: FolderDisplay
}

/** The folders with what lies in them. The default folder comes last: it is the one that grows without end. */
export function buildFolderNodes({ folders, itemsByFolder, expandedKeys, display }: TreeSource): LibraryNode[] {
  // Copied because the folders are gone through twice, and an iterator such as Map.values() is
  // used up after the first time.
  const all = [...folders]
  const ids = new Set(all.map(({ id }) => id))
  const sign = display.direction === 'asc' ? 1 : -1
  // As 0 or 1, the difference puts the default folder behind its siblings. It is compared before
  // sign comes in, so a descending order does not bring it to the front.
  const isDefault = ({ id }: LibraryFolder) => Number(id === DEFAULT_ATTACHMENTS_STUDIO_FOLDER_ID)
  const compare = (a: LibraryFolder, b: LibraryFolder) =>
    isDefault(a) - isDefault(b) || sign * (display.sortBy === 'name' ? compareNames(a, b) : a.createdAt.localeCompare(b.createdAt))
  // A folder whose parent is not among the folders moves to the root instead of vanishing.
  // Grouping keeps the sorted order within each parent.
  const byParent = Map.groupBy(all.toSorted(compare), ({ folderParentId }) => folderParentId && ids.has(folderParentId) ? folderParentId : null)

  const nodesBelow = (parentId: string | null): LibraryNode[] => (byParent.get(parentId) ?? []).flatMap((folder) => {
    const below = nodesBelow(folder.id)
    const items = itemsByFolder.get(folder.id) ?? []
    // The subfolders have been filtered by now, so a folder that holds nothing but empty folders
    // is left out as well.
    if (!display.showEmpty && below.length === 0 && items.length === 0)
      return []
    // Only what can be seen is put in order.
    const shown = expandedKeys[folder.id] ? items.toSorted(compareNames) : items
    const files = shown.map((item): LibraryNode => ({ key: item.id, type: 'item', label: item.name, data: { icon: ATTACHMENT_KINDS[item.type].icon, item } }))
    const children = display.first === 'files' ? [...files, ...below] : [...below, ...files]
    return [{
      key: folder.id,
      type: 'folder',
      label: folderName(folder),
      data: { icon: folder.colorIcon?.name, color: folder.colorIcon?.color, folder, count: items.length },
      children,
    }]
  })
  return nodesBelow(null)
}
