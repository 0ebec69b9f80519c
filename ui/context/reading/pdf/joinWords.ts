/** Both halves of a word that was broken at the end of a line, or of a paper's number: "gr-qc/0512081". */
const BROKEN_WORD = /(?<=\p{L}{2})([\u2010\xAD-])\n(?=(\p{Ll}{2,})(\/\d{7})?)/gu
/** Behind a hyphen these words begin anew: "Vor- und Nachteile". */
const LINKING_WORD = /^(?:und|oder|bis|and|or|to)$/
const MAX_WORD = 60

/** In signs. Shorter lines may end anywhere. */
const LONG_LINE = 50
/** Where words are broken, every fifth line or so ends in a hyphen. */
const BREAKS_NO_WORDS = { lines: 20, hyphens: 1 / 20 }

/** Programs that break words only if their user wants it. */
const BREAKS_ON_DEMAND = /Word|Writer|Skia/

/** Whether the hyphens at the ends of lines all belong to their words. `maker` names the programs that wrote the file. */
function breaksNoWords(text: string, maker: string): boolean {
  if (!BREAKS_ON_DEMAND.test(maker))
    return false
  const lines = text.split('\n').filter(line => line.length > LONG_LINE)
  return lines.length >= BREAKS_NO_WORDS.lines && lines.filter(line => /\p{L}-$/u.test(line)).length <= lines.length * BREAKS_NO_WORDS.hyphens
}

/** Joins words that were broken at the end of a line. A plain hyphen may be part of the word: "intention-to-treat", an address. */
export function joinWords(text: string, maker: string): string {
  const keepsHyphens = breaksNoWords(text, maker)
  return text.replace(BROKEN_WORD, (gap, hyphen: string, rest: string, digits: string | undefined, place: number) => {
    if (hyphen !== '-')
      return ''
    if (LINKING_WORD.test(rest))
      return gap
    if (keepsHyphens || digits)
      return hyphen
    return /(?:^|\s)\p{P}?\p{L}+$/u.test(text.slice(Math.max(0, place - MAX_WORD), place)) ? '' : gap
  })
}
