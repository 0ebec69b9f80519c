import type { Root } from 'mdast'
import type { VFile } from 'vfile'
import remarkBreaks from 'remark-breaks'
import { visit } from 'unist-util-visit'

const BREAK_TAG = /^<br\b/i
/** A break would end a drawing, and <pre> shows its line ends itself. */
const UNBROKEN_TAG = /^<\/?(?:svg|pre)\b/i

/** Shows the lines of letters, poems and dialogues, which markdown would join. */
export function lineBreaksStep() {
  const breakLines = remarkBreaks()
  return (tree: Root, file: VFile): void => {
    if (file.data.render!.isWrapped)
      return
    breakLines(tree)
    let isUnbroken = false
    visit(tree, (node, index, parent) => {
      if (node.type === 'paragraph')
        isUnbroken = false
      if (node.type === 'html' && UNBROKEN_TAG.test(node.value))
        isUnbroken = !node.value.startsWith('</')
      if (node.type !== 'break')
        return
      const before = parent!.children[index! - 1]
      // A line that ends with "<br>" is broken already.
      if (!before || isUnbroken || (before.type === 'html' && BREAK_TAG.test(before.value)))
        parent!.children[index!] = { type: 'text', value: '\n' }
    })
  }
}
