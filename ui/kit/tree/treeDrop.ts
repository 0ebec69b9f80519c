import type { TreeNode } from './treeNodes.ts'

export type DropType = 'before' | 'after' | 'inside'
export type DropTest<Node extends TreeNode> = (dragged: Node, target: Node, type: DropType) => boolean

function containsNode(node: TreeNode, wanted: TreeNode): boolean {
  return node.children?.some(child => child.key === wanted.key || containsNode(child, wanted)) ?? false
}

/** The nodes that do not travel inside another one of the list. */
export function withoutDescendants<Node extends TreeNode>(nodes: Node[]): Node[] {
  return nodes.filter(node => !nodes.some(other => other !== node && containsNode(other, node)))
}

/** What the height of the pointer in a row means: an edge of 20 % stands for the place between two rows. */
export function dropTypeAt(offset: number, rowHeight: number): DropType {
  if (offset < rowHeight * 0.2)
    return 'before'
  return offset > rowHeight * 0.8 ? 'after' : 'inside'
}

interface DropTests<Node extends TreeNode> { allowDrop: DropTest<Node>, isDropNoop: DropTest<Node> }

/** Whether the nodes may go there. Never into themselves, and at least one of them has to move. */
export function canDrop<Node extends TreeNode>(dragged: Node[], target: Node, type: DropType, { allowDrop, isDropNoop }: DropTests<Node>): boolean {
  let moves = 0
  for (const node of dragged) {
    if (node.key === target.key || containsNode(node, target))
      return false
    if (isDropNoop(node, target, type))
      continue
    if (!allowDrop(node, target, type))
      return false
    moves++
  }
  return moves > 0
}
