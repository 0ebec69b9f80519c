import type { Root } from 'mdast'
import type { VFile } from 'vfile'
import remarkBreaks from 'remark-breaks'
import { visit } from 'unist-util-visit'

const BREAK_TAG = /^<br\b/i

/** Shows the lines of letters, poems and dialogues, which markdown would join. */
export function lineBreaksStep() {
  const breakLines = remarkBreaks()
  return (tree: Root, file: VFile): void => {
    if (file.data.render!.isWrapped)
      return
    breakLines(tree)
    visit(tree, 'break', (_, index, parent) => {
      const before = parent!.children[index! - 1]
      // A line that ends with "<br>" is broken already.
      if (!before || (before.type === 'html' && BREAK_TAG.test(before.value)))
        parent!.children[index!] = { type: 'text', value: '\n' }
    })
  }
}
