import type { Range } from './codeRanges.ts'
import { findCodeRanges } from './codeRanges.ts'
import { DOLLAR } from './steps/promptStep.ts'

function matchAt(pattern: RegExp, text: string, at: number): string | undefined {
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
  String.raw`(?<!\$[A-Z]{1,3}:)\$(?!\s|${CELLS.source}|${PRICES.source})(?:[^$\\\n]|\\[^\n]|\n(?!\s*\n))+(?<!\s)\$(?!\$|(?<!${SIGN.source})\d|\{(?!\}))`,
  'y',
)
/** Behind an amount: "100$/month", "10 $/h", "10 $, or 20$". "10$^\circ$" and "10 $x$" are formulas. */
const PRICE_END = /(?<=\d)\$(?![\\^_])|(?<=\d[ \u00A0])\$(?=\/\p{L}+[\s.,;)]|[.,;:)]\s)/uy

/** What stands at a dollar sign that opens no pair: a formula before the next code, a row of signs as it is, or one sign of money. */
function readDollar(text: string, at: number, codeStart = text.length): { source: string, isMoney: boolean } {
  const formula = matchAt(PRICE_END, text, at) ? undefined : matchAt(INLINE_FORMULA, text, at)
  const source = formula && at + formula.length <= codeStart ? formula : matchAt(DOLLARS, text, at)!
  const word = /\S*$/.exec(text.slice(Math.max(0, at - 200), at))![0]
  // A dollar sign in an address stays as it is, and so does the last one: nothing could close it.
  return { source, isMoney: source === '$' && !word.includes('://') && text.includes('$', at + 1) }
}

const PAIRS = [['\\[', '\\]'], ['$$', '$$'], ['\\(', '\\)']] as const
/** Models often write these blocks without signs around them. */
const ENVIRONMENT = /\\begin\{((?:equation|align|gather|alignat)\*?)\}(?:(?!\n\s*\n)[\s\S])*?\\end\{\1\}/y

const lastLine = (text: string): string => text.slice(text.lastIndexOf('\n') + 1)
/** The signs of the list item or quote in which a line stands. */
const containerOf = (line: string): string => /^(?:[ \t>]|(?:[-*+]|\d{1,9}[.)])[ \t])*/.exec(line)![0]

/** Writes a formula as lines of its own that stay in the list item or quote where it stood. */
function buildDisplay(formula: string, lineBefore: string, hasTextBehind: boolean): string {
  const container = containerOf(lineBefore)
  const prefix = container.replace(/[^\s>]/g, ' ')
  const text = formula.replace(prefix.includes('>') ? /\n[ \t]*>?[ \t]*/g : /\n[ \t]*/g, '\n').trim()
  const lines = ['$$', ...text.split('\n'), '$$']
  if (lineBefore !== container)
    lines.unshift('')
  if (hasTextBehind)
    lines.push('')
  return lines.join(`\n${prefix}`)
}

/**
 * Brings the ways in which models write formulas to the two that are read: `$…$` and `$$` on lines of their own.
 * With `isDollarText` a dollar sign is money and opens none.
 */
export function normalizeMathDelimiters(markdown: string, { isDollarText = false, isPrompt = false } = {}): string {
  if (!/\\(?:[[(]|begin\{)|\$/.test(markdown))
    return markdown
  const code = findCodeRanges(markdown, isPrompt)
  let next: Range | undefined = code.shift()
  let result = ''
  let at = 0
  // A closing mark that is missing once is missing for all that follows.
  const missing = new Set<string>()
  while (at < markdown.length) {
    while (next && next.start < at)
      next = code.shift()
    if (next?.start === at) {
      result += markdown.slice(at, next.end)
      at = Math.max(at, next.end)
      next = code.shift()
      continue
    }
    const character = markdown[at]!
    if (character !== '$' && character !== '\\') {
      result += character
      at++
      continue
    }
    if (markdown.startsWith('\\$', at)) {
      result += isPrompt ? `\\${DOLLAR}` : DOLLAR
      at += 2
      continue
    }
    if (isDollarText && character === '$') {
      result += DOLLAR
      at++
      continue
    }
    // Behind an open "$$" or "\[" that is still being written, the block belongs to that formula.
    const environment = isPrompt || missing.size > 0 ? undefined : matchAt(ENVIRONMENT, markdown, at)
    if (environment && lastLine(result) === containerOf(lastLine(result))) {
      at += environment.length
      result += buildDisplay(environment, lastLine(result), at < markdown.length && markdown[at] !== '\n')
      continue
    }
    const pair = PAIRS.find(([open]) => markdown.startsWith(open, at) && !missing.has(open))
    const close = pair ? markdown.indexOf(pair[1], at + 2) : -1
    if (pair && close < 0)
      missing.add(pair[0])
    if (character === '$' && (!pair || close < 0)) {
      const { source, isMoney } = readDollar(markdown, at, next?.start)
      result += isMoney ? DOLLAR : source
      at += source.length
      continue
    }
    if (!pair || close < 0) {
      result += character
      at++
      continue
    }
    const formula = markdown.slice(at + 2, close)
    at = close + 2
    const lineBefore = lastLine(result)
    // A table row has no lines for a displayed formula.
    if (pair[0] === '\\(' || lineBefore.trimStart().startsWith('|')) {
      result += `$${formula}$`
      continue
    }
    result += buildDisplay(formula, lineBefore, at < markdown.length && markdown[at] !== '\n')
  }
  return result
}
