import { countWords, cutWords } from './cutWords.ts'

export interface DiffSegment { type: 'equal' | 'delete' | 'insert', value: string }

/** About 2000 changed words on each side, and a tenth of a second. */
const MAX_CELLS = 16_000_000

/** Words and the space between them take turns. */
const tokenizeWords = (text: string): string[] => text.split(/(\s+)/).filter(Boolean)

function countCommonStart(first: readonly string[], second: readonly string[]): number {
  const difference = first.findIndex((token, index) => token !== second[index])
  return difference < 0 ? first.length : difference
}

/** The longest list of tokens that both have in this order; nothing when finding it would take too long. */
function longestCommonTokenSubsequence(first: readonly string[], second: readonly string[]): string[] | undefined {
  const start = countCommonStart(first, second)
  const end = countCommonStart(first.slice(start).reverse(), second.slice(start).reverse())
  const a = first.slice(start, first.length - end)
  const b = second.slice(start, second.length - end)
  const width = b.length + 1
  if ((a.length + 1) * width > MAX_CELLS)
    return undefined

  // Numbers compare faster than words.
  const numbers = new Map<string, number>()
  const numberOf = (token: string) => numbers.get(token) ?? numbers.set(token, numbers.size).size - 1
  const [left, right] = [a, b].map(tokens => Uint32Array.from(tokens, numberOf)) as [Uint32Array, Uint32Array]
  const lengths = new Uint16Array((a.length + 1) * width)
  for (let i = 1, cell = width; i <= a.length; i++) {
    const token = left[i - 1]
    let before = lengths[cell++]!
    for (let j = 0; j < right.length; j++, cell++) {
      const above = lengths[cell - width]!
      before = token === right[j] ? lengths[cell - width - 1]! + 1 : above > before ? above : before
      lengths[cell] = before
    }
  }

  const common: string[] = []
  for (let i = a.length, j = b.length; i > 0 && j > 0;) {
    const cell = i * width + j
    if (left[i - 1] === right[j - 1]) {
      common.push(a[i - 1]!)
      i--
      j--
    }
    else if (lengths[cell - width]! > lengths[cell - 1]!) {
      i--
    }
    else {
      j--
    }
  }
  return [...first.slice(0, start), ...common.reverse(), ...first.slice(first.length - end)]
}

/** What was taken from the first text and put into the second; nothing for texts that are too long and too different. */
export function diffWords(firstText: string, secondText: string, tokenize = tokenizeWords): DiffSegment[] | undefined {
  const first = tokenize(firstText)
  const second = tokenize(secondText)
  const common = longestCommonTokenSubsequence(first, second)
  if (!common)
    return undefined
  const segments: DiffSegment[] = []
  function add(type: DiffSegment['type'], tokens: readonly string[]): void {
    const last = segments.at(-1)
    if (last?.type === type)
      last.value += tokens.join('')
    else if (tokens.length > 0)
      segments.push({ type, value: tokens.join('') })
  }

  let i = 0
  let j = 0
  for (const token of common) {
    const nextI = first.indexOf(token, i)
    const nextJ = second.indexOf(token, j)
    add('delete', first.slice(i, nextI))
    add('insert', second.slice(j, nextJ))
    add('equal', [token])
    i = nextI + 1
    j = nextJ + 1
  }
  add('delete', first.slice(i))
  add('insert', second.slice(j))
  return segments
}

/** Words with the space before them; line breaks stand alone, since they are often kept where words are not. */
export const tokenizePhrases = (text: string): string[] => (text.match(/\n+|[^\S\n]*\S+|[^\S\n]+/g) ?? []).flatMap(cutWords)

/** The same for a text that was rewritten: words that changed in a row stay together, and one that is too different is exchanged whole. */
export function diffPhrases(before: string, after: string): DiffSegment[] {
  return diffWords(before, after, tokenizePhrases) ?? [{ type: 'delete', value: before }, { type: 'insert', value: after }]
}

export function countDiffWords(segments: readonly DiffSegment[]): { insertions: number, deletions: number, unchanged: number } {
  const count = (type: DiffSegment['type']) => segments.reduce((sum, { type: other, value }) => other === type ? sum + countWords(value) : sum, 0)
  return { insertions: count('insert'), deletions: count('delete'), unchanged: count('equal') }
}
