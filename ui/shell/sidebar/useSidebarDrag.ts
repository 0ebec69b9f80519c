/*
 * Decides what may be dragged where in the sidebar and carries out the drop. The general tree drag
 * asks the three checks below and then calls `onDrop`, which moves a project through the store or
 * passes conversations to the function handed in. Moving a project also offers to undo it and
 * opens the new parent.
 */
import type { ConversationTextProjectRow, ConversationTextRow } from '#ui/data/schema/schema.ts'
import type { TreeDragHandlers, TreeDragOptions } from '#ui/kit/tree/useTreeDragAndDrop.ts'
import type { SidebarNode } from './sidebarTree.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { staysListedIn } from '#ui/data/projects/projectTree.ts'
import { useTreeDragAndDrop } from '#ui/kit/tree/useTreeDragAndDrop.ts'
import { tellFailure } from './treeFeedback.ts'

interface SidebarDragOptions extends Pick<TreeDragOptions<SidebarNode>, 'getSelectedNodes' | 'isNodeSelected'> {
  moveConversations: (conversations: ConversationTextRow[], projectId: string) => Promise<void>
  /** Shows what was dropped into a project. */
  openProject: (id: string) => Promise<void>
}

/** Conversations and projects are dragged into other projects. */
export function useSidebarDrag({ moveConversations, openProject, ...selection }: SidebarDragOptions): TreeDragHandlers<SidebarNode> {
  const projects = useConversationTextProjectsStore()

  /** Answers whether it is moved. */
  async function putProject(id: string, parentId: string | null): Promise<boolean> {
    const moved = await projects.moveProjectNode(id, parentId)
    if (moved.isErr)
      tellFailure('projectMoveFailed', moved.error)
    // A failure has been told by now; the answer only lets `moveProject` stop before it reports
    // success.
    return moved.isOk
  }

  /** Whoever only wanted the project higher up in the list learns where it is now. */
  async function moveProject({ id, name, projectParentId }: ConversationTextProjectRow, { key, label }: SidebarNode): Promise<void> {
    // `key` belongs to the project dropped on and becomes the new parent.
    if (!await putProject(id, key))
      return
    const untitled = t('studio3.conversation.untitledProject')
    // `projectParentId` was taken from the row before the move, so undoing leads back to the
    // former parent, or to the root if it was null. Undoing goes through `putProject` directly and
    // so shows no second notice of success.
    useAppToast().add({
      severity: 'success',
      summary: t('studio3.conversation.feedback.projectMoved', { name: name || untitled, parent: label || untitled }),
      life: 8000,
      action: { label: t('applicationMenu.roles.undo'), run: () => void putProject(id, projectParentId) },
    })
    // Comes after the notice, which therefore does not wait for the project to open.
    await openProject(key)
  }

  return useTreeDragAndDrop<SidebarNode>({
    ...selection,
    // Groups and archived conversations stay where they are.
    allowDrag: node => node.type === 'project' || (node.type === 'conversation' && !node.data.archivedAt),
    // Only projects accept a drop, and only if the node would still be listed there in the tree as
    // it is now.
    allowDrop: (node, target) => node.type !== 'group' && target.type === 'project' && staysListedIn(target.key, node, projects.treeData),
    // Dropping onto the present parent changes nothing: a conversation with `projectId` `'a'` is a
    // no-op over `'a'`, but not over `'b'`. Other nodes give `false`, which equals no key.
    isDropNoop: (node, target) => (node.type === 'project' ? node.data.projectParentId : node.type === 'conversation' && node.data.projectId) === target.key,
    // A project is always dragged alone.
    onDrop: (nodes, target) => nodes[0]?.type === 'project'
      ? moveProject(nodes[0].data, target)
      : moveConversations(nodes.flatMap(node => node.type === 'conversation' ? node.data : []), target.key),
  })
}
