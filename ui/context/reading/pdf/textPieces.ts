import type { TextItem } from 'pdfjs-dist/types/src/display/api.d.ts'
import { areSteps } from './rightToLeft.ts'
import { directionOf, heightOf, leftOf, sizeOf } from './textPlaces.ts'

// In sizes of a letter.
const WIDEST_GAP = 1
export const OVERLAP = 0.3
export const SAME_LINE = 0.5
export const SAME_HEIGHT = 0.1

/** What the file writes without a gap, and where it stands once the page is level. `index` counts the pieces as the file has them. */
export interface Piece { texts: TextItem[], str: string, index: number, left: number, right: number, line: number, size: number }

export const areOnLine = (a: Piece, b: Piece): boolean => Math.abs(a.line - b.line) < SAME_LINE * Math.max(a.size, b.size)

const lettersIn = (texts: readonly TextItem[]): number => texts.reduce((sum, { str }) => sum + str.trim().length, 0)

/** The page may lie on its side or its head: what runs as most letters do is level. */
function mainTexts(texts: readonly TextItem[]): readonly TextItem[] {
  const directions = Array.from(Map.groupBy(texts.filter(({ str }) => str.trim()), directionOf).values())
  return directions.reduce<readonly TextItem[]>((most, texts) => lettersIn(texts) > lettersIn(most) ? texts : most, [])
}

/** The root signs of TeX hang from the top of their line: "√2" would lose its own to a line above. Larger ones are named "p". */
function isRoot({ str, right, line, size }: Piece, next: Piece, last: Piece | undefined): boolean {
  const drop = (line - next.line) / size
  const isNamed = str === '√' || (str === 'p' && last !== undefined && areOnLine(last, next))
  return isNamed && next.str.trim() !== '' && Math.abs(next.left - right) < SAME_HEIGHT * size && drop > SAME_LINE && drop < 1
}

/**
 * Large signs of TeX hang like roots. Their limits stand anywhere, so only the piece before tells their line. Where a font has letters, too,
 * the signs stand on their line, and what is lower before them is the lower half of a fraction.
 */
function hangsBehind({ texts: [sign], str, left, line, size }: Piece, last: Piece): boolean {
  const [gap, drop] = [(left - last.right) / size, (line - last.line) / size]
  const isNear = gap >= -OVERLAP && gap < WIDEST_GAP && drop > SAME_LINE && drop < 1
  return /^[∑∏∐∫∮⋂⋃]$/.test(str) && isNear && !last.texts.some(({ str, fontName }) => fontName === sign!.fontName && /[\p{L}\p{N}]/u.test(str))
}

/** Joins the texts of a page to pieces. Those before the first piece stay at the top of the page: a watermark would get between the lines. */
export function piecesOf(texts: readonly TextItem[]): { top: TextItem[], pieces: Piece[] } {
  const level = mainTexts(texts)
  const [a, b] = level[0]?.transform ?? [1, 0]
  const scale = Math.hypot(a, b) || 1
  const isLevel = new Set(level)
  const pieceOf = (text: TextItem): Piece => {
    const [x, y] = [leftOf(text), heightOf(text)]
    const left = (x * a + y * b) / scale
    return { texts: [text], str: text.str, index: pieces.length, left, right: left + text.width, line: (y * a - x * b) / scale, size: sizeOf(text) || 1 }
  }
  const top: TextItem[] = []
  const pieces: Piece[] = []
  texts.forEach((text, index) => {
    const last = pieces.at(-1)
    if (!isLevel.has(text)) {
      (last?.texts ?? top).push(text)
      return
    }
    const piece = pieceOf(text)
    const next = texts[index + 1]
    if (next && !text.hasEOL && isRoot(piece, pieceOf(next), last))
      piece.line = pieceOf(next).line
    else if (last && hangsBehind(piece, last))
      piece.line = last.line
    const gap = last ? (piece.left - last.right) / piece.size : Infinity
    const follows = last && ((areOnLine(last, piece) && gap >= -OVERLAP && gap <= WIDEST_GAP) || areSteps(text, last.texts.at(-1)!))
    if (follows && !texts[index - 1]!.hasEOL) {
      last.texts.push(text)
      last.str += text.str
      last.right = Math.max(last.right, piece.right)
    }
    else {
      pieces.push(piece)
    }
  })
  return { top, pieces }
}
