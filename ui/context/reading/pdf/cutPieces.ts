import type { Piece } from './textPieces.ts'

/** Pieces between two whites that go through the page from edge to edge. */
interface Strip { pieces: Piece[], whiteBefore: number }

interface Cut {
  /** Each part has its pieces in the order of the file. */
  parts: Piece[][]
  /** How often the file jumps over the whites at which the page was cut: once when it writes one part after the other. */
  jumps: number
}

function stripsOf(pieces: readonly Piece[], startOf: (piece: Piece) => number, endOf: (piece: Piece) => number): Strip[] {
  const strips: Strip[] = []
  let end = -Infinity
  for (const piece of pieces.toSorted((a, b) => startOf(a) - startOf(b))) {
    if (strips.length === 0 || startOf(piece) >= end)
      strips.push({ pieces: [], whiteBefore: startOf(piece) - end })
    strips.at(-1)!.pieces.push(piece)
    end = Math.max(end, endOf(piece))
  }
  return strips
}

/** How often the file jumps over the white behind each strip but the last. `pieces` are in the order of the file. */
function countJumps(pieces: readonly Piece[], strips: readonly Strip[]): number[] {
  const places = new Map(strips.flatMap((strip, place) => strip.pieces.map(piece => [piece, place] as const)))
  /** By how much the count changes from one white to the next. */
  const changes = strips.map(() => 0)
  for (let index = 1; index < pieces.length; index++) {
    const [from, to] = [places.get(pieces[index - 1]!)!, places.get(pieces[index]!)!]
    changes[Math.min(from, to)]!++
    changes[Math.max(from, to)]!--
  }
  let sum = 0
  return changes.map(change => sum += change).slice(0, -1)
}

/**
 * Cuts a page at the whites over which the file jumps least often. If it jumps more than once, narrow whites do not count:
 * they would part lines of blocks that stand beside each other. With `isEach` the page is cut at all whites.
 */
function cut(pieces: readonly Piece[], startOf: (piece: Piece) => number, endOf: (piece: Piece) => number, isEach = false): Cut {
  const strips = stripsOf(pieces, startOf, endOf)
  const jumps = countJumps(pieces, strips)
  const fewest = Math.min(...jumps)
  const widest = Math.max(0, ...strips.slice(1).filter((_, index) => jumps[index] === fewest).map(({ whiteBefore }) => whiteBefore))
  const isCutBefore = ({ whiteBefore }: Strip, place: number) =>
    place === 0 || isEach || (jumps[place - 1] === fewest && (fewest === 1 || whiteBefore >= widest / 2))
  const parts: Strip[][] = []
  strips.forEach((strip, place) => isCutBefore(strip, place) ? parts.push([strip]) : parts.at(-1)!.push(strip))
  return { parts: parts.map(part => part.flatMap(({ pieces }) => pieces).sort((a, b) => a.index - b.index)), jumps: fewest }
}

export const cutIntoColumns = (pieces: readonly Piece[]): Cut => cut(pieces, ({ left }) => left, ({ right }) => right)

/** Cuts between lines that stand further from each other than `distance`, in sizes of a letter. */
export function cutIntoRows(pieces: readonly Piece[], distance: number, isEach?: boolean): Cut {
  return cut(pieces, ({ line, size }) => -line - distance * size, ({ line }) => -line, isEach)
}
