/** What a pattern with the flag "y" finds right at this place. */
export function matchAt(pattern: RegExp, text: string, at: number): string | undefined {
  pattern.lastIndex = at
  return pattern.exec(text)?.[0]
}

const DOLLARS = /\$+/y
/** A cell, row or column of a sheet that leads to another one: "$A$1:$A$10", "$A:$A". */
const CELLS = /[A-Z]{0,3}\d[^$]*[^\w$}]\$[A-Z]{1,3}(?:\$?\d|:\$)|[A-Z]{1,3}:\$[A-Z]/
/** A price that leads to one in another currency: "$3.4m and A$ 7m". */
const PRICES = /\d[^$\\<=>]*[\s(][A-Z]{1,3}\$[ \u00A0]\d/
/** "$\sim$5 nm", "$<$5": no price begins so. */
const SIGN = /\$(?:\\[^\s$]+|[<>=+-])\$/
/** No space inside at its ends, and behind the formula neither a name nor, except after a `SIGN`, a digit: "$5 and $10" are prices, "${done}/${all}" are variables. */
const INLINE_FORMULA = new RegExp(
  String.raw`(?<!\$[A-Z]{1,3}:)\$(?!\s|${CELLS.source}|${PRICES.source})(?:[^$\\\n"]|(?<=\\[a-z]+\{[^{}$]{0,99})"|"(?=\()|\\[^\n]|\n(?!\s*\n))+(?<!\s|(?:[^$^][/:@=,.*([]|\$\w{3,}-)(?=\$[A-Za-z_(]))\$(?!\$|(?<!${SIGN.source})\d|\{(?!\}))`,
  'y',
)
/** Behind an amount: "100$/month", "10 $/h", "10 $, or 20$". "10$^\circ$" and "10 $x$" are formulas. */
const PRICE_END = /(?<=\d)\$(?![\\^_])|(?<=\d[ \u00A0])\$(?=\/\p{L}+[\s.,;)]|[.,;:)]\s)/uy

/** Levels of prices, as in "**Roma** ($$): good" and "$$$". Of formulas, only those such as "$:=$" and "$,\ldots$" begin so, and none with three signs. */
export const PRICE_LEVEL = /\$+(?= ?[),:;–—](?![$:=\\]))|\${3,}/y

/** What stands behind "$$" in "| $$ | $$$ |" or "Price: $$", and is no formula. */
export function isTextBehindDollars(written: string, isAlone = false): boolean {
  // The signs of an address tell nothing.
  const text = written.replace(/https?:\/\/[^\s)]+/g, '')
  return !/[\\^_{]/.test(text) && (text.includes('$') || (!isAlone && !text.includes('=') && /\p{L}{3}|\p{Lo}|^[^\p{L}\d]*$/u.test(text)))
}

const REST_OF_LINE = /.*/y
/** Whether "$$" that nothing closes is a level of prices, and no formula whose lines are still to come. */
function isPriceBefore(text: string, at: number): boolean {
  const rest = matchAt(REST_OF_LINE, text, at)!
  return rest.trim() !== '' && isTextBehindDollars(rest)
}

/** What is written as "$", and could close a formula that begins at a price: of "$20. Then \(a + b\)", only the last part is one. */
const CLOSERS = ['$', String.raw`\(`, String.raw`\[`]

/** What stands at a dollar sign that opens no pair: a formula before the next code, a row of signs as it is, or signs of money. */
export function readDollar(text: string, at: number, codeStart = text.length): { source: string, isMoney: boolean } {
  const formula = matchAt(PRICE_END, text, at) ? undefined : matchAt(INLINE_FORMULA, text, at)
  if (formula && at + formula.length <= codeStart)
    return { source: formula, isMoney: false }
  const source = matchAt(DOLLARS, text, at)!
  const word = /\S*$/.exec(text.slice(Math.max(0, at - 200), at))![0]
  // The last sign stays as it is: nothing could close it. Only behind several signs the line is read, or one with many prices would take long.
  const isMoney = source === '$' ? CLOSERS.some(closer => text.includes(closer, at + 1)) : isPriceBefore(text, at + source.length)
  // A dollar sign in an address stays, too.
  return { source, isMoney: isMoney && !word.includes('://') }
}

/** What stands in the brackets of "Dear \[Name\]", "\[ \] Yes", "create\[code || name\]" and "\[[Guide](https://a.example)\]", and is no formula. */
export function isTextInBrackets(text: string): boolean {
  return /^\s?$|\]\((?:https?:|#)/.test(text) || (!/^\s|[\\^=+<>{}\n]|(?<!\p{L}{3} \|?)\|/u.test(text) && /\p{L}{3}|\p{Lo}|^(?:\d{1,3}|\.{3}|…)$/u.test(text))
}

/** A blank behind a backslash is a part of the formula. */
export const trimFormula = (formula: string): string => formula.trim().replace(/\\$/, String.raw`\ `)
