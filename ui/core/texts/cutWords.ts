import { UNSPACED } from './unspacedScripts.ts'

const segmenter = new Intl.Segmenter(undefined, { granularity: 'word' })

/** The words of a piece without blanks: several where a language writes none between them. */
export const cutWords = (piece: string): string[] => UNSPACED.test(piece) ? Array.from(segmenter.segment(piece), ({ segment }) => segment) : [piece]

export function countWords(text: string): number {
  const pieces = text.match(/\S+/g) ?? []
  // Most texts need no closer look, and a large log has a million pieces.
  if (!UNSPACED.test(text))
    return pieces.length
  return pieces.reduce((sum, piece) => sum + Math.max(1, cutWords(piece).filter(word => /[\p{L}\p{N}]/u.test(word)).length), 0)
}
