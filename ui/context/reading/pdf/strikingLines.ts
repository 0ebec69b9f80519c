import type { TextItem } from 'pdfjs-dist/types/src/display/api.d.ts'
import type { PdfField } from './pdfForm.ts'
import { heightOf, isLevel, leftOf, sizeOf } from './textPlaces.ts'

/** A level line on a page. */
export interface Line {
  left: number
  right: number
  height: number
  thickness: number
  /** Whether a reviewer has crossed out the words. */
  isNote?: boolean
}

/** A page with more lines is a drawing. */
const MOST_LINES = 500

/** In points. */
const SMALLEST_GAP = 1
const SHORT_LINE = 8

// In sizes of a letter.
/** Where a line touches letters, from their foot up. */
const TOUCHED = [-0.3, 0.9] as const
const MIDDLE = [0.15, 0.45] as const
const THICKEST = 0.15
const FARTHEST_END = 0.6

/** So much of a line runs through texts. */
const LEAST_COVERED = 0.6

/** Joins lines that look like one. Browsers underline each part of "CO₂" by itself, and some programs draw each dash. */
function joinLines(lines: readonly Line[]): Line[] {
  return Array.from(Map.groupBy(lines, ({ height }) => height.toFixed(1)).values()).flatMap((level) => {
    const joined: Line[] = []
    for (const line of level.toSorted((a, b) => a.left - b.left)) {
      const last = joined.at(-1)
      const length = line.right - line.left
      const gap = last ? line.left - last.right : Infinity
      if (last && (gap < SMALLEST_GAP || (length < SHORT_LINE && gap < length)))
        joined.splice(-1, 1, { ...last, right: Math.max(last.right, line.right), thickness: Math.max(last.thickness, line.thickness) })
      else
        joined.push(line)
    }
    return joined
  })
}

const rightOf = (text: TextItem) => leftOf(text) + text.width

function textsAt(line: Line, texts: readonly TextItem[], [from, to]: readonly [number, number]): readonly TextItem[] {
  return texts.filter((text) => {
    const rise = (line.height - heightOf(text)) / sizeOf(text)
    return rise > from && rise < to && line.left < rightOf(text) && line.right > leftOf(text)
  })
}

/** The texts that a line crosses out: none if it is an underline, or belongs to a table, a fraction or a drawing. */
function struckBy(line: Line, texts: readonly TextItem[]): readonly TextItem[] {
  const touched = textsAt(line, texts, TOUCHED)
  // Lines of formulas run through the signs of roots and braces.
  const crossed = textsAt(line, touched, MIDDLE).filter(({ str }) => /[\p{L}\p{N}]/u.test(str))
  const lengthIn = (texts: readonly TextItem[]) => texts.reduce((sum, text) => sum + Math.min(line.right, rightOf(text)) - Math.max(line.left, leftOf(text)), 0)
  const size = crossed.reduce((size, text) => Math.max(size, sizeOf(text)), 0)
  const strikes = lengthIn(crossed) > lengthIn(touched) / 2
    && lengthIn(touched) > LEAST_COVERED * (line.right - line.left)
    && line.thickness < THICKEST * size
    && touched.some(text => line.left > leftOf(text) - FARTHEST_END * size)
    && touched.some(text => line.right < rightOf(text) + FARTHEST_END * size)
  return strikes ? touched : []
}

/** The crossed-out texts of a page, each with the lines through it. */
export function findStruck(texts: readonly TextItem[], lines: readonly Line[], notes: readonly Line[]): ReadonlyMap<TextItem, readonly Line[]> {
  const level = texts.filter(text => isLevel(text) && text.dir !== 'ttb' && text.str.trim())
  const joined = joinLines(lines)
  const drawn = joined.length > MOST_LINES ? [] : joined
  return Map.groupBy([
    ...drawn.flatMap(line => struckBy(line, level).map(text => ({ ...line, text }))),
    ...notes.flatMap(line => textsAt(line, level, TOUCHED).map(text => ({ ...line, text }))),
  ], ({ text }) => text)
}

/** The lines by which a reviewer has crossed out words, with the tools of a program that shows PDFs. */
export function linesOfNote({ subtype, quadPoints }: PdfField): Line[] {
  const corners = subtype === 'StrikeOut' ? Array.from(quadPoints ?? []) : []
  return Array.from({ length: corners.length / 8 }, (_, index) => {
    const [left, top, right,,, bottom] = corners.slice(8 * index, 8 * index + 8) as [number, number, number, number, number, number]
    return { left, right, height: (top + bottom) / 2, thickness: 0, isNote: true }
  })
}
