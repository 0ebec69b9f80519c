import type { Ref } from 'vue'
import type { TreeFlags, TreeNode } from '../tree/treeNodes.ts'
import { onScopeDispose, ref, watch } from 'vue'
import { useRouter } from 'vue-router'

/** The selected nodes that stand in a tree, at any depth. Those that a search hides stay as they are, whatever is done with the selection. */
export function selectedNodes<Node extends TreeNode>(nodes: readonly Node[], selectionKeys: TreeFlags): Node[] {
  return nodes.flatMap(node => [...selectionKeys[node.key] ? [node] : [], ...selectedNodes((node.children ?? []) as Node[], selectionKeys)])
}

/** What is selected in a studio's tree: the item that the page shows, until one selects others. Who decides to stay on the page finds its item selected again. */
export function useTreeSelection(currentKey: () => string | undefined): Ref<TreeFlags> {
  const selectionKeys = ref<TreeFlags>({})
  function selectCurrent(): void {
    const key = currentKey()
    selectionKeys.value = key === undefined ? {} : { [key]: true }
  }
  watch(currentKey, selectCurrent, { immediate: true })
  onScopeDispose(useRouter().afterEach((_to, _from, failure) => failure && selectCurrent()))
  return selectionKeys
}
