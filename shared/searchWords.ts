import { inOneSpelling, joinPairs, PAIRS, WEIGHTLESS, withoutWeightless } from './oneSpelling.ts'

/** The ranges with signs that count as others: capitals, letters with accents, wide and narrow ones, curly quotes, small numbers as in "CO₂". */
const BLOCKS = [
  [0x21, 0x2AF],
  [0x370, 0x1FFF],
  [0x2010, 0x2020],
  [0x2070, 0x209C],
  [0x2126, 0x212B],
  [0x2212, 0x2212],
  [0x3001, 0x30FF],
  [0xFF01, 0xFF9F],
] as const
/** Quotes and dashes, behind what they count as. */
const ALSO = ['\'‘’‚‛', '"“”„‟«»', '-‐‑‒–—―−']
/** Japanese letters of half the width, which have their accents behind them. */
const NARROW = /[\uFF61-\uFF9F]+/g
const PLAIN = new Map(ALSO.flatMap(([plain, ...others]) => others.map(other => [other, plain!])))
/** Signs that many write as several. Those of "fi" and the like come from PDF files. */
const IN_SEVERAL: Record<string, string> = {
  'ss': 'ßẞ',
  'ae': 'æÆäÄ',
  'oe': 'œŒöÖøØ',
  'ue': 'üÜ',
  'ff': 'ﬀ',
  'fi': 'ﬁ',
  'fl': 'ﬂ',
  'ffi': 'ﬃ',
  'ffl': 'ﬄ',
  '...': '…',
}
/** French has a blank before these, and German before "%". Many leave it out. */
const AFTER_BLANK = /^[?!:;%€]$/

/** Only so much of what was typed is looked for: much longer expressions would be refused. */
export const MAX_TYPED = 1000
const KEPT_QUERIES = 20
const [BEFORE_HIT, EXCERPT] = [20, 80]

/** Gives each sign an expression for all signs that count as the same. */
function makeClasses(): Map<string, string> {
  const signs = BLOCKS.flatMap(([first, last]) => Array.from({ length: last - first + 1 }, (_, at) => String.fromCharCode(first + at)))
  // All at once, since one by one takes half as long again.
  const plain = inOneSpelling(signs.join('\n').normalize('NFKC').toLowerCase()).split('\n')
  return new Map(Map.groupBy(signs.keys(), at => PLAIN.get(plain[at]!) ?? plain[at]).values().flatMap((alike) => {
    const all = `[${alike.map(at => signs[at]).join('').replace(/[\\\]^-]/g, '\\$&')}]`
    return alike.map(at => [signs[at]!, all] as const)
  }))
}
/** Made at the first search, since it takes some milliseconds. */
let classes: Map<string, string> | undefined

/** Finds a sign in both its forms: in the names of files from a Mac each accent is a sign of its own, in Japanese and Korean as well. */
function formsOf(sign: string): string {
  classes ??= makeClasses()
  const [whole, ...parts] = [sign, ...withoutWeightless(sign.normalize('NFD'))].map(part => classes!.get(part) ?? part)
  const apart = PAIRS.find(([letter]) => whole!.includes(letter))?.[1].source ?? (parts.length > 1 && parts.join(''))
  return `${apart ? `(?:${whole}|${apart})` : whole}${WEIGHTLESS}*`
}

function sourceOfPiece(piece: string): string {
  // Only fits from the first blank on: otherwise a long run of blanks would be read anew at each of them.
  if (/\s/.test(piece))
    return '(?<!\\s)\\s+'
  const one = IN_SEVERAL[piece.toLowerCase()]
  const several = one ? piece : Object.keys(IN_SEVERAL).find(letters => IN_SEVERAL[letters]!.includes(piece))
  return several ? `(?:${Array.from(several, formsOf).join('')}|${one ? `[${one}]` : formsOf(piece)})` : formsOf(piece)
}

/** The source of an expression that fits what was typed in each of its spellings: in capitals or not, with accents or without, with any quotes, dashes and blanks. */
export function sourceOfTyped(typed: string): string {
  const text = joinPairs(withoutWeightless(typed.slice(0, MAX_TYPED).replace(NARROW, letters => letters.normalize('NFKC')).normalize('NFC')))
  const pieces = text.match(/\s+|ss|[aou]e|ff?[il]|ff|\.{3}|\S/giu) ?? []
  return pieces.map((piece, at) => (at > 0 && AFTER_BLANK.test(piece) ? '\\s?' : '') + sourceOfPiece(piece)).join('')
}

interface Query { whole: RegExp, words: RegExp[] }
const queries = new Map<string, Query>()

/** Keeps the last queries, since a list asks for the same one for each of its rows. */
function queryOf(typed: string): Query {
  const kept = queries.get(typed)
  if (kept)
    return kept
  const text = typed.slice(0, MAX_TYPED).trim()
  // No flags: with "u" a search takes longer.
  const query = { whole: new RegExp(sourceOfTyped(text)), words: [...new Set(text.split(/\s+/))].map(word => new RegExp(sourceOfTyped(word))) }
  queries.set(typed, query)
  if (queries.size > KEPT_QUERIES)
    queries.delete(queries.keys().next().value!)
  return query
}

/** Whether a text has every word that was typed, in whatever order and spelling. */
export function holdsWords(text: string | null | undefined, typed: string): boolean {
  return queryOf(typed).words.every(word => word.test(text ?? ''))
}

/** The piece of a text around what was typed, else around its first word. */
export function excerptAround(text: string, typed: string): string {
  const { whole, words: [first] } = queryOf(typed)
  const at = text.search(whole)
  const start = Math.max(0, (at >= 0 ? at : text.search(first!)) - BEFORE_HIT)
  // Leaves no half emoji at the ends.
  const piece = text.slice(start, start + EXCERPT).replace(/^[\uDC00-\uDFFF]|[\uD800-\uDBFF]$/g, '')
  // Begins with a whole word, on a line of its own: what reads the piece takes a heading's marks away only there.
  return start > 0 ? piece.replace(/^\S{0,15}\s+/, '…\n') : piece
}

/** Functions for SQL, by these names. Each connection has to be given them. */
export const SEARCH_FUNCTIONS = {
  holdsWords: (text: unknown, typed: unknown) => Number(holdsWords(text as string | null, String(typed))),
  excerptAround: (text: unknown, typed: unknown) => excerptAround(String(text ?? ''), String(typed)),
}
