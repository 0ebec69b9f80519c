import type { Nodes, Root } from 'mdast'
import type { VFile } from 'vfile'
import { toString } from 'mdast-util-to-string'
import { SKIP, visit } from 'unist-util-visit'
import { DOLLAR } from '../standIns.ts'

const LETTERS = String.raw`\p{sc=Latin}\p{sc=Greek}`
const MONEY = String.raw`\p{Sc}${DOLLAR}`
/** Within a word, a calculation or the formula of a sheet: "Kolleg*innen", "(1 + 2)*3 €*4", "$B2*$C2*-1". In "*P*(*A*)*P*(*B*)" names are in italics. */
const STAR = new RegExp(String.raw`(?<=[${LETTERS}${MONEY}\p{N}%)\]])(?<!\*\))\*(?=[${LETTERS}${MONEY}([]|[-−.]?\p{N})`, 'uy')
/** Between a name, number or bracket and its power: "x**2", "2**n", "(a + b)**-1". */
const POWER = new RegExp(String.raw`(?<=[${LETTERS}\p{N})\]])\*\*(?=[-−(]?(?:\p{N}|[${LETTERS}](?!\p{L})))`, 'uy')
/** What stands between blanks to fill in: "on __.__.____", "(___) ___-____", "Ms ____, phone ___/___", "«__» ____ 20__". No emphasis begins so, or holds a blank. */
const BETWEEN_BLANKS = /^(?!\.{3})(?:[,)]|[./](?![\p{L}\p{N}/])|[\s_./:,()–-]+$)|\b_{2,}\b/u
/** One of four underscores, with which nobody marks words, or right behind "@", where a name begins. */
const BLANK = /(?<=@|(?=_{4}).{0,3})_/y
/** Italic text right behind bold or italic text, as the editor writes it: "**_this_**_, too_". */
const BEHIND_STARS = /(?<=\*)_(?:(?!_)|_\*)/y
/** "Ver**kauf**en" and "H**2**O" are bold. */
const WORD = /^[\p{L}\p{M}\p{N}]+$/u

/** In "*P*(B|A)*P*(A)", too, names are in italics. */
function isNextName(siblings: readonly Nodes[], index: number): boolean {
  return siblings[index - 2]?.type === 'emphasis' && /^\([^()]*\)$/.test(toString(siblings[index - 1]))
}

/** Shows the stars of "Kolleg*innen und Kund*innen", "5*3*2" and "x**2 + y**2", and the blanks of "__/__/____", which markdown takes for emphasis. */
export function starsInWordsStep() {
  return (tree: Root, file: VFile): void => {
    const { isStreaming } = file.data.render!
    // The word or number at the end of a growing text goes on.
    const text = String(file.value) + (isStreaming ? '1' : '')
    const isAt = (pattern: RegExp, at: number) => {
      pattern.lastIndex = at
      return pattern.test(text)
    }
    visit(tree, (node, index, parent) => {
      if ((node.type !== 'emphasis' && node.type !== 'strong') || !parent || index === undefined)
        return
      const [start, end] = [node.position!.start.offset!, node.position!.end.offset!]
      const isCalculation = node.type === 'emphasis'
        ? isAt(STAR, start) && isAt(STAR, end - 1) && !isNextName(parent.children, index)
        : isAt(POWER, end - 2) && isAt(POWER, start) && !WORD.test(toString(node))
      const isBlank = text[start] === '_' && !isAt(BEHIND_STARS, start) && (isAt(BLANK, start) || BETWEEN_BLANKS.test(toString(node)))
      if (!isCalculation && !isBlank)
        return
      const signs = { type: 'text' as const, value: text[start]!.repeat(node.type === 'emphasis' ? 1 : 2) }
      parent.children.splice(index, 1, signs, ...node.children as typeof parent.children, { ...signs })
      return [SKIP, index + 1]
    })
  }
}
