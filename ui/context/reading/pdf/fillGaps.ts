import type { TextItem } from 'pdfjs-dist/types/src/display/api.d.ts'
import { goLeft, isLeftward, mirrorBrackets } from './rightToLeft.ts'
import { heightOf, leftOf, sizeOf } from './textPlaces.ts'

/** In points. */
const SAME_HEIGHT = 0.1
/** In sizes of a letter. A wider gap parts cells; blanks of justified lines may be nearly as wide. */
const WIDEST_GAP = 0.75
const WIDEST_BLANK = 1.5

/** Texts that the file writes after each other at one height. */
function linesOf(texts: readonly TextItem[]): TextItem[][] {
  const lines: TextItem[][] = []
  for (const text of texts) {
    const before = lines.at(-1)?.at(-1)
    if (before && !before.hasEOL && Math.abs(heightOf(text) - heightOf(before)) < SAME_HEIGHT)
      lines.at(-1)!.push(text)
    else
      lines.push([text])
  }
  return lines
}

const sortByPlace = (texts: readonly TextItem[]): TextItem[] => texts.toSorted((a, b) => leftOf(a) - leftOf(b))

/** Whether all blanks of a line have one width. Justified lines of narrow columns have blanks as wide as gaps between cells. */
function isJustified(line: readonly TextItem[]): boolean {
  const size = sizeOf(line[0]!)
  const sorted = sortByPlace(line)
  const gaps = sorted.slice(1).map((text, index) => leftOf(text) - leftOf(sorted[index]!) - sorted[index]!.width).filter(gap => gap > size / 5)
  const widest = Math.max(...gaps)
  return line.some(isLeftward) && gaps.length > 1 && widest < WIDEST_BLANK * size && widest - Math.min(...gaps) < size / 10
}

/** The texts of each cell, and the cells in the order of the file: tables that go to the left have their first cell at the right. */
function cellsOf(line: readonly TextItem[]): TextItem[][] {
  if (isJustified(line))
    return [[...line]]
  let end = -Infinity
  const starts = sortByPlace(line).filter((text) => {
    const isStart = leftOf(text) - end > WIDEST_GAP * sizeOf(text)
    end = Math.max(end, leftOf(text) + text.width)
    return isStart
  }).map(leftOf)
  return Array.from(Map.groupBy(line, text => starts.findLast(start => start <= leftOf(text))).values())
}

/** Whether the file writes a cell from the right. A letter that a font lacks has another font, and may come last, too. */
function isFromRight(cell: readonly TextItem[]): boolean {
  const hasLeftward = cell.some(isLeftward)
  return cell.every((text, index) => index === 0 || (leftOf(text) <= leftOf(cell[index - 1]!) && (hasLeftward || text.fontName === cell[index - 1]!.fontName)))
}

function readCell(cell: readonly TextItem[], isLeftwardPage: boolean): TextItem[] {
  if (cell.length > 1 && isFromRight(cell))
    return cell.map(text => /[\p{L}\p{N}]/u.test(text.str) ? text : { ...text, str: Array.from(text.str).reverse().join('') })
  // LibreOffice names brackets as they are typed.
  const isMirrored = cell.some(isLeftward) && (isLeftwardPage || goLeft(cell))
  return sortByPlace(cell).map(text => isMirrored && !isLeftward(text) ? { ...text, str: mirrorBrackets(text.str) } : text)
}

/** LibreOffice leaves gaps for letters that a font lacks, and writes them from another font behind their line. Puts them into the gaps. */
export function fillGaps(texts: readonly TextItem[], maker: string): readonly TextItem[] {
  if (!maker.includes('LibreOffice'))
    return texts
  const hasLeftward = texts.some(isLeftward)
  const isLeftwardPage = goLeft(texts)
  return linesOf(texts).flatMap((line) => {
    const sorted = hasLeftward ? cellsOf(line).flatMap(cell => readCell(cell, isLeftwardPage)) : sortByPlace(line)
    const { hasEOL } = line.at(-1)!
    return sorted.map((text, index) => ({ ...text, hasEOL: hasEOL && index === sorted.length - 1 }))
  })
}
