/** A node of any tree of the program; `data` is the caller's record behind it. */
export interface TreeNode<Data = unknown> {
  key: string | number
  type?: string
  label?: string
  data?: Data
  children?: TreeNode<Data>[]
}

/** By the text of a node's key. */
export type TreeFlags = Record<string, boolean>

export interface TreeRow<Node extends TreeNode = TreeNode> {
  node: Node
  depth: number
}

const childrenOf = <Node extends TreeNode>(node: Node): Node[] => (node.children ?? []) as Node[]

/** The first node of that key and type, depth first. */
export function findTreeNode<Node extends TreeNode>(key: Node['key'], nodes: Node[], type?: string): Node | undefined {
  for (const node of nodes) {
    if (String(node.key) === String(key) && (type === undefined || node.type === type))
      return node
    const below = findTreeNode(key, childrenOf(node), type)
    if (below)
      return below
  }
}

/** Takes a node out, in place. */
export function removeTreeNode<Node extends TreeNode>(key: Node['key'], nodes: Node[], type?: string): boolean {
  const index = nodes.findIndex(node => String(node.key) === String(key) && (type === undefined || node.type === type))
  if (index >= 0)
    nodes.splice(index, 1)
  return index >= 0 || nodes.some(node => node.children && removeTreeNode(key, node.children, type))
}

/** The tree with one node changed. Only that node and those above it are new objects. */
export function changeTreeNode<Node extends TreeNode>(key: Node['key'], nodes: Node[], change: (node: Node) => Node): Node[] {
  let isChanged = false
  const changed = nodes.map((node) => {
    if (isChanged)
      return node
    const children = node.key === key ? undefined : node.children && changeTreeNode(key, childrenOf(node), change)
    isChanged = node.key === key || children !== node.children
    return node.key === key ? change(node) : isChanged ? { ...node, children } : node
  })
  return isChanged ? changed : nodes
}

/** The nodes from the root down to one, with or without itself. */
export function collectTreeLineage<Node extends TreeNode>(key: Node['key'], nodes: Node[], includeSelf = true): Node[] {
  for (const node of nodes) {
    if (String(node.key) === String(key))
      return includeSelf ? [node] : []
    if (findTreeNode(key, childrenOf(node)))
      return [node, ...collectTreeLineage(key, childrenOf(node), includeSelf)]
  }
  return []
}

export function isTreeNodeBelow(key: TreeNode['key'], ancestorKey: TreeNode['key'], nodes: TreeNode[]): boolean {
  return findTreeNode(key, findTreeNode(ancestorKey, nodes)?.children ?? []) !== undefined
}

/** The keys of all folders, a folder before what it holds. */
export function collectFolderKeys(nodes: TreeNode[], keys: string[] = []): string[] {
  for (const node of nodes) {
    if (node.type === 'folder')
      keys.push(String(node.key))
    if (node.children)
      collectFolderKeys(node.children, keys)
  }
  return keys
}

/** The tree with only the nodes that match and those that lead to them. */
export function filterTree<Node extends TreeNode>(nodes: Node[], matches: (node: Node) => boolean): Node[] {
  const kept: Node[] = []
  for (const node of nodes) {
    const children = node.children && filterTree(childrenOf(node), matches)
    if (matches(node))
      kept.push(node)
    else if (children?.length)
      kept.push({ ...node, children })
  }
  return kept
}

/** The rows in view of a scroller: children follow only an expanded node. */
export function flattenTree<Node extends TreeNode>(nodes: Node[], expanded: TreeFlags): TreeRow<Node>[] {
  const rows: TreeRow<Node>[] = []
  function add(siblings: Node[], depth: number): void {
    for (const node of siblings) {
      rows.push({ node, depth })
      if (node.children?.length && expanded[String(node.key)] === true)
        add(childrenOf(node), depth + 1)
    }
  }
  add(nodes, 0)
  return rows
}
