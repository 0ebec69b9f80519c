import type { Piece } from './textPieces.ts'
import { cutIntoColumns, cutIntoRows } from './cutPieces.ts'
import { areOnLine, SAME_HEIGHT, SAME_LINE } from './textPieces.ts'

/** So often the file may leave a column for each text in the column. */
const MOST_JUMPS = 0.1
/** In signs. */
const LONG_NAME = 30
/** A larger name, beside the numbers of a chart or a table, is none of theirs. */
const LARGER = 1.2

/** "513-35-" goes on in the next line of its cell, as numbers of substances do in narrow columns. So do "12, 45," in an index, and "9:00–". */
const BROKEN = /^(?:\d+-){2,}\s*$|\d,(?:\s|$)|\d–\s*$/

const isName = ({ str }: Piece): boolean => /\p{L}/u.test(str)

/** Numbers below each other, as amounts or the numbers of lines, say nothing without the names beside them. */
function areNumbers(pieces: readonly Piece[]): boolean {
  const names = pieces.filter(isName)
  const numbers = pieces.filter(piece => /\d/.test(piece.str) && !BROKEN.test(piece.str) && !names.some(name => areOnLine(name, piece)))
  return !pieces.every(piece => areOnLine(piece, pieces[0]!)) && numbers.length > pieces.length / 2
}

/** The many numbers of a chart or a table beside a text mostly stand between its lines. Their own names are short, and no larger than they. */
function areBesideText(pieces: readonly Piece[]): boolean {
  const names = pieces.filter(isName)
  const numbers = pieces.filter(piece => /\d/.test(piece.str) && !isName(piece))
  const largest = numbers.reduce((largest, { size }) => Math.max(largest, size), 0)
  if (names.filter(({ str, size }) => str.length > LONG_NAME || size > LARGER * largest).length <= names.length / 2)
    return false
  const between = numbers.filter(({ line, size }) => names.every(name => Math.abs(name.line - line) > SAME_HEIGHT * size))
  return between.length > Math.max(numbers.length, names.length) / 2
}

function edgesOf(pieces: readonly Piece[]): { top: number, bottom: number } {
  return pieces.reduce(({ top, bottom }, { line }) => ({ top: Math.max(top, line), bottom: Math.min(bottom, line) }), { top: -Infinity, bottom: Infinity })
}

/** A cell of a table may hold two phone numbers. Longer cells beside it go on below them, or as far above as below. */
function isCell(part: readonly Piece[], pieces: readonly Piece[]): boolean {
  const [cell, row, { size }] = [edgesOf(part), edgesOf(pieces), part[0]!]
  const [above, below] = [(row.top - cell.top) / size, (cell.bottom - row.bottom) / size]
  if (above > SAME_LINE && Math.abs(above - below) < SAME_HEIGHT)
    return true
  const others = pieces.filter(piece => !part.some(number => areOnLine(number, piece)))
  return others.length > 0 && others.every(({ line }) => part.every(number => line < number.line))
}

/** The columns that are read one after the other, unlike those of a table. Nothing where there are none. */
export function findTextColumns(pieces: readonly Piece[]): Piece[][] | undefined {
  const { parts, jumps } = cutIntoColumns(pieces)
  const isColumn = (part: Piece[]) => jumps - 1 < MOST_JUMPS * part.length && (!areNumbers(part) || isCell(part, pieces) || areBesideText(pieces))
  // An amount may stand between both lines of its name, which is no reason to part the two: so only whites of a whole line count.
  const areColumns = parts.length > 1 && jumps < cutIntoRows(pieces, 1).jumps && parts.every(isColumn)
  return areColumns ? parts.sort((a, b) => a[0]!.index - b[0]!.index) : undefined
}
