/** Signs that a search ignores: accents, the vowel signs of Hebrew and Arabic, what colours an emoji, and invisible signs such as soft hyphens. The vowels of Hindi and Thai are letters. */
const ACCENTS = '[\\u0300-\\u036F\\u0591-\\u05BD\\u05BF\\u05C1\\u05C2\\u05C4\\u05C5\\u05C7\\u064B-\\u0655\\u0670\\uFE0F\\u00AD\\u200B-\\u200F]'
const ANY_ACCENT = new RegExp(ACCENTS, 'g')

/** The ranges with signs that count as others: capitals, letters with accents, wide and narrow ones, curly quotes, small numbers as in "CO₂". */
const BLOCKS = [
  [0x21, 0x2AF],
  [0x370, 0x6D3],
  [0x1E00, 0x1FFF],
  [0x2010, 0x2020],
  [0x2070, 0x209C],
  [0x2126, 0x212B],
  [0x2212, 0x2212],
  [0x3001, 0x30FF],
  [0xFF01, 0xFF9F],
] as const
/** Signs that Unicode does not take apart, behind what they count as. */
const ALSO = ['oø', 'lł', 'dđð', 'iı', 'σς', '\'‘’‚‛', '"“”„‟«»', '-‐‑‒–—―−']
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
/** Letters of Indian scripts that `normalize` always takes apart, though many keyboards write them as one sign. */
const NEVER_JOINED = '\u0958\u0959\u095A\u095B\u095C\u095D\u095E\u095F\u09DC\u09DD\u09DF\u0A33\u0A36\u0A59\u0A5A\u0A5B\u0A5E\u0B5C\u0B5D'
for (const letter of NEVER_JOINED)
  IN_SEVERAL[letter.normalize()] = letter
/** French has a blank before these, and German before "%". Many leave it out. */
const AFTER_BLANK = /^[?!:;%€]$/

/** Only so much of what was typed is looked for: much longer expressions would be refused. */
export const MAX_TYPED = 1000
const KEPT_QUERIES = 20
const [BEFORE_HIT, EXCERPT] = [20, 80]

function plainFormOf(sign: string): string {
  const letters = sign.normalize('NFKD').toLowerCase().normalize('NFKD').replace(ANY_ACCENT, '')
  return PLAIN.get(letters) ?? letters
}

/** Gives each sign an expression for all signs that count as the same. */
function makeClasses(): Map<string, string> {
  const signs = BLOCKS.flatMap(([first, last]) => Array.from({ length: last - first + 1 }, (_, at) => String.fromCharCode(first + at)))
  return new Map(Map.groupBy(signs, plainFormOf).values().flatMap((alike) => {
    const all = `[${alike.join('').replace(/[\\\]^-]/g, '\\$&')}]`
    return alike.map(sign => [sign, all] as const)
  }))
}
/** Made at the first search, since it takes some milliseconds. */
let classes: Map<string, string> | undefined

/** Finds a sign in both its forms: in the names of files from a Mac each accent is a sign of its own, in Japanese and Korean as well. */
function formsOf(sign: string): string {
  classes ??= makeClasses()
  const [whole, ...parts] = [sign, ...sign.normalize('NFD').replace(ANY_ACCENT, '')].map(part => classes!.get(part) ?? part)
  return `${parts.length > 1 ? `(?:${whole}|${parts.join('')})` : whole}${ACCENTS}*`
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
  const text = typed.slice(0, MAX_TYPED).replace(NARROW, letters => letters.normalize('NFKC')).normalize('NFC').replace(ANY_ACCENT, '')
  const pieces = text.match(/\s+|ss|[aou]e|ff?[il]|ff|\.{3}|\S[\u093C\u09BC\u0A3C\u0B3C]?/giu) ?? []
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
  return text.slice(start, start + EXCERPT).replace(/^[\uDC00-\uDFFF]|[\uD800-\uDBFF]$/g, '')
}

/** Functions for SQL, by these names. Each connection has to be given them. */
export const SEARCH_FUNCTIONS = {
  holdsWords: (text: unknown, typed: unknown) => Number(holdsWords(text as string | null, String(typed))),
  excerptAround: (text: unknown, typed: unknown) => excerptAround(String(text ?? ''), String(typed)),
}
