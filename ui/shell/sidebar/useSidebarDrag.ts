import type { ConversationTextRow } from '#ui/data/schema/schema.ts'
import type { TreeDragHandlers } from '#ui/kit/tree/useTreeDragAndDrop.ts'
import type { SidebarNode } from './sidebarTree.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { staysListedIn } from '#ui/data/projects/projectTree.ts'
import { useTreeDragAndDrop } from '#ui/kit/tree/useTreeDragAndDrop.ts'
import { tellFailure } from './treeFeedback.ts'

interface SidebarDragOptions {
  moveConversation: (conversation: ConversationTextRow, projectId: string) => Promise<void>
  /** What was dropped shall be seen where it is now. */
  openProject: (id: string) => Promise<void>
}

/** Conversations and projects are dragged into other projects. */
export function useSidebarDrag({ moveConversation, openProject }: SidebarDragOptions): TreeDragHandlers<SidebarNode> {
  const projects = useConversationTextProjectsStore()

  return useTreeDragAndDrop<SidebarNode>({
    getSelectedNodes: () => [],
    isNodeSelected: () => false,
    allowDrag: node => node.type === 'project' || (node.type === 'conversation' && !node.data.archivedAt),
    allowDrop: (node, target) => node.type !== 'group' && target.type === 'project' && staysListedIn(target.key, node, projects.treeData),
    isDropNoop: (node, target) => (node.type === 'project' ? node.data.projectParentId : node.type === 'conversation' && node.data.projectId) === target.key,
    async onDrop([node], target) {
      if (node?.type === 'conversation')
        return moveConversation(node.data, target.key)
      if (node?.type !== 'project')
        return
      const moved = await projects.moveProjectNode(node.key, target.key)
      if (moved.isErr)
        return tellFailure('projectMoveFailed', moved.error)
      await openProject(target.key)
    },
  })
}
