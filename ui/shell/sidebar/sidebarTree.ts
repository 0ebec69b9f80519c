import type { TreeFlags } from '#ui/core/treeNodes.ts'
import type { ConversationNode, ConversationTreeNode, ProjectNode } from '#ui/data/projects/projectTree.ts'
import type { ConversationTextRow } from '#ui/data/schema/schema.ts'
import type { TreeDisplay } from './treeDisplayStore.ts'
import { kindOfStoredType } from '#ui/core/conversations/conversationKinds.ts'
import { conversationNode } from '#ui/data/projects/projectTree.ts'
import { sortConversationProjectTreeNodes } from '#ui/data/projects/sortTreeNodes.ts'

/** "Pinned & Recent" or the archive: lists above and below the projects. */
export interface GroupNode {
  key: typeof RECENT_GROUP | typeof ARCHIVE_GROUP
  type: 'group'
  label: string
  children: ListedConversation[]
}

/** A conversation of a group. Its key is its own, since the project may list the same conversation. */
export interface ListedConversation extends ConversationNode { isPinnedCopy?: boolean }

export type SidebarNode = GroupNode | ProjectNode | ListedConversation

export const RECENT_GROUP = 'group:recent'
export const ARCHIVE_GROUP = 'group:archive'
const MAX_RECENT = 5

function findConversations(
  ids: ReadonlySet<string>,
  nodes: readonly ConversationTreeNode[],
  found = new Map<string, ConversationNode>(),
): Map<string, ConversationNode> {
  for (const node of nodes) {
    if (found.size === ids.size)
      break
    if (node.type === 'project')
      findConversations(ids, node.children, found)
    else if (ids.has(node.key))
      found.set(node.key, node)
  }
  return found
}

interface GroupSource { pinnedIds: string[], recentIds: string[], nodes: ConversationTreeNode[], label: string }

/**
 * Pinned conversations, then the others opened last; nothing when there is none.
 * What was listed before keeps its place: rows that jump on a click are hard to hit.
 */
export function buildRecentGroup({ pinnedIds, recentIds, nodes, label }: GroupSource, previous?: GroupNode): GroupNode | undefined {
  const found = findConversations(new Set([...pinnedIds, ...recentIds]), nodes)
  const list = (ids: string[], isPinnedCopy: boolean) => ids.flatMap((id) => {
    const node = found.get(id)
    return node ? [{ ...node, key: `recent:${id}`, isPinnedCopy }] : []
  })
  const recent = recentIds.filter(id => found.has(id) && !pinnedIds.includes(id)).slice(0, MAX_RECENT)
  const listed = previous?.children.map(({ data }) => data.id).filter(id => recent.includes(id)) ?? []
  // A conversation that only fills a gap in the list comes last.
  const opened = recent.slice(0, recent.findIndex(id => listed.includes(id)))
  const children = [...list(pinnedIds, true), ...list([...new Set([...opened, ...listed, ...recent])], false)]
  return children.length ? { key: RECENT_GROUP, type: 'group', label, children } : undefined
}

export function buildArchiveGroup(archived: readonly ConversationTextRow[], label: string): GroupNode {
  return { key: ARCHIVE_GROUP, type: 'group', label, children: archived.map(row => ({ ...conversationNode(row), key: `archived:${row.id}` })) }
}

export const isBookmarked = (row: ConversationTextRow): boolean => row.extras?.isBookmarked === true

interface Arrangement {
  display: TreeDisplay
  pinnedIds: ReadonlySet<string>
  expandedKeys: TreeFlags
  bookmarksOnly: boolean
  showEmptyProjects: boolean
}

/** The projects as they are shown. Closed ones keep their contents as they are: nobody sees them. */
export function arrangeProjects(nodes: ConversationTreeNode[], arrangement: Arrangement): ConversationTreeNode[] {
  const { display, pinnedIds, expandedKeys, bookmarksOnly, showEmptyProjects } = arrangement
  const isAsStored = !bookmarksOnly && showEmptyProjects && !display.pinnedFirst && !display.bookmarkedFirst && display.conversationSortBy === 'none'
  if (isAsStored && nodes.every(({ type }) => type === 'conversation'))
    return nodes
  const isShown = (node: ConversationTreeNode): boolean => node.type === 'project' ? node.children.some(isShown) : !bookmarksOnly || isBookmarked(node.data)
  const shown = bookmarksOnly || !showEmptyProjects ? nodes.filter(isShown) : nodes
  return sortConversationProjectTreeNodes(shown, { ...display, pinnedIds }).map(node =>
    node.type === 'project' && expandedKeys[node.key] ? { ...node, children: arrangeProjects(node.children, arrangement) } : node)
}

export function iconOfNode(node: SidebarNode, isExpanded: boolean): string {
  if (node.type === 'group')
    return node.key === RECENT_GROUP ? 'tabler:clock-star' : 'tabler:archive'
  if (node.type === 'project')
    return isExpanded ? 'tabler:chevron-down' : node.data.colorIcon?.name || 'tabler:folder'
  if (node.isPinnedCopy)
    return 'tabler:pin'
  return node.data.archivedAt ? 'tabler:archive' : kindOfStoredType(node.data.type)?.icon ?? 'tabler:message-circle'
}
