import type { TextItem } from 'pdfjs-dist/types/src/display/api.d.ts'
import { mirrorBrackets } from './rightToLeft.ts'
import { heightOf, leftOf } from './textPlaces.ts'

/** In points. */
const SAME_HEIGHT = 0.1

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

function sortLine(line: TextItem[]): TextItem[] {
  const hasLeftward = line.some(({ dir }) => dir === 'rtl')
  // Some Hebrew and Arabic lines are written from the right already.
  if (hasLeftward && line.every((text, index) => index === 0 || leftOf(text) <= leftOf(line[index - 1]!)))
    return line
  const sorted = line.toSorted((a, b) => leftOf(a) - leftOf(b))
  const hasEOL = line.at(-1)!.hasEOL
  return sorted.map((text, index) => ({
    ...text,
    // LibreOffice names brackets as they are typed.
    str: hasLeftward && text.dir !== 'rtl' ? mirrorBrackets(text.str) : text.str,
    hasEOL: hasEOL && index === sorted.length - 1,
  }))
}

/** LibreOffice leaves gaps for letters that a font lacks, and writes them from another font behind their line. Puts them into the gaps. */
export function fillGaps(texts: readonly TextItem[], maker: string): readonly TextItem[] {
  return maker.includes('LibreOffice') ? linesOf(texts).flatMap(sortLine) : texts
}
