import type { Root } from 'mdast'
import type { VFile } from 'vfile'
import { SKIP, visit } from 'unist-util-visit'
import { DOLLAR } from './promptStep.ts'

/** Also before the cell of a sheet: "$B2*$C2*$D2". */
const STAR_IN_WORD = new RegExp(String.raw`^[\p{sc=Latin}\d]\*[\p{sc=Latin}\d$${DOLLAR}]$`, 'u')

/** Shows the stars of "Kolleg*innen und Kund*innen" and "5*3*2", which markdown takes for emphasis. */
export function starsInWordsStep() {
  return (tree: Root, file: VFile): void => {
    // The word at the end of a growing text goes on.
    const text = String(file.value) + (file.data.render!.isStreaming ? 'a' : '')
    const isInWord = (at: number) => STAR_IN_WORD.test(text.slice(at - 1, at + 2))
    visit(tree, 'emphasis', ({ position, children }, index, parent) => {
      if (!isInWord(position!.start.offset!) || !isInWord(position!.end.offset! - 1))
        return
      parent!.children.splice(index!, 1, { type: 'text', value: '*' }, ...children, { type: 'text', value: '*' })
      return [SKIP, index! + 1]
    })
  }
}
