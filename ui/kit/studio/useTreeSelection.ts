import type { Ref } from 'vue'
import type { TreeFlags, TreeNode } from '#ui/core/treeNodes.ts'
import { onScopeDispose, ref, watch } from 'vue'
import { useRouter } from 'vue-router'

/** The selected nodes that are in a tree, at any depth. Nodes that a search hides are left out, so that nothing is done with them. */
export function selectedNodes<Node extends TreeNode>(nodes: readonly Node[], selectionKeys: TreeFlags): Node[] {
  return nodes.flatMap(node => [...selectionKeys[node.key] ? [node] : [], ...selectedNodes((node.children ?? []) as Node[], selectionKeys)])
}

/** What is selected in a studio's tree: the item that the page shows, until the user selects others. A user who decides to stay on the page finds its item selected again. */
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
