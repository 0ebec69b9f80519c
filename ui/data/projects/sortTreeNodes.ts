/*
 * Orders the sibling nodes of a conversation tree and leaves the given array as it is. The nodes
 * are split by type into projects and the rest, each group is sorted by its own key and direction,
 * and foldersFirst decides which group stands in front when they are joined. Both groups get their
 * comparison from the same builder, which reads the label for names and the node's data for times.
 */
import type { TreeNode } from '#ui/core/treeNodes.ts'
import { compareTexts } from '#ui/core/texts/compareNames.ts'

export type SortDirection = 'asc' | 'desc'

type Dated = Partial<Record<'createdAt' | 'lastActivityAt', string | null>>
type SortKey = 'none' | 'name' | 'title' | keyof Dated

/** Orders by the label or by a time of the node's record; equal ones keep their places. */
function compareBy(key: SortKey, direction: SortDirection): (a: TreeNode, b: TreeNode) => number {
  const sign = direction === 'asc' ? 1 : -1
  if (key === 'none')
    return () => 0
  if (key === 'name' || key === 'title')
    return (a, b) => sign * compareTexts(a.label ?? '', b.label ?? '')
  // The stored form "2024-05-01 10:00:00" gets a "T" so that Date.parse reads it as an ISO time. A
  // missing or unreadable time gives NaN, which would spoil the comparison, so it counts as 0 and
  // sorts like 1970.
  const timeOf = ({ data }: TreeNode) => Date.parse((data as Dated | undefined)?.[key]?.replace(' ', 'T') ?? '') || 0
  return (a, b) => sign * (timeOf(a) - timeOf(b))
}

export interface ConversationTreeSortOptions {
  projectSortBy: 'none' | 'name' | 'createdAt'
  projectSortDir: SortDirection
  pinnedFirst: boolean
  bookmarkedFirst: boolean
  pinnedIds: ReadonlySet<string>
  conversationSortBy: 'none' | 'title' | 'createdAt' | 'lastActivityAt'
  conversationSortDir: SortDirection
  foldersFirst: boolean
}

/** One level of the conversation tree in the chosen order. */
export function sortConversationProjectTreeNodes<N extends TreeNode>(nodes: readonly N[], options: ConversationTreeSortOptions): N[] {
  const isFirst = {
    pinned: ({ key }: TreeNode) => options.pinnedFirst && options.pinnedIds.has(String(key)),
    bookmarked: ({ data }: TreeNode) => options.bookmarkedFirst && Boolean((data as { extras?: { isBookmarked?: boolean } } | undefined)?.extras?.isBookmarked),
  }
  const compareChosen = compareBy(options.conversationSortBy, options.conversationSortDir)
  const projects = nodes.filter(({ type }) => type === 'project').sort(compareBy(options.projectSortBy, options.projectSortDir))
  const conversations = nodes.filter(({ type }) => type !== 'project')
  if (options.pinnedFirst || options.bookmarkedFirst || options.conversationSortBy !== 'none') {
    // A difference of 0 passes on to the next rule: pinned, then bookmarked, then the chosen key.
    // If just b is pinned, 1 - 0 puts b first, whatever the sort direction.
    conversations.sort((a, b) =>
      Number(isFirst.pinned(b)) - Number(isFirst.pinned(a)) || Number(isFirst.bookmarked(b)) - Number(isFirst.bookmarked(a)) || compareChosen(a, b))
  }
  return options.foldersFirst ? [...projects, ...conversations] : [...conversations, ...projects]
}
