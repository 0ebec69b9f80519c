export interface TextPiece { kind?: 'in' | 'out', text: string }

/** Beyond this many comparisons the changed part is shown as one change. */
const MOST_COMPARISONS = 4_000_000

/** Words with the spaces before them; line breaks stand alone, since they are often kept where words are not. */
const wordsOf = (text: string) => text.match(/\n+|[^\S\n]*\S+|[^\S\n]+/g) ?? []

/** What came into a text and what was taken out of it, word by word. */
export function wordDiff(before: string, after: string): TextPiece[] {
  const [a, b] = [wordsOf(before), wordsOf(after)]
  let start = 0
  while (start < a.length && a[start] === b[start])
    start++
  let end = 0
  while (end < Math.min(a.length, b.length) - start && a.at(-1 - end) === b.at(-1 - end))
    end++
  const [left, right] = [a.slice(start, a.length - end), b.slice(start, b.length - end)]

  /** The length of what both have in common from a pair of places on. */
  const width = right.length + 1
  const isSmall = (left.length + 1) * width <= MOST_COMPARISONS
  const common = new Uint32Array(isSmall ? (left.length + 1) * width : 0)
  for (let i = isSmall ? left.length - 1 : -1; i >= 0; i--) {
    for (let j = right.length - 1; j >= 0; j--)
      common[i * width + j] = left[i] === right[j] ? common[(i + 1) * width + j + 1]! + 1 : Math.max(common[(i + 1) * width + j]!, common[i * width + j + 1]!)
  }

  const pieces: TextPiece[] = []
  const add = (kind: TextPiece['kind'], text: string) => {
    const last = pieces.at(-1)
    if (last?.kind === kind && last)
      last.text += text
    else if (text)
      pieces.push({ kind, text })
  }
  add(undefined, a.slice(0, start).join(''))
  let [i, j] = [0, 0]
  while (i < left.length || j < right.length) {
    if (isSmall && i < left.length && left[i] === right[j]) {
      add(undefined, left[i++]!)
      j++
    }
    else if (i < left.length && (j === right.length || !isSmall || common[(i + 1) * width + j]! >= common[i * width + j + 1]!)) {
      add('out', left[i++]!)
    }
    else {
      add('in', right[j++]!)
    }
  }
  add(undefined, a.slice(a.length - end).join(''))
  return pieces
}
