import type { TextItem } from 'pdfjs-dist/types/src/display/api.d.ts'
import type { Line } from './textPlaces.ts'
import { STRUCK } from '../office/struckText.ts'
import { isLeftward } from './rightToLeft.ts'
import { heightOf, leftOf, lettersIn } from './textPlaces.ts'
import { endsWord, findEmptyLines, isTypedPage, typedEdgeOf } from './typedPage.ts'

/** In letters: the widest gap between words, the fewest blanks for a wider one, and the widest indent that is left out. */
const LIMITS = { gap: 3, blanks: 3, indent: 3 }
/** Where all letters have one width, two blanks are a gap. */
const TYPED_LIMITS = { gap: 1.5, blanks: 1, indent: 0 }
const WIDEST_GAP = 200
/** In letters, some ten lines: so far up goes only a text at the top of the next column of an article. */
const NEXT_COLUMN = 20

/** 1 for a text that runs upwards, -1 for one that runs downwards. */
const turnOf = ({ transform: [a, b] }: TextItem): number => Math.abs(a) < Math.abs(b) / 100 ? Math.sign(b) : 0

/** Wide tables are set on their side. Their texts get the places that they have once the page is turned. */
export function levelled(text: TextItem): TextItem {
  const [, b,,, x, y] = text.transform
  const turn = turnOf(text)
  return turn === 0 ? text : { ...text, transform: [Math.abs(b), 0, 0, Math.abs(b), y * turn, -x * turn] }
}

/** How wide a letter usually is. */
function usualLetterOf(texts: readonly TextItem[]): number {
  const widths = texts.filter(({ str }) => str.trim()).map(({ width, str }) => width / str.replaceAll(STRUCK, '').length).sort((a, b) => a - b)
  return widths[Math.floor(widths.length / 2)] ?? 0
}

/** On other pages turned texts are labels within an upright table or chart. */
const isOnSide = (texts: readonly TextItem[]) => lettersIn(texts.filter(turnOf)) > lettersIn(texts) / 2

/** Whether the rows of a page go to the left, as most gaps do. */
function goesLeft(texts: readonly TextItem[]): boolean {
  const steps = texts.flatMap((text, index) => text.str === ' ' && !text.hasEOL && texts[index + 1] ? leftOf(texts[index + 1]!) - leftOf(text) : [])
  return texts.some(isLeftward) && steps.filter(step => step < 0).length > steps.length / 2
}

/** Rows that go to the left have their first cell at the right. In a mirror they are like all others. */
const mirrored = (text: TextItem): TextItem => ({ ...text, transform: text.transform.with(4, -leftOf(text) - text.width) })

/** The lines of a page, by the columns in which they are set. */
function columnsOf(texts: readonly TextItem[], letter: number): Line[][] {
  const columns: TextItem[][][] = []
  const isTurned = isOnSide(texts)
  const upright = isTurned ? texts.map(levelled) : texts
  const level = goesLeft(upright) ? upright.map(mirrored) : upright
  /** The last text with letters: an empty one ends a line, and has the place of the next one. */
  let word: TextItem | undefined
  level.forEach((text, index) => {
    const before = level[index - 1]
    if (
      !before || (isTurned && turnOf(texts[index]!) !== turnOf(texts[index - 1]!))
      || (before.hasEOL && heightOf(text) > heightOf(word ?? before) + NEXT_COLUMN * letter)
    ) {
      columns.push([[]])
    }
    else if (before.hasEOL) {
      columns.at(-1)!.push([])
    }
    columns.at(-1)!.at(-1)!.push(text)
    word = text.str.trim() ? text : word
  })
  return columns
}

/** Where the lines of a column begin, given their first words. A page number may stand further left. */
function edgeOf(firsts: readonly TextItem[]): number {
  const lefts = firsts.map(leftOf).sort((a, b) => a - b)
  return lefts[Math.floor(lefts.length / 20)] ?? 0
}

/** How wide the gap is for which a text stands, or 0 where it stands for none. */
function gapAt(line: Line, index: number, letter: number): number {
  const [text, next] = [line[index]!, line[index + 1]]
  const isGap = text.str === ' ' && text.transform[1] === 0 && next !== undefined && Math.abs(heightOf(next) - heightOf(text)) < letter
  return isGap ? leftOf(next) - leftOf(text) : 0
}

/** Whether a gap lies between two amounts, as a quantity of 3 and a price of 150,00. A blank within "3 150,00" is narrower than a digit, unless the line is justified. */
function partsAmounts(line: Line, gaps: readonly number[], index: number): boolean {
  const [before, gap, next] = [line[index - 1], gaps[index]!, line[index + 1]]
  if (!before || !next || !/(?<![\d.,])\d{1,3}$/.test(before.str) || !/^\d{3}(?!\d)/.test(next.str) || gap <= 1.02 * before.width / before.str.length)
    return false
  const others = gaps.filter((other, place) => other > 0 && place !== index)
  return others.length < 2 || others.some(other => Math.abs(other - gap) > gap / 20)
}

/** "-1 250,00", "5.000" or "1,50,000.00", but neither a date, nor the 40 of a scale, nor the "(1.16)" of a formula. */
const AMOUNT = /^[^\p{L}\d()]*(?!0\d)\d+(?:,\d\d)*(?:[\s.,'’]\d{3})*(?:[\s.,'’]\d{3}|[.,]\d\d)[^\p{L}\d()]*$/u

/** Whether a line is an amount beside a longer cell, the last line of which comes before it. Without its indent, debit and credit would look the same. */
function isBesideCell(line: Line, before: Line | undefined, letter: number): boolean {
  const [amount, cell] = [line, before ?? []].map(texts => texts.find(({ str }) => str.trim()))
  return amount !== undefined && cell !== undefined && heightOf(amount) > heightOf(cell) + letter && AMOUNT.test(line.map(({ str }) => str).join(''))
}

/** The reader has one blank for a gap of any width. */
function widenGaps(line: Line, edge: number, letter: number, limits: typeof LIMITS, hasIndent: boolean): string[] {
  const gaps = line.map((_, index) => gapAt(line, index, letter))
  const isWide = gaps.map((gap, index) => gap > limits.gap * letter || partsAmounts(line, gaps, index))
  if (!hasIndent && !isWide.includes(true))
    return line.map(({ str }) => str)
  /** With what is cut off the widest gaps: else all later ones would make up for it. */
  let length = 0
  const blanksBefore = (text: TextItem) => Math.round((leftOf(text) - edge) / letter) - length
  return line.map((text, index) => {
    let blanks = 0
    if (isWide[index])
      blanks = Math.max(limits.blanks, blanksBefore(line[index + 1]!))
    else if (index === 0 && blanksBefore(text) > limits.indent)
      blanks = blanksBefore(text)
    const str = isWide[index] ? '' : text.str
    length += blanks + str.length
    return ' '.repeat(Math.min(WIDEST_GAP, blanks)) + str
  })
}

/**
 * The texts of a page with such gaps that what lies behind an empty cell of a table stays below its heading. Another line without gaps begins at
 * the edge, wherever it stands. Only a page in Courier or the like has all its blanks and empty lines: they are the form of listings, scripts and songs.
 */
export function keepColumns(texts: readonly TextItem[]): string[] {
  const letter = usualLetterOf(texts)
  if (letter === 0)
    return texts.map(({ str }) => str)
  const isTyped = isTypedPage(texts, letter)
  return columnsOf(texts, letter).flatMap((lines) => {
    const firsts = lines.flatMap(line => line.find(({ str }) => str.trim()) ?? [])
    const edge = isTyped ? typedEdgeOf(firsts, edgeOf(firsts), letter) : edgeOf(firsts)
    const emptyLines = isTyped ? findEmptyLines(lines, letter) : []
    return lines.flatMap((line, index) => {
      const before = lines[index - 1]
      const [first = '', ...others] = widenGaps(line, edge, letter, isTyped ? TYPED_LIMITS : LIMITS, isTyped || isBesideCell(line, before, letter))
      const start = isTyped && endsWord(line, before) ? first.trimStart() : emptyLines[index] ? `\n${first}` : first
      return [start, ...others]
    })
  })
}
