import type { ConversationTextRow } from '#ui/data/schema/schema.ts'
import type { TreeDragHandlers, TreeDragOptions } from '#ui/kit/tree/useTreeDragAndDrop.ts'
import type { SidebarNode } from './sidebarTree.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { staysListedIn } from '#ui/data/projects/projectTree.ts'
import { useTreeDragAndDrop } from '#ui/kit/tree/useTreeDragAndDrop.ts'
import { tellFailure } from './treeFeedback.ts'

interface SidebarDragOptions extends Pick<TreeDragOptions<SidebarNode>, 'getSelectedNodes' | 'isNodeSelected'> {
  moveConversation: (conversation: ConversationTextRow, projectId: string) => Promise<boolean>
  /** Shows what was dropped into a project. */
  openProject: (id: string) => Promise<void>
}

/** Conversations and projects are dragged into other projects. */
export function useSidebarDrag({ moveConversation, openProject, ...selection }: SidebarDragOptions): TreeDragHandlers<SidebarNode> {
  const projects = useConversationTextProjectsStore()

  async function moveProject(id: string, parentId: string): Promise<void> {
    const moved = await projects.moveProjectNode(id, parentId)
    if (moved.isErr)
      return tellFailure('projectMoveFailed', moved.error)
    await openProject(parentId)
  }

  return useTreeDragAndDrop<SidebarNode>({
    ...selection,
    allowDrag: node => node.type === 'project' || (node.type === 'conversation' && !node.data.archivedAt),
    allowDrop: (node, target) => node.type !== 'group' && target.type === 'project' && staysListedIn(target.key, node, projects.treeData),
    isDropNoop: (node, target) => (node.type === 'project' ? node.data.projectParentId : node.type === 'conversation' && node.data.projectId) === target.key,
    async onDrop(nodes, target) {
      for (const node of nodes) {
        // The next one would take the word of a failure off the screen.
        if (node.type === 'conversation' && !await moveConversation(node.data, target.key))
          return
        if (node.type === 'project')
          await moveProject(node.key, target.key)
      }
    },
  })
}
