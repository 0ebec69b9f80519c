/*
 * Builds the nested projects from flat database rows and turns them into nodes for display. The
 * fetch reads both tables, has conversations without a known project adopted by "Misc", and nests
 * the rest by parent id; projectNode and conversationNode then wrap the result.
 * DEPTH_WITH_CONTENTS governs both the building and staysListedIn, so the two must count levels
 * alike: a root project is level 1.
 */
import type { TreeNode } from '#ui/core/treeNodes.ts'
import type { ConversationTextProjectRow, ConversationTextRow } from '../schema/schema.ts'
import { and, desc, isNull, ne, notInArray, or } from 'drizzle-orm'
import { CONVERSATION_TEXT_TYPE_VAPOR } from '#ui/core/conversations/conversationTypes.ts'
import { folderName } from '#ui/core/texts/folderName.ts'
import { collectTreeLineage } from '#ui/core/treeNodes.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { DEFAULT_ORPHANAGE_PROJECT_ID } from '../folders.ts'
import { schemaConversationTexts as conversations, schemaConversationTextProjects as projects } from '../schema/schema.ts'
import { ensureProject } from './projectRows.ts'

export interface ProjectWithContents extends ConversationTextProjectRow {
  /**
   * Both lists are also empty for a project that lies too deep, so an empty list does not prove
   * that the project holds nothing.
   */
  childrenProjects: ProjectWithContents[]
  conversations: ConversationTextRow[]
}

export interface ProjectNode extends TreeNode {
  key: string
  type: 'project'
  label: string
  data: ProjectWithContents
  children: ConversationTreeNode[]
  leaf: boolean
}
export interface ConversationNode extends TreeNode {
  key: string
  type: 'conversation'
  label: string
  data: ConversationTextRow
  children: ConversationTreeNode[]
  leaf: boolean
}
export type ConversationTreeNode = ProjectNode | ConversationNode

/** Deeper projects are listed without what they hold. */
export const DEPTH_WITH_CONTENTS = 4

/** Plain chats have no type. */
export const isNotVapor = or(isNull(conversations.type), ne(conversations.type, CONVERSATION_TEXT_TYPE_VAPOR))
/**
 * The fetch and the adoption share this filter. If adoption passed over a row that the fetch
 * returns, the fetch would find it lost again and call itself without end.
 */
const isShown = and(isNotVapor, isNull(conversations.archivedAt))

/** What lies in no known project, as in some older files, moves to "Misc", or nothing would show it. */
async function adoptConversations(): Promise<void> {
  const { id: projectId } = (await ensureProject()).unwrap()
  const db = getWorkspaceDb()
  const isLost = or(isNull(conversations.projectId), notInArray(conversations.projectId, db.select({ id: projects.id }).from(projects)))
  await db.update(conversations).set({ projectId }).where(and(isShown, isLost))
}

/** The root projects with everything in them, the newest first. Two flat queries, joined here. */
export async function fetchConversationTextProjectsTree(): Promise<ProjectWithContents[]> {
  const db = getWorkspaceDb()
  const [projectRows, conversationRows] = await Promise.all([
    db.select().from(projects).orderBy(desc(projects.createdAt)),
    db.select().from(conversations).where(isShown).orderBy(desc(conversations.createdAt), desc(conversations.id)),
  ])
  const known = new Set(projectRows.map(({ id }) => id))
  if (conversationRows.some(({ projectId }) => !known.has(projectId ?? ''))) {
    // Adoption may have created "Misc", which the rows read above would lack, so both tables are
    // read again.
    await adoptConversations()
    return fetchConversationTextProjectsTree()
  }
  const projectsByParent = Map.groupBy(projectRows, ({ projectParentId }) => projectParentId)
  const conversationsByProject = Map.groupBy(conversationRows, ({ projectId }) => projectId)
  // A project at level 4 still gets its contents. Its child projects at level 5 are listed with
  // both lists empty, which also ends the recursion.
  const build = (parentId: string | null, depth: number): ProjectWithContents[] => (projectsByParent.get(parentId) ?? []).map(project => ({
    ...project,
    childrenProjects: depth <= DEPTH_WITH_CONTENTS ? build(project.id, depth + 1) : [],
    conversations: depth <= DEPTH_WITH_CONTENTS ? conversationsByProject.get(project.id) ?? [] : [],
  }))
  return build(null, 1)
}

export function conversationNode(data: ConversationTextRow): ConversationNode {
  return {
    key: data.id,
    type: 'conversation',
    label: data.title,
    data,
    children: [],
    leaf: true,
  }
}

/** The nodes of a project with one more conversation, at the place that it has after the next start as well. */
export function withConversation(nodes: readonly ConversationTreeNode[], conversation: ConversationTextRow): ConversationTreeNode[] {
  // Conversations run from new to old, so the node goes before the first one that is not newer;
  // project nodes are passed over. One from 2 January lands between those of the 3rd and the 1st.
  // Without an older one it goes to the end.
  const older = nodes.findIndex(({ type, data }) => type === 'conversation' && data.createdAt <= conversation.createdAt)
  return nodes.toSpliced(older < 0 ? nodes.length : older, 0, conversationNode(conversation))
}

export function projectNode(row: ProjectWithContents): ProjectNode {
  // The translated name goes into a copy, so label and data.name agree while the given row keeps
  // its stored name.
  const data = { ...row, name: folderName(row) }
  const children = [...data.childrenProjects.map(projectNode), ...data.conversations.map(conversationNode)]
  return { key: data.id, type: 'project', label: data.name, data, children, leaf: children.length === 0 }
}

/**
 * A conversation counts 0 and a project 1 more than its tallest child, so a project is 1 high
 * whether it is empty or holds only conversations.
 */
const heightOf = (node: ConversationTreeNode): number => node.type === 'project' ? 1 + Math.max(0, ...node.children.map(heightOf)) : 0

/** Whether all that a node holds is still listed once it lies in that project. Deeper down, conversations would seem lost. */
export function staysListedIn(projectId: string, node: ConversationTreeNode, tree: ConversationTreeNode[]): boolean {
  // The lineage includes the target itself. A project of height 2 fits into one at level 2 (2 + 2
  // = 4), but not into one at level 3 (3 + 2 = 5).
  return collectTreeLineage(projectId, tree).length + heightOf(node) <= DEPTH_WITH_CONTENTS
}

/**
 * "Misc" counts as a root even if its row names a parent.
 */
export const isRootProject = ({ id, projectParentId }: ConversationTextProjectRow): boolean => !projectParentId || id === DEFAULT_ORPHANAGE_PROJECT_ID
