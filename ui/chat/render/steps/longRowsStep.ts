import type { Root } from 'mdast'
import { visit } from 'unist-util-visit'

/** A model that repeats itself writes thousands of cells, for which the whole message would become plain text. */
const MOST_CELLS = 50

/** Gives the head of a table empty cells where rows are longer: markdown drops what stands below none. */
export function longRowsStep() {
  return (tree: Root): void => visit(tree, 'table', ({ align, children }) => {
    const counts = children.map(row => row.children.findLastIndex(({ children }) => children.length > 0) + 1)
    const count = Math.max(...counts.filter(count => count <= MOST_CELLS))
    while (align!.length < count)
      align!.push(null)
  })
}
