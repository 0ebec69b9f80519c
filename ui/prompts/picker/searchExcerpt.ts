interface MarkedPiece { text: string, isMatch: boolean }

const AROUND = 60
const SHORT = 150

/** What is looked for: the words as they stand, or each of them. An asterisk at the end means nothing, as every word may go on. */
function wordsOf(query: string): string[] {
  const phrase = query.trim().replace(/\*+$/, '').trim()
  return [...new Set([phrase, ...phrase.split(/\s+/)])].filter(Boolean)
}

export function toSearchPattern(query: string): RegExp | undefined {
  const words = wordsOf(query)
  return words.length ? new RegExp(words.map(word => RegExp.escape(word)).join('|'), 'gi') : undefined
}

/** A text in pieces with the matches marked; of a long one only what surrounds the first match. */
export function markMatches(text: string, pattern: RegExp | undefined): MarkedPiece[] {
  const first = pattern && text.matchAll(pattern).next().value
  if (!first)
    return [{ text, isMatch: false }]
  const from = text.length > SHORT ? Math.max(0, first.index - AROUND) : 0
  const to = text.length > SHORT ? Math.min(text.length, first.index + first[0].length + AROUND) : text.length
  const pieces: MarkedPiece[] = []
  let end = from
  for (const match of text.slice(0, to).matchAll(pattern)) {
    if (match.index < from)
      continue
    pieces.push({ text: text.slice(end, match.index), isMatch: false }, { text: match[0], isMatch: true })
    end = match.index + match[0].length
  }
  const rest = `${text.slice(end, to)}${to < text.length ? '...' : ''}`
  return [{ text: from ? '...' : '', isMatch: false }, ...pieces, { text: rest, isMatch: false }].filter(piece => piece.text)
}
