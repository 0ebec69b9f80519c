export const THINK_TAG_NAMES = ['think', 'thinking', 'reasoning', 'thought']
const names = THINK_TAG_NAMES.join('|')
const SECTION = new RegExp(`<\\s*(${names})\\s*>([\\s\\S]*?)<\\s*/\\s*\\1\\s*>`, 'gi')

export interface ReasoningPiece { type: 'text' | 'reasoning', text: string }

/** Takes a model's text apart that holds its reasoning between think tags. */
export function splitReasoningFromText(text: string): ReasoningPiece[] {
  const pieces: ReasoningPiece[] = []
  const add = (type: ReasoningPiece['type'], piece: string) => piece.trim() && pieces.push({ type, text: piece })
  let end = 0
  for (const match of text.matchAll(SECTION)) {
    add('text', text.slice(end, match.index))
    add('reasoning', match[2]!)
    end = match.index + match[0].length
  }
  const rest = text.slice(end)
  add('text', pieces.some(({ type }) => type === 'reasoning') ? rest.replace(/^\n+/, '') : rest)
  return pieces
}
