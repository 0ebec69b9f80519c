/*
 * Ties the tree's general folder expansion to projects: the expanded keys are those of the
 * projects store, and a change is written to the project's row.
 */
import type { ConversationTreeNode } from '#ui/data/projects/projectTree.ts'
import { storeToRefs } from 'pinia'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { updateProjectRow } from '#ui/data/projects/projectRows.ts'
import { useTreeFolderExpansion } from '#ui/kit/tree/useTreeFolderExpansion.ts'

function projectIdsOf(nodes: readonly ConversationTreeNode[]): string[] {
  // Parents come before their children, and conversations are dropped: project `a` holding a
  // conversation and project `b` gives `['a', 'b']`.
  return nodes.flatMap(node => node.type === 'project' ? [node.key, ...projectIdsOf(node.children)] : [])
}

/** Opens and closes projects, and remembers it with them. */
export function useProjectExpansion() {
  const { treeData, expandedKeys } = storeToRefs(useConversationTextProjectsStore())
  return useTreeFolderExpansion({
    expandedKeys,
    folderIds: () => projectIdsOf(treeData.value),
    // `unwrap` turns a failed write into a rejection, so the caller does not take it for a stored
    // state.
    persistExpanded: async (id, isExpanded) => (await updateProjectRow(id, { isExpanded })).unwrap(),
  })
}
