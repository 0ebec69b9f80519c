import type { Root } from 'mdast'
import type { VFile } from 'vfile'
import remarkBreaks from 'remark-breaks'
import { visit } from 'unist-util-visit'
import { standInForBlanks } from '../standIns.ts'

const BREAK_TAG = /^<br\b/i
/** A break would end a drawing, and <pre> shows its line ends itself. */
const UNBROKEN_TAG = /^<\/?(?:svg|pre)\b/i

/** With blanks that a page shows. A single one is a slip. */
const indentOf = (line: string) => (/^[ \t]{2,}|^\t/.exec(line)?.[0] ?? '').replaceAll('\t', '    ').replaceAll(' ', '\u{A0}')

/** Of a text whose lines join: pages show one blank there, and an editor finds a tab for each blank, unlike those of markup. */
function keepIndents(tree: Root, lines: string[]): void {
  visit(tree, 'paragraph', (paragraph, _, parent) => parent!.type === 'root' && visit(paragraph, 'text', (text) => {
    let line = text.position?.start.line ?? Infinity
    text.value = text.value.replaceAll('\n', () => `\n${standInForBlanks(indentOf(lines[line++] ?? '').replaceAll('\u{A0}', '\t'))}`)
  }))
}

/** Shows the lines of letters, poems and dialogues, which markdown would join, and how far each is indented. */
export function lineBreaksStep() {
  const breakLines = remarkBreaks()
  return (tree: Root, file: VFile): void => {
    const lines = String(file.value).split('\n')
    if (file.data.render!.isWrapped)
      return keepIndents(tree, lines)
    breakLines(tree)
    /** How many lines end before what is visited. */
    let ended = 0
    let isUnbroken = false
    let isIndented = false
    visit(tree, (node, index, parent) => {
      if (node.type === 'paragraph') {
        isUnbroken = false
        isIndented = parent!.type === 'root'
      }
      if (node.type === 'html' && UNBROKEN_TAG.test(node.value))
        isUnbroken = !node.value.startsWith('</')
      // Breaks that come from the step above have no place.
      if (node.position)
        ended = ('children' in node ? node.position.start.line : node.position.end.line) - 1
      else if (node.type === 'break')
        ended++
      if (node.type !== 'break')
        return
      const before = parent!.children[index! - 1]
      const indent = isIndented ? indentOf(lines[ended] ?? '') : ''
      // A line that ends with "<br>" is broken already.
      if (!before || isUnbroken || (before.type === 'html' && BREAK_TAG.test(before.value)))
        parent!.children[index!] = { type: 'text', value: '\n' }
      else if (indent)
        parent!.children.splice(index! + 1, 0, { type: 'text', value: indent })
    })
  }
}
