import type { Ref } from 'vue'
import type { Result } from '#ui/core/result.ts'
import type { TreeFlags } from '#ui/core/treeNodes.ts'
import type { ColorIcon } from '#ui/data/schema/selections.ts'
import type { MenuItem } from '#ui/kit/menus/menuItem.ts'
import type { FolderLook } from '#ui/kit/studio/FolderDrawer.vue'
import type { StudioNode } from '#ui/kit/studio/StudioTree.vue'
import { computed } from 'vue'
import { holdsWords } from '#shared/searchWords.ts'
import { folderName } from '#ui/core/texts/folderName.ts'
import { filterTree } from '#ui/core/treeNodes.ts'
import { selectedNodes } from '#ui/kit/studio/useTreeSelection.ts'
import { useTreeDragAndDrop } from '#ui/kit/tree/useTreeDragAndDrop.ts'

/** Something that an area of the studio keeps: a persona, a crew, a user persona. */
export interface SidebarItem { id: string, name: string, description?: string | null, folderId: string | null, icon?: string, color?: string }
export interface SidebarFolder {
  id: string
  name: string
  colorIcon: ColorIcon | null
  isExpanded: boolean
  folderParentId?: string | null
  /** New items go into this folder. */
  isDefault?: boolean
}

/** What the user can do with items and folders. */
export interface SidebarActions {
  treeMenu: () => MenuItem[]
  itemMenu: (id: string) => MenuItem[]
  folderMenu: (id: string) => MenuItem[]
  deleteItems: (ids: string[]) => unknown
  exportItems?: (ids: string[]) => unknown
  moveItems: (ids: string[], folderId: string) => Promise<unknown>
  /** Where folders may lie in others; without a parent they go to the top. */
  moveFolders?: (ids: string[], parentId: string | null) => Promise<unknown>
}

/** A folder that is edited, or the place of a new one. */
export interface EditedFolder { folder?: { id: string, name: string, colorIcon: ColorIcon | null }, parentId?: string }

export interface SidebarFolders {
  updateFolder: (id: string, changes: Partial<FolderLook> & { isExpanded?: boolean }) => Promise<Result<{ id: string }>>
  saveFolder: (folder: FolderLook & { folderParentId?: string }) => Promise<Result<{ id: string }>>
}

export type SidebarNode = StudioNode & { key: string, type: 'folder' | 'item' | 'root', children?: SidebarNode[] }
/** Stands for the top level while something is dragged. */
export const ROOT: SidebarNode = { key: 'studio-root', type: 'root' }

const toItem = ({ id, name, icon, color }: SidebarItem): SidebarNode => ({ key: id, type: 'item', label: name, data: { icon, color } })

/** The items that fit, in their folders, and folders with such a name with all that they hold. */
export function findItems(folders: readonly SidebarFolder[], items: readonly SidebarItem[], query: string): SidebarNode[] {
  const descriptions = new Map(items.map(({ id, description }) => [id, description]))
  return filterTree(toFolderTree(folders, items), ({ key, label }) => holdsWords(`${label} ${descriptions.get(key) ?? ''}`, query))
}

export function toFolderTree(folders: readonly SidebarFolder[], items: readonly SidebarItem[]): SidebarNode[] {
  const toFolder = ({ id, name, colorIcon, isDefault }: SidebarFolder): SidebarNode => ({
    key: id,
    type: 'folder',
    label: folderName({ id, name }),
    data: { icon: colorIcon?.name, color: colorIcon?.color, isDefaultFolder: isDefault },
    children: [...folders.filter(({ folderParentId }) => folderParentId === id).map(toFolder), ...items.filter(({ folderId }) => folderId === id).map(toItem)],
  })
  return folders.filter(({ folderParentId }) => !folders.some(({ id }) => id === folderParentId)).map(toFolder)
}

interface DragSources {
  nodes: () => SidebarNode[]
  folders: () => readonly SidebarFolder[]
  items: () => readonly SidebarItem[]
  selectionKeys: Ref<TreeFlags>
  actions: SidebarActions
  onMoved: (folderId: string) => unknown
}

/** Moving items, and where it is possible folders, by dragging them. */
export function useSidebarDrag({ nodes, folders, items, selectionKeys, actions, onMoved }: DragSources) {
  const parentIdOf = ({ key, type }: SidebarNode): string | null =>
    (type === 'folder' ? folders().find(({ id }) => id === key)?.folderParentId : items().find(({ id }) => id === key)?.folderId) ?? null
  /** Dropping onto an item means its folder. */
  const folderIdOf = (target: SidebarNode): string | null => target.type === 'folder' ? target.key : parentIdOf(target)

  async function move(moved: SidebarNode[], target: SidebarNode): Promise<void> {
    const folderId = folderIdOf(target)
    const keysOf = (wanted: string) => moved.filter(node => node.type === wanted && parentIdOf(node) !== folderId).map(({ key }) => key)
    await actions.moveFolders?.(keysOf('folder'), folderId)
    if (!folderId)
      return
    await actions.moveItems(keysOf('item'), folderId)
    await onMoved(folderId)
  }

  const drag = useTreeDragAndDrop<SidebarNode>({
    getSelectedNodes: () => selectedNodes(nodes(), selectionKeys.value),
    isNodeSelected: ({ key }) => selectionKeys.value[key] === true,
    allowDrag: ({ type }) => type !== 'folder' || actions.moveFolders !== undefined,
    allowDrop: (node, target) => target.type !== 'root' || node.type === 'folder',
    isDropNoop: (node, target) => parentIdOf(node) === folderIdOf(target),
    onDrop: move,
  })
  return { drag, canGoToTop: computed(() => drag.dragState.isDragging && drag.isDropAllowed(drag.dragState.draggedNodes, ROOT)) }
}
