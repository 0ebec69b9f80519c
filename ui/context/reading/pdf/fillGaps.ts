import type { TextItem } from 'pdfjs-dist/types/src/display/api.d.ts'
import { mirrorBrackets } from './rightToLeft.ts'
import { heightOf, leftOf, sizeOf } from './textPlaces.ts'

/** In points. */
const SAME_HEIGHT = 0.1
// In sizes of a letter.
const USUAL_BLANK = 0.35
/** In justified lines. */
const WIDEST_BLANK = 1
const SMALLEST_BLANK = 0.1

const isLeftward = ({ dir }: TextItem): boolean => dir === 'rtl'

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

/** Parts a line where all that comes later stands further left, behind a gap that is wider than a blank. */
function cut(line: readonly TextItem[], widestBlank: number): TextItem[][] {
  const rights = line.map(text => leftOf(text) + text.width)
  for (let index = line.length - 2; index >= 0; index--)
    rights[index] = Math.max(rights[index]!, rights[index + 1]!)
  const cells: TextItem[][] = []
  let left = Infinity
  line.forEach((text, index) => {
    if (index === 0 || left - rights[index]! > widestBlank * sizeOf(text))
      cells.push([])
    cells.at(-1)!.push(text)
    left = Math.min(left, leftOf(text))
  })
  return cells
}

/** A table that goes to the left is written from the right, cell by cell. */
function cellsOf(line: readonly TextItem[]): TextItem[][] {
  return cut(line, WIDEST_BLANK).flatMap(cell => cell.some(isLeftward) ? [cell] : cut(cell, USUAL_BLANK))
}

/** Whether two texts are halves of a word such as "Cat6". Its digits may have another font, and come first. */
function isOneWord(letters: TextItem, digits: TextItem): boolean {
  return /[a-z]$/i.test(letters.str) && /^\d/.test(digits.str) && Math.abs(leftOf(digits) - leftOf(letters) - letters.width) < SMALLEST_BLANK * sizeOf(letters)
}

function sortCell(cell: TextItem[]): TextItem[] {
  const hasLeftward = cell.some(isLeftward)
  // Some Hebrew and Arabic lines are written from the right already.
  if (hasLeftward && cell.every((text, index) => index === 0 || (leftOf(text) <= leftOf(cell[index - 1]!) && !isOneWord(text, cell[index - 1]!))))
    return cell
  const sorted = cell.toSorted((a, b) => leftOf(a) - leftOf(b))
  const hasEOL = cell.at(-1)!.hasEOL
  return sorted.map((text, index) => ({
    ...text,
    // LibreOffice names brackets as they are typed.
    str: hasLeftward && !isLeftward(text) ? mirrorBrackets(text.str) : text.str,
    hasEOL: hasEOL && index === sorted.length - 1,
  }))
}

/** LibreOffice leaves gaps for letters that a font lacks, and writes them from another font behind their line. Puts them into the gaps. */
export function fillGaps(texts: readonly TextItem[], maker: string): readonly TextItem[] {
  if (!maker.includes('LibreOffice'))
    return texts
  const lines = linesOf(texts)
  return (texts.some(isLeftward) ? lines.flatMap(cellsOf) : lines).flatMap(sortCell)
}
