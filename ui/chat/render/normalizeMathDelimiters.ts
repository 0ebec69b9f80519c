import type { Range } from './codeRanges.ts'
import { findCodeRanges } from './codeRanges.ts'
import { isTextBehindDollars, isTextInBrackets, matchAt, PRICE_LEVEL, readDollar, trimFormula } from './formulaOrText.ts'
import { DOLLAR } from './standIns.ts'

const PAIRS = [['\\[', '\\]'], ['$$', '$$'], ['\\(', '\\)']] as const
/** Models often write these blocks without signs around them. */
const ENVIRONMENT = /\\begin\{((?:equation|align|gather|alignat)\*?)\}(?:(?!\n\s*\n)[\s\S])*?\\end\{\1\}/y

const BLANKS = /[ \t]*/y

/** The signs of the list item or quote in which a line stands. */
const containerOf = (line: string): string => /^(?:[ \t>]|(?:[-*+]|\d{1,9}[.)])[ \t])*/.exec(line)![0]

/** Whether a formula of one line shares it with no text before. */
const isAlone = (formula: string, lineBefore: string): boolean => lineBefore === containerOf(lineBefore) && !/\S.*\n/.test(formula.trimEnd())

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
  const code = findCodeRanges(markdown)
  let next: Range | undefined = code.shift()
  let result = ''
  /** What is written of the last line. By itself, it is quick to read at each formula. */
  let line = ''
  let at = 0
  const write = (text: string, length = text.length): void => {
    const lineStart = text.lastIndexOf('\n') + 1
    result += lineStart > 0 ? line + text.slice(0, lineStart) : ''
    line = lineStart > 0 ? text.slice(lineStart) : line + text
    at += length
  }
  const writeDisplay = (formula: string, end: number): void => write(buildDisplay(formula, line, end < markdown.length && markdown[end] !== '\n'), end - at)
  // A closing mark that is missing once is missing for all that follows.
  const missing = new Set<string>()
  while (at < markdown.length) {
    while (next && next.start < at)
      next = code.shift()
    if (next?.start === at) {
      write(markdown.slice(at, next.end))
      next = code.shift()
      continue
    }
    const character = markdown[at]!
    if (character !== '$' && character !== '\\') {
      write(character)
      continue
    }
    if (markdown.startsWith('\\$', at)) {
      write(isPrompt ? `\\${DOLLAR}` : DOLLAR, 2)
      continue
    }
    const money = character === '$' && (isDollarText ? character : matchAt(PRICE_LEVEL, markdown, at))
    if (money) {
      write(DOLLAR.repeat(money.length))
      continue
    }
    // Behind an open "$$" or "\[" that is still being written, the block belongs to that formula.
    const environment = missing.size > 0 ? undefined : matchAt(ENVIRONMENT, markdown, at)
    if (environment && line === containerOf(line)) {
      writeDisplay(environment, at + environment.length)
      continue
    }
    const pair = PAIRS.find(([open]) => markdown.startsWith(open, at) && !missing.has(open))
    const close = pair ? markdown.indexOf(pair[1], at + 2) : -1
    if (pair && close < 0)
      missing.add(pair[0])
    if (character === '$' && (!pair || close < 0)) {
      const { source, isMoney } = readDollar(markdown, at, next?.start)
      write(isMoney ? DOLLAR.repeat(source.length) : source.replaceAll('\\$', `\\${DOLLAR}`), source.length)
      continue
    }
    if (!pair || close < 0) {
      write(character)
      continue
    }
    const formula = markdown.slice(at + 2, close)
    // A table row has no lines for a displayed formula.
    const isInTable = line.trimStart().startsWith('|')
    const isPriceLevel = pair[0] === '$$'
      && (markdown[close + 2] === '$' || (isInTable && formula.includes('\n')) || isTextBehindDollars(formula, isAlone(formula, line)))
    if (isPriceLevel) {
      write(DOLLAR.repeat(2))
      continue
    }
    // "\\[2pt]" ends a line within a formula, and opens none.
    if (pair[0] === '\\[' && (markdown[at - 1] === '\\' || isTextInBrackets(formula))) {
      write(pair[0])
      continue
    }
    if (pair[0] === '\\(' || isInTable)
      write(`$${(pair[0] === '\\[' ? trimFormula(formula) : formula).replaceAll('$', DOLLAR)}$`, close + 2 - at)
    else
      // The blanks behind the formula would indent the next line.
      writeDisplay(formula, close + 2 + matchAt(BLANKS, markdown, close + 2)!.length)
  }
  return result + line
}
