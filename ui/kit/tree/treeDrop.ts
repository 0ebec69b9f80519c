import type { TreeNode } from '#ui/core/treeNodes.ts'

export type DropTest<Node extends TreeNode> = (dragged: Node, target: Node) => boolean

function containsNode(node: TreeNode, wanted: TreeNode): boolean {
  return node.children?.some(child => child.key === wanted.key || containsNode(child, wanted)) ?? false
}

/** The nodes that do not lie inside another one of the list. */
export function withoutDescendants<Node extends TreeNode>(nodes: Node[]): Node[] {
  return nodes.filter(node => !nodes.some(other => other !== node && containsNode(other, node)))
}

interface DropTests<Node extends TreeNode> { allowDrop: DropTest<Node>, isDropNoop: DropTest<Node> }

/** Whether the nodes may go there. Never into themselves, and at least one of them has to move. */
export function canDrop<Node extends TreeNode>(dragged: Node[], target: Node, { allowDrop, isDropNoop }: DropTests<Node>): boolean {
  let moves = 0
  for (const node of dragged) {
    if (node.key === target.key || containsNode(node, target))
      return false
    if (isDropNoop(node, target))
      continue
    if (!allowDrop(node, target))
      return false
    moves++
  }
  return moves > 0
}
