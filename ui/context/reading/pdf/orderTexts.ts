import type { TextItem } from 'pdfjs-dist/types/src/display/api.d.ts'
import { directionOf, heightOf, leftOf, sizeOf } from './textPlaces.ts'

// In sizes of a letter.
const WIDEST_GAP = 1
const OVERLAP = 0.3
const SAME_LINE = 0.5
const SAME_HEIGHT = 0.1
const LARGER = 1.2
/** Lines of a drawing may stand so close. */
const CLOSEST_LINES = 0.6
/** So often the file may leave a column for each text in it. */
const MOST_JUMPS = 0.1
/** In signs. So many lines of this length beside others are no table. */
const LONG_LINE = 30
const MANY_LINES = 10
/** Behind so many cuts a page has no columns. */
const MOST_CUTS = 50

/** What the file writes without a gap, and where it stands once the page is level. */
interface Piece { texts: TextItem[], str: string, index: number, left: number, right: number, line: number, size: number }

const areOnLine = (a: Piece, b: Piece): boolean => Math.abs(a.line - b.line) < SAME_LINE * Math.max(a.size, b.size)
const isLine = (pieces: readonly Piece[]): boolean => pieces.every(piece => areOnLine(piece, pieces[0]!))
const inFileOrder = (pieces: Piece[]): Piece[] => pieces.sort((a, b) => a.index - b.index)

/**
 * Parts a page where white goes through it from edge to edge, at the whites over which the file jumps least often. If it jumps only once,
 * it writes one part after the other. Else the narrow ones do not count: they would part lines of blocks that stand beside each other.
 */
function cut(pieces: readonly Piece[], startOf: (piece: Piece) => number, endOf: (piece: Piece) => number, isEach = false) {
  const strips: Piece[][] = []
  const whites: number[] = []
  const places = new Map<Piece, number>()
  let end = -Infinity
  for (const piece of pieces.toSorted((a, b) => startOf(a) - startOf(b))) {
    if (strips.length === 0 || startOf(piece) >= end) {
      strips.push([])
      whites.push(startOf(piece) - end)
    }
    strips.at(-1)!.push(piece)
    places.set(piece, strips.length - 1)
    end = Math.max(end, endOf(piece))
  }
  const changes = strips.map(() => 0)
  for (let index = 1; index < pieces.length; index++) {
    const [from, to] = [places.get(pieces[index - 1]!)!, places.get(pieces[index]!)!]
    changes[Math.min(from, to)]!++
    changes[Math.max(from, to)]!--
  }
  let sum = 0
  const jumps = changes.map(change => sum += change).slice(0, -1)
  const least = Math.min(...jumps)
  const widest = whites.reduce((widest, white, index) => index > 0 && jumps[index - 1] === least ? Math.max(widest, white) : widest, 0)
  const isCut = (index: number) => index === 0 || isEach || (jumps[index - 1] === least && (least === 1 || whites[index]! >= widest / 2))
  const parts: Piece[][][] = []
  strips.forEach((strip, index) => isCut(index) ? parts.push([strip]) : parts.at(-1)!.push(strip))
  return { parts: parts.map(part => inFileOrder(part.flat())), jumps: least }
}

/** "513-35-" goes on in the next line of its cell, as numbers of substances do in narrow columns. So do "12, 45," in an index, and "9:00–". */
const BROKEN = /^(?:\d+-){2,}\s*$|\d,(?:\s|$)|\d–\s*$/

/** Numbers below each other, as amounts or the numbers of lines, say nothing without the names beside them. */
function areNumbers(pieces: readonly Piece[]): boolean {
  const names = pieces.filter(({ str }) => /\p{L}/u.test(str))
  const numbers = pieces.filter(piece => /\d/.test(piece.str) && !BROKEN.test(piece.str) && !names.some(name => areOnLine(name, piece)))
  return !isLine(pieces) && numbers.length > pieces.length / 2
}

/** The many numbers of a chart or a table beside a text mostly stand between its lines. Their own names are short, and no larger than they. */
function areBesideText(pieces: readonly Piece[]): boolean {
  const names = pieces.filter(({ str }) => /\p{L}/u.test(str))
  const numbers = pieces.filter(({ str }) => /\d/.test(str) && !/\p{L}/u.test(str))
  const largest = numbers.reduce((largest, { size }) => Math.max(largest, size), 0)
  if (names.filter(({ str, size }) => str.length > LONG_LINE || size > LARGER * largest).length <= names.length / 2)
    return false
  const between = numbers.filter(({ line, size }) => names.every(name => Math.abs(name.line - line) > SAME_HEIGHT * size))
  return between.length > Math.max(numbers.length, names.length) / 2
}

/** Nobody reads such lines across. */
function areLongLines(pieces: readonly Piece[]): boolean {
  const long = pieces.filter(({ str }) => str.length > LONG_LINE).sort((a, b) => a.line - b.line)
  return long.filter((piece, index) => index > 0 && areOnLine(piece, long[index - 1]!)).length > MANY_LINES / 2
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

/** The numbers of a chart stand at any height, each alone on its line. Only the file has them in the order of their names. */
function areScattered(pieces: readonly Piece[]): boolean {
  const sorted = pieces.toSorted((a, b) => a.line - b.line)
  const isAlone = (piece: Piece, index: number) => [sorted[index - 1], sorted[index + 1]].every(other => !other || !areOnLine(other, piece))
  const numbers = sorted.filter((piece, index) => isAlone(piece, index) && /\d/.test(piece.str) && !/\p{L}/u.test(piece.str))
  return numbers.length > pieces.length / 2
}

/** Cuts between lines that stand so far from each other. */
function cutDown(pieces: readonly Piece[], distance: number, isEach?: boolean): ReturnType<typeof cut> {
  return cut(pieces, ({ line, size }) => -line - distance * size, ({ line }) => -line, isEach)
}

/** What holds for all of a page. */
interface Kind { hasColumns: boolean, isLeftward: boolean }

function order(pieces: Piece[], kind: Kind, cuts = 0): Piece[] {
  if (pieces.length < 2)
    return pieces
  if (isLine(pieces)) {
    const sorted = pieces.toSorted((a, b) => a.left - b.left)
    // Some programs write a text twice to make it bold.
    const areApart = sorted.every((piece, index) => index === 0 || piece.left > sorted[index - 1]!.right - OVERLAP * piece.size)
    return !areApart ? pieces : kind.isLeftward ? sorted.reverse() : sorted
  }
  const columns = cut(pieces, ({ left }) => left, ({ right }) => right)
  const isColumn = (part: Piece[]) => columns.jumps - 1 < MOST_JUMPS * part.length && (!areNumbers(part) || isCell(part, pieces) || areBesideText(pieces))
  // An amount may stand between both lines of its name, which is no reason to part them.
  if (kind.hasColumns && columns.parts.length > 1 && columns.jumps < cutDown(pieces, 1).jumps && columns.parts.every(isColumn))
    return columns.parts.sort((a, b) => a[0]!.index - b[0]!.index).flatMap(part => order(part, kind, cuts + 1))
  const rows = cutDown(pieces, CLOSEST_LINES, cuts > MOST_CUTS)
  if (rows.parts.length < 2 || areScattered(pieces) || (rows.jumps > 1 && areLongLines(pieces)))
    return pieces
  return rows.parts.flatMap(part => order(part, kind, cuts + 1))
}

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

/** The texts before the first piece stay at the top of the page: a watermark would get between the lines. */
function piecesOf(texts: readonly TextItem[]): { top: TextItem[], pieces: Piece[] } {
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
    const gap = last ? (piece.left - last.right) / piece.size : Infinity
    if (last && !texts[index - 1]!.hasEOL && areOnLine(last, piece) && gap >= -OVERLAP && gap <= WIDEST_GAP) {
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

/** Some programs write Hebrew lines from the left. These stay so. */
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

/** The texts of a page in the order in which one reads them. Many programs write them in any order. */
export function orderTexts(texts: readonly TextItem[], hasColumns = true): readonly TextItem[] {
  if (texts.some(({ dir }) => dir === 'ttb'))
    return texts
  const { top, pieces } = piecesOf(texts)
  const isLeftward = goesLeft(texts, pieces)
  const ordered = order(pieces, { hasColumns, isLeftward })
  return [...top, ...ordered.flatMap((piece, index) => {
    const next = ordered[index + 1]
    return next?.index === piece.index + 1 || (!next && piece.index === pieces.length - 1) ? piece.texts : endPiece(piece, next, isLeftward)
  })]
}
