import type { MessageNode } from './messageNode.ts'

/** Every node from the given one down, depth first, in the order of the children. Trees of long chats are deep: no recursion. */
export function* walkTree(start: MessageNode): Generator<MessageNode> {
  const waiting = [start]
  while (waiting.length > 0) {
    const node = waiting.pop()!
    yield node
    for (let index = node.children.length - 1; index >= 0; index--)
      waiting.push(node.children[index]!)
  }
}

export function findNode(id: string, start: MessageNode | null): MessageNode | null {
  if (start) {
    for (const node of walkTree(start)) {
      if (node.id === id)
        return node
    }
  }
  return null
}

/** The way from the root to a node, both included. */
export function lineageOf(id: string, root: MessageNode): MessageNode[] {
  const parents = new Map<string, MessageNode>()
  for (const node of walkTree(root)) {
    if (node.id === id) {
      const lineage = [node]
      for (let parent = parents.get(id); parent; parent = parents.get(parent.id))
        lineage.unshift(parent)
      return lineage
    }
    node.children.forEach(child => parents.set(child.id, node))
  }
  return []
}
