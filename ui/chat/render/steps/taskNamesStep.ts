import type { Root } from 'hast'
import { toString } from 'hast-util-to-string'
import { visit } from 'unist-util-visit'

/** The box of a task is read out with what is to be done. */
export function taskNamesStep() {
  return (tree: Root): void => visit(tree, 'element', (box, _, parent) => {
    if (box.tagName !== 'input' || !parent)
      return
    const words = parent.children.filter(child => child.type !== 'element' || !['ul', 'ol'].includes(child.tagName))
    box.properties.ariaLabel = toString({ type: 'root', children: words as Root['children'] }).trim()
  })
}
