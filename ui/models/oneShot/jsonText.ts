const DOUBLE = '“”„'
const SINGLE = '‘’'
const QUOTES = `"'\`${DOUBLE}${SINGLE}`
const closersOf = (quote: string) => DOUBLE.includes(quote) ? `${DOUBLE}"` : SINGLE.includes(quote) ? `${SINGLE}'` : quote

/** Blanks and remarks. These must be short, since they are looked for behind each quote. */
const GAP = String.raw`\s*(?:(?:(?://|#\s).{0,300}\n|/\*[^*]{0,300}\*/)\s*){0,3}`
const NAME = `(?:${[...QUOTES].map(quote => `${quote}[^${closersOf(quote)}\\n]{1,100}[${closersOf(quote)}]`).join('|')})\\s*:`
const NAME_CUT_OFF = `[${QUOTES}]\\w*[${QUOTES}]?$`
const BARE_NAME = String.raw`[\w$-]{1,100}\s*:`

/** In an example, dots may stand for the other fields. */
const MORE = String.raw`(?:(?:…|\.{3})\s*)?`

const OBJECT = new RegExp(String.raw`(?:\[${GAP})?\{${GAP}(?:${NAME}|${BARE_NAME})`, 'y')
const FIELD_END = String.raw`${GAP}(?:,${GAP})?(?:${MORE}\}|$|${NAME}|${NAME_CUT_OFF})`
const NEXT_BARE_NAME = `${GAP},${GAP}${BARE_NAME}`
const ITEM_END = String.raw`${GAP}(?:[\]}]|$|,${GAP}(?:[${QUOTES}{[]|${MORE}\]|$|-?[\d.]+\s*[,\]]))|[^\S\n]*\n\s*[${QUOTES}]`
const FENCE = /\s*```/y

/** What follows the quote that ends a text. Where names have quotes, a bare one may be a word of the text, such as in `"Hello", then: …`. */
const AFTER = {
  name: undefined,
  field: new RegExp(String.raw`${FIELD_END}|${NEXT_BARE_NAME}\s*(?:[${QUOTES}{[\d]|(?:true|false|null)\b)`, 'y'),
  bareField: new RegExp(`${FIELD_END}|${NEXT_BARE_NAME}`, 'y'),
  item: new RegExp(ITEM_END, 'y'),
}
export type JsonTextPlace = keyof typeof AFTER

export function matchesAt(pattern: RegExp, text: string, index: number): boolean {
  pattern.lastIndex = index
  return pattern.test(text)
}

/** Whether an object that begins with a name stands there, or a list with such an object. `{{topic}}` and `\frac{a}{b}` are none. */
export const isObjectAt = (text: string, index: number): boolean => matchesAt(OBJECT, text, index)

/** Whether a quote there begins a text. Behind a letter it is an apostrophe. */
export const isTextAt = (text: string, index: number): boolean => QUOTES.includes(text[index]!) && !/\w/.test(text[index - 1]!)

/** For each quote that begins a text, the signs in it that matter. */
const SIGNS = new Map([...QUOTES].map(quote => [quote, new RegExp(String.raw`\\[\s\S]|[{}${closersOf(quote)}]`, 'g')]))

interface Start { from: number, quote: string, place: JsonTextPlace, mindsBrackets: boolean }

/** Quotes within a text may not be escaped, and it may hold an object as an example. Where that leaves no end, the first that is likely counts. */
function findEnd(text: string, { from, quote, place, mindsBrackets }: Start): { end?: number, isSure: boolean } {
  const [signs, after] = [SIGNS.get(quote)!, AFTER[place]]
  let depth = 0
  let likely: number | undefined
  signs.lastIndex = from
  for (let match = signs.exec(text); match; match = signs.exec(text)) {
    const { 0: sign, index } = match
    if (sign === '{') {
      depth += mindsBrackets ? 1 : 0
    }
    else if (sign === '}') {
      depth = Math.max(0, depth - 1)
    }
    else if (sign.length === 1) {
      const isEnd = !after || matchesAt(after, text, index + 1)
      if (isEnd && depth === 0)
        return { end: index, isSure: true }
      if (likely === undefined && (isEnd || matchesAt(FENCE, text, index + 1)))
        likely = index
    }
  }
  return { end: likely, isSure: false }
}

const ESCAPED: Record<string, string> = { n: '\n', r: '\r', t: '\t' }

/** A backslash stays where it escapes nothing, such as in `\d`, `C:\Users` or `\frac`. */
function unescape(text: string): string {
  return text.replace(/\\(?:u([\da-f]{4})|([\s\S]))/gi, (whole, code: string | undefined, sign: string) =>
    code ? String.fromCharCode(Number.parseInt(code, 16)) : ESCAPED[sign] ?? (`${QUOTES}\\/`.includes(sign) ? sign : whole))
}

export interface JsonText {
  value: string
  /** The place behind the closing quote; missing when the text is cut off. */
  end?: number
  /** False when the whole answer was searched, and the end is only likely. */
  isSure: boolean
}

/** The text that begins with the quote at `start`, however its own quotes, line breaks and backslashes are written. */
export function readJsonText(text: string, start: number, { place, mindsBrackets }: Pick<Start, 'place' | 'mindsBrackets'>): JsonText {
  const quote = text[start]!
  // Some write three quotes around a text of several lines.
  const marks = text.startsWith(quote.repeat(3), start) ? 3 : 1
  const from = start + marks
  const { end, isSure } = findEnd(text, { from, quote, place, mindsBrackets })
  return { value: unescape(text.slice(from, end && end + 1 - marks)), end: end && end + 1, isSure }
}
