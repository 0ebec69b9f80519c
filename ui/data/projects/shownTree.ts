/*
 * Keeps the displayed nodes and the expanded keys, and offers the edits that follow a stored
 * change. showProjects replaces the whole tree, while the other functions alter single places by
 * assigning a new array to treeData, since a shallowRef does not notice changes inside its value.
 * Inserting a conversation may first fetch and insert its project. Each call of createShownTree
 * has its own state.
 */
import type { ConversationTextProjectRow, ConversationTextRow } from '../schema/schema.ts'
import type { ConversationNode, ConversationTreeNode, ProjectNode } from './projectTree.ts'
import { useEventBus } from '@vueuse/core'
import { ref, shallowRef } from 'vue'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { CONVERSATION_TEXT_TYPE_VAPOR } from '#ui/core/conversations/conversationTypes.ts'
import { logDebug, logError } from '#ui/core/log/log.ts'
import { folderName } from '#ui/core/texts/folderName.ts'
import { changeTreeNode, findTreeNode } from '#ui/core/treeNodes.ts'
import { DEFAULT_ORPHANAGE_PROJECT_ID } from '../folders.ts'
import { fetchConversationTextProject } from './projectRows.ts'
import { conversationNode, isRootProject, projectNode, withConversation } from './projectTree.ts'

export type ShownTree = ReturnType<typeof createShownTree>

function allProjects(projects: readonly ProjectNode['data'][]): ProjectNode['data'][] {
  return projects.flatMap(project => [project, ...allProjects(project.childrenProjects)])
}

/** The tree of projects and conversations as the screen shows it. Nothing is stored here. */
export function createShownTree() {
  /** Thousands of nodes, so nothing watches them one by one: a change makes new ones along its path. */
  const treeData = shallowRef<ConversationTreeNode[]>([])
  const expandedKeys = ref<Record<string, boolean>>({})

  const findProject = (id: string) => findTreeNode(id, treeData.value, 'project') as ProjectNode | undefined
  const findConversation = (id: string) => findTreeNode(id, treeData.value, 'conversation') as ConversationNode | undefined

  function changeProject(id: string, change: (node: ProjectNode) => ProjectNode): void {
    treeData.value = changeTreeNode(id, treeData.value, node => change(node as ProjectNode))
  }

  function showProjects(projects: readonly ProjectNode['data'][]): void {
    treeData.value = projects.map(projectNode)
    // Keys are only ever added here, so loading again does not collapse what is open on the
    // screen.
    for (const { id, isExpanded } of allProjects(projects)) {
      if (isExpanded)
        expandedKeys.value[id] = true
    }
  }

  async function insertConversationTextProjectInProjectTree(project: ConversationTextProjectRow): Promise<void> {
    logDebug('shownTree: insertConversationTextProjectInProjectTree', project.name)
    const node = projectNode({ ...project, childrenProjects: [], conversations: [] })
    if (isRootProject(project)) {
      // New roots go to the front, in line with the fetched order of newest first.
      treeData.value = [node, ...treeData.value]
      expandedKeys.value[project.id] = true
      return
    }
    // Without the parent in the tree there is no place for the node, so the tree stays as it is
    // and only the log tells of it.
    if (!findProject(project.projectParentId!))
      return logError('Parent project node not found')
    changeProject(project.projectParentId!, parent => ({ ...parent, children: [node, ...parent.children], leaf: false }))
  }

  /** Adds a project that was made elsewhere, such as "Misc", which is made when something needs it. */
  async function showStoredProject(id: string): Promise<ProjectNode | undefined> {
    // A failed fetch is treated like a missing project: the caller gets undefined and no
    // exception.
    const stored = (await fetchConversationTextProject(id)).unwrap(row => row, () => undefined)
    // The lookup comes after the await because another call may have added the project in the
    // meantime; inserting it again would show it twice.
    if (stored && !findProject(id))
      await insertConversationTextProjectInProjectTree(stored)
    return findProject(id)
  }

  async function insertConversationTextInProjectTree(conversation: ConversationTextRow): Promise<void> {
    logDebug('shownTree: insertConversationTextInProjectTree')
    if (conversation.type === CONVERSATION_TEXT_TYPE_VAPOR)
      return
    const projectId = conversation.projectId ?? DEFAULT_ORPHANAGE_PROJECT_ID
    const project = findProject(projectId) ?? await showStoredProject(projectId)
    if (!project)
      return logError('Project node not found')
    // An earlier copy is taken out first, so a repeated call replaces the node. Only this
    // project's children are searched: a copy under another project stays unless the caller
    // removes it.
    const others = project.children.filter(({ key, type }) => key !== conversation.id || type !== 'conversation')
    changeProject(project.key, node => ({ ...node, children: withConversation(others, conversation), leaf: false }))
    // Equal lengths mean that there was no earlier copy. Only a real addition is announced, and
    // only after the tree contains it.
    if (others.length === project.children.length)
      useEventBus(BUS_MESSAGES.CONVERSATION_ADDED).emit({ projectId: project.key, conversationId: conversation.id })
  }

  function showChangedProject(row: ConversationTextProjectRow): void {
    const name = folderName(row)
    // The row has no lists of contents, so spreading it over data leaves those in place, and the
    // node's children are untouched.
    changeProject(row.id, node => ({ ...node, label: name, data: { ...node.data, ...row, name } }))
  }

  function removeConversationNodes(ids: readonly string[]): void {
    // Rebuilds every level in one pass, as the ids may lie under different projects. The leaf flag
    // is worked out anew, so a project that loses its last child becomes a leaf.
    const removeBelow = (nodes: ConversationTreeNode[]): ConversationTreeNode[] => nodes
      .filter(({ key, type }) => type !== 'conversation' || !ids.includes(key))
      .map((node) => {
        const children = removeBelow(node.children)
        return { ...node, children, leaf: children.length === 0 } as ConversationTreeNode
      })
    treeData.value = removeBelow(treeData.value)
  }

  function changeConversationNode(id: string, changes: Partial<ConversationTextRow>): void {
    // Building the node anew lets its label follow a changed title. Its place stays the same, even
    // if the changes would sort it elsewhere.
    treeData.value = changeTreeNode(id, treeData.value, node => conversationNode({ ...(node as ConversationNode).data, ...changes }))
  }

  return {
    treeData,
    expandedKeys,
    findProject,
    findConversation,
    showProjects,
    insertConversationTextProjectInProjectTree,
    insertConversationTextInProjectTree,
    showChangedProject,
    removeConversationNodes,
    changeConversationNode,
  }
}
