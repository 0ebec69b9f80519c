/**
 * Splits model output into visible text and reasoning by its think tags, for finished texts and
 * for texts still arriving.
 */
export const THINK_TAG_NAMES = ['think', 'thinking', 'reasoning', 'thought']
const names = THINK_TAG_NAMES.join('|')
/**
 * The closing tag must repeat the opening name, so `<think>a</thinking>` is no section and stays
 * text.
 */
const SECTION = new RegExp(`<\\s*(${names})\\s*>([\\s\\S]*?)<\\s*/\\s*\\1\\s*>`, 'gi')
const OPENING = new RegExp(`<\\s*(?:${names})\\s*>`, 'gi')
const CLOSING = new RegExp(`<\\s*/\\s*(?:${names})\\s*>`, 'gi')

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
  // Line breaks after the reasoning are dropped only if there was any; other text keeps its start.
  add('text', pieces.some(({ type }) => type === 'reasoning') ? rest.replace(/^\n+/, '') : rest)
  return pieces
}

/** The same for a text that is still being written: its last reasoning may be open. */
export function splitReasoningFromStreamingText(text: string): ReasoningPiece[] {
  const opening = [...text.matchAll(OPENING)].at(-1)
  const closing = [...text.matchAll(CLOSING)].at(-1)
  // An opening tag after the last closing one is still open: `a<think>b` gives the text `a` and
  // the reasoning `b`.
  if (!opening || opening.index < (closing?.index ?? -1))
    return splitReasoningFromText(text)
  const reasoning = text.slice(opening.index + opening[0].length)
  return [...splitReasoningFromText(text.slice(0, opening.index)), ...reasoning.trim() ? [{ type: 'reasoning' as const, text: reasoning }] : []]
}
