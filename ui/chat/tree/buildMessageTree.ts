import type { ConversationTextMessageRow } from '#ui/data/schema/schema.ts'
import type { ActiveLineagePath, MessageNode } from './messageNode.ts'

/** The message and everything above it, by their stored parents. */
function ancestry(messages: readonly ConversationTextMessageRow[], id: string): Set<string> {
  const parents = new Map(messages.map(message => [message.id, message.branchParentId]))
  const ids = new Set<string>()
  for (let next: string | null | undefined = id; next && parents.has(next) && !ids.has(next); next = parents.get(next))
    ids.add(next)
  return ids
}

/** Damaged rows may name each other as their parents. One of them begins a branch then, so that all can be read. */
function openRings(nodes: readonly MessageNode[], rootId: string): void {
  const byId = new Map(nodes.map(node => [node.id, node]))
  const checked = new Set<MessageNode>()
  for (const start of nodes) {
    const way = new Set<MessageNode>()
    let next: MessageNode | undefined = start
    while (next && !checked.has(next) && !way.has(next)) {
      way.add(next)
      next = byId.get(next.branchParentId ?? '')
    }
    if (next && way.has(next))
      next.branchParentId = rootId
    way.forEach(node => checked.add(node))
  }
}

/**
 * Hangs the stored messages under the root. Messages whose parent is gone cannot be reached and stay out.
 * With an active message the answer holds the choices that lead to it.
 */
export function buildMessageTree(messages: readonly ConversationTextMessageRow[], root: MessageNode, activeMessageId?: string): ActiveLineagePath | undefined {
  const nodes = messages.map(({ updatedAt, ...message }): MessageNode => ({
    ...message,
    branchParentId: message.branchParentId ?? root.id,
    children: [],
    siblingCount: 0,
    isLeaf: true,
    foldingMarkerMessageId: null,
  }))
  openRings(nodes, root.id)
  const byParent = Map.groupBy(nodes, ({ branchParentId }) => branchParentId)
  const activeIds = activeMessageId ? ancestry(messages, activeMessageId) : undefined
  const path: ActiveLineagePath = {}

  root.siblingCount = 1
  for (const node of [root, ...nodes]) {
    node.children = byParent.get(node.id) ?? []
    node.isLeaf = node.children.length === 0
    node.children.forEach(child => child.siblingCount = node.children.length)
    const activeIndex = node.children.length > 1 ? node.children.findIndex(({ id }) => activeIds?.has(id)) : -1
    if (activeIndex >= 0)
      path[node.id] = activeIndex
  }
  return Object.keys(path).length > 0 ? path : undefined
}
