import type { Root } from 'mdast'
import type { Processor } from 'unified'
import type { VFile } from 'vfile'
import { SKIP, visit } from 'unist-util-visit'

/** Markdown that would take signs from what a person typed. Tables, fenced code, addresses and bold words remain. */
const HIDING = [
  // Only the rows of a table still begin so: `keepLines` makes text of all other lines.
  'list',
  'blockQuote',
  'headingAtx',
  'thematicBreak',
  'definition',
  'htmlFlow',
  'htmlText',
  'autolink',
  'labelStartLink',
  'labelStartImage',
  'gfmFootnoteCall',
  'gfmPotentialFootnoteCall',
  'strikethrough',
  'characterEscape',
  'characterReference',
  'hardBreakEscape',
  'codeIndented',
]

/** Reads a text as typed. */
export function promptSyntax(this: Processor): void {
  (this.data().micromarkExtensions ??= []).push({ disable: { null: HIDING } })
}

/** Gives bold words and code their signs back. What goes over a line end is neither, nor are signs such as those of `a*b*c` and `__init__`. */
export function promptStep() {
  return (tree: Root, file: VFile): void => visit(tree, (node, index, parent) => {
    if ((node.type !== 'emphasis' && node.type !== 'strong' && node.type !== 'inlineCode') || !parent || index === undefined)
      return
    const typed = String(file.value).slice(node.position!.start.offset, node.position!.end.offset)
    const isInLine = !typed.includes('\n')
    if (node.type === 'inlineCode') {
      const [signs] = /^`+/.exec(typed)!
      // In a table, "\|" in code is a "|".
      const shown = typed.includes(node.value) ? typed : signs + node.value + signs
      parent.children[index] = isInLine ? { ...node, value: shown } : { type: 'text', value: typed }
      return SKIP
    }
    const signs = { type: 'text' as const, value: typed[0]!.repeat(node.type === 'strong' ? 2 : 1) }
    node.children = [signs, ...node.children, { ...signs }]
    if (node.type === 'strong' && signs.value === '**' && isInLine)
      return
    parent.children.splice(index, 1, ...node.children as typeof parent.children)
    return [SKIP, index + 1]
  })
}
