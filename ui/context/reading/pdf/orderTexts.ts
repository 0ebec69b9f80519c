import type { TextItem } from 'pdfjs-dist/types/src/display/api.d.ts'
import type { Piece } from './textPieces.ts'
import { cutIntoRows } from './cutPieces.ts'
import { findTextColumns } from './textColumns.ts'
import { areOnLine, OVERLAP, piecesOf } from './textPieces.ts'

/** In sizes of a letter: lines of a drawing may stand so close. */
const CLOSEST_LINES = 0.6
/** In signs. So many lines of this length beside others are no table. */
const LONG_LINE = 30
const MANY_LINES = 10
/** After so many cuts, each within the one before, the rest is cut at all whites between its lines. */
const MOST_CUTS = 50

/** Nobody reads such lines across. */
function areLongLines(pieces: readonly Piece[]): boolean {
  const long = pieces.filter(({ str }) => str.length > LONG_LINE).sort((a, b) => a.line - b.line)
  return long.filter((piece, index) => index > 0 && areOnLine(piece, long[index - 1]!)).length > MANY_LINES / 2
}

/** The numbers of a chart stand at any height, each alone on its line. Only the file has them in the order of their names. */
function areScattered(pieces: readonly Piece[]): boolean {
  const sorted = pieces.toSorted((a, b) => a.line - b.line)
  const isAlone = (piece: Piece, index: number) => [sorted[index - 1], sorted[index + 1]].every(other => !other || !areOnLine(other, piece))
  const numbers = sorted.filter((piece, index) => isAlone(piece, index) && /\d/.test(piece.str) && !/\p{L}/u.test(piece.str))
  return numbers.length > pieces.length / 2
}

function orderLine(pieces: Piece[], isLeftward: boolean): Piece[] {
  const sorted = pieces.toSorted((a, b) => a.left - b.left)
  // Some programs write a text twice to make it bold.
  const areApart = sorted.every((piece, index) => index === 0 || piece.left > sorted[index - 1]!.right - OVERLAP * piece.size)
  return !areApart ? pieces : isLeftward ? sorted.reverse() : sorted
}

interface PageKind { hasColumns: boolean, isLeftward: boolean }

/** Cuts a page into columns or else into rows, and each of these again, until only lines are left. Where neither helps, the order of the file stays. */
function orderPieces(pieces: Piece[], page: PageKind, cuts = 0): Piece[] {
  if (pieces.length < 2)
    return pieces
  if (pieces.every(piece => areOnLine(piece, pieces[0]!)))
    return orderLine(pieces, page.isLeftward)
  const columns = page.hasColumns ? findTextColumns(pieces) : undefined
  if (columns)
    return columns.flatMap(column => orderPieces(column, page, cuts + 1))
  const rows = cutIntoRows(pieces, CLOSEST_LINES, cuts > MOST_CUTS)
  if (rows.parts.length < 2 || areScattered(pieces) || (rows.jumps > 1 && areLongLines(pieces)))
    return pieces
  return rows.parts.flatMap(row => orderPieces(row, page, cuts + 1))
}

/** Whether lines begin at the right. Some programs write Hebrew lines from the left: these stay so. */
function goesLeft(texts: readonly TextItem[], pieces: readonly Piece[]): boolean {
  if (!texts.some(({ dir }) => dir === 'rtl'))
    return false
  const steps = pieces.flatMap((piece, index) => index > 0 && areOnLine(piece, pieces[index - 1]!) ? piece.left - pieces[index - 1]!.left : [])
  return steps.filter(step => step < 0).length >= steps.length / 2
}

/** The texts of a piece that no longer stands before the same one as in the file. */
function endPiece(piece: Piece, next: Piece | undefined, isLeftward: boolean): TextItem[] {
  const { texts, left, right, size } = piece
  // Boxes on slides lie upon each other, and are no line.
  const isBehind = next !== undefined && (isLeftward ? next.right <= left + OVERLAP * size : next.left >= right - OVERLAP * size)
  const end = texts.findLastIndex(({ str }) => str.trim())
  const last = texts[end]!
  return [...texts.slice(0, end), { ...last, str: last.str.trimEnd(), hasEOL: !isBehind || !areOnLine(piece, next) }]
}

/**
 * The texts of a piece on a page that goes to the left. The reader finds ends of lines only for rows that go to the right. What stands further
 * right but higher, such as the upper half of a fraction, is no new row.
 */
function endRow(piece: Piece, next: Piece): TextItem[] {
  const hasEOL = !areOnLine(piece, next) && (piece.texts.some(({ hasEOL }) => hasEOL) || (next.left > piece.right && next.line < piece.line))
  const texts = piece.texts.filter(({ str }) => str)
  return texts.map((text, index) => ({ ...text, hasEOL: hasEOL && index === texts.length - 1 }))
}

/** The texts of a page in the order in which one reads them. Many programs write them in any order. */
export function orderTexts(texts: readonly TextItem[], hasColumns = true): readonly TextItem[] {
  if (texts.some(({ dir }) => dir === 'ttb'))
    return texts
  const { top, pieces } = piecesOf(texts)
  const isLeftward = goesLeft(texts, pieces)
  const ordered = orderPieces(pieces, { hasColumns, isLeftward })
  return [...top, ...ordered.flatMap((piece, index) => {
    const next = ordered[index + 1]
    if (next ? next.index !== piece.index + 1 : piece.index !== pieces.length - 1)
      return endPiece(piece, next, isLeftward)
    return next && isLeftward ? endRow(piece, next) : piece.texts
  })]
}
