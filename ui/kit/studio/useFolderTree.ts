import type { Result } from '#ui/core/result.ts'
import type { TreeFlags } from '#ui/core/treeNodes.ts'
import type { TreeDragHandlers } from '../tree/useTreeDragAndDrop.ts'
import type { StudioNode } from './StudioTree.vue'
import { computed, ref, watch } from 'vue'
import { useTreeDragAndDrop } from '../tree/useTreeDragAndDrop.ts'
import { useTreeFolderExpansion } from '../tree/useTreeFolderExpansion.ts'
import { useTreeSelection } from './useTreeSelection.ts'

export type FolderTreeNode = StudioNode & { key: string }

interface FolderTreeOptions<Node extends FolderTreeNode> {
  /** Folders with their items; during a search, only what was found. */
  nodes: () => readonly Node[]
  isSearching: () => boolean
  /** The key of the item that the page shows. */
  currentKey: () => string | undefined
  folders: () => readonly { id: string, isExpanded: boolean }[]
  updateFolder: (id: string, changes: { isExpanded: boolean }) => Promise<Result<unknown>>
  moveItems: (items: Node[], folderId: string) => Promise<unknown>
}

/** What a `StudioTree` needs whose folders lie in no other one: which are open, what is selected, and moving items by dragging them. */
export function useFolderTree<Node extends FolderTreeNode>({ nodes, isSearching, currentKey, folders, updateFolder, moveItems }: FolderTreeOptions<Node>) {
  const storedExpanded = ref<TreeFlags>({})
  watch(folders, known => storedExpanded.value = { ...Object.fromEntries(known.map(({ id, isExpanded }) => [id, isExpanded])), ...storedExpanded.value }, {
    immediate: true,
  })
  const { setFolderExpanded, toggleFolderExpanded, toggleAllItem } = useTreeFolderExpansion({
    expandedKeys: storedExpanded,
    folderIds: () => folders().map(({ id }) => id),
    persistExpanded: async (id, isExpanded) => (await updateFolder(id, { isExpanded })).unwrap(),
  })

  /** The id of the folder that a key belongs to, whether it is the folder's own or that of an item in it. */
  const folderIds = computed(() =>
    new Map(nodes().flatMap(({ key, children = [] }) => [key, ...children.map(child => String(child.key))].map(held => [held, key]))),
  )
  const folderIdOf = ({ key }: Node) => folderIds.value.get(key)

  const chosenKeys = useTreeSelection(currentKey)
  /** The selected keys that are in the tree now. */
  const selectionKeys = computed({
    get: () => Object.fromEntries(Object.entries(chosenKeys.value).filter(([key, isChosen]) => isChosen && folderIds.value.has(key))),
    set: keys => chosenKeys.value = keys,
  })
  const isSelected = ({ key }: Node): boolean => selectionKeys.value[key] === true
  const selectedItems = computed(() => nodes().flatMap(({ children = [] }) => (children as Node[]).filter(isSelected)))

  async function move(moved: Node[], target: Node): Promise<void> {
    const folderId = folderIdOf(target)
    if (!folderId)
      return
    await moveItems(moved, folderId)
    await setFolderExpanded(folderId, true)
  }
  const drag: TreeDragHandlers<Node> = useTreeDragAndDrop<Node>({
    getSelectedNodes: () => selectedItems.value,
    isNodeSelected: isSelected,
    allowDrag: ({ type }) => type !== 'folder',
    isDropNoop: (node, target) => folderIdOf(node) === folderIdOf(target),
    onDrop: move,
  })

  return {
    /** During a search all folders are open. */
    expandedKeys: computed(() => isSearching() ? Object.fromEntries(nodes().map(({ key }) => [key, true])) : storedExpanded.value),
    selectionKeys,
    selectedItems,
    toggleFolder: (id: string): void => void (isSearching() || toggleFolderExpanded(id)),
    toggleAllItem,
    drag: computed(() => isSearching() ? undefined : drag),
  }
}
