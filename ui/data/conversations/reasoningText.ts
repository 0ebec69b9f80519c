import { UNSPACED } from '#ui/core/texts/unspacedScripts.ts'

export const THINK_TAG_NAMES = ['think', 'thinking', 'reasoning', 'thought']
const names = THINK_TAG_NAMES.join('|')
const SECTION = new RegExp(`<\\s*(${names})\\s*>([\\s\\S]*?)<\\s*/\\s*\\1\\s*>`, 'gi')
const OPENING = new RegExp(`<\\s*(?:${names}|reflection|scratchpad)\\s*>`, 'i')

/** A word and a blank, or an opening sign. Quotation marks and stars behind a word are closing ones. */
const IN_SENTENCE = /\S[ \t]+$|[\p{Ps}\p{Pi}\\]$|(?<![\p{L}\p{N}.,:!?)"'*_])["'*_]+$/u

/** Neither the number of a list nor "e.g." ends a sentence. */
const SENTENCE_END = /(?<!^\s*\d+|\.\s?\p{L})[.!?…][ \t]+$/u

/** Whether a tag between these texts is a word of its sentence. Else it begins or ends what a model says aside. */
export function isSpokenOf(before: string, after: string, isClosing: boolean): boolean {
  const line = before.slice(before.lastIndexOf('\n') + 1)
  const isAside = SENTENCE_END.test(line) && !/^[ \t.,;:!?)…/-]/.test(after)
  return (!isAside && IN_SENTENCE.test(line)) || (isClosing ? OPENING.test(line) : UNSPACED.test(line.at(-1) ?? ''))
}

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
