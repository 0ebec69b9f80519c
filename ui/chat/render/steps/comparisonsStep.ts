/*
 * Turns a quote that opens a list item back into a paragraph if it is a single line starting with
 * a number, and puts the sign from the source before it.
 */
import type { Root } from 'mdast'
import type { VFile } from 'vfile'
import { toString } from 'mdast-util-to-string'
import { visit } from 'unist-util-visit'
import { DOLLAR } from '../standIns.ts'

/** "30", "= 30", "ca. 5", "−2", "$30", ".5". */
const NUMBER = new RegExp(String.raw`^=?\s*(?:ca\.\s*)?[+−-]?[\p{Sc}${DOLLAR}]?\s*\.?\p{N}`, 'u')

/** Shows the sign of "- > 30: obese", which markdown takes for that of a quote. */
export function comparisonsStep() {
  return (tree: Root, file: VFile): void => visit(tree, 'listItem', (item) => {
    const [quote] = item.children
    if (quote?.type !== 'blockquote' || quote.position!.start.line !== item.position!.start.line)
      return
    const [line] = quote.children
    const source = String(file.value).slice(quote.position!.start.offset, quote.position!.end.offset)
    if (line?.type !== 'paragraph' || /\n\s*>/.test(source) || !NUMBER.test(toString(line)))
      return
    // The paragraph starts where the quote's sign ends: "> 30" gives "> ", and ">= 30" gives ">"
    // with "= 30" left as text.
    const sign = source.slice(0, line.position!.start.offset! - quote.position!.start.offset!)
    item.children[0] = { ...line, children: [{ type: 'text', value: sign }, ...line.children] }
  })
}
