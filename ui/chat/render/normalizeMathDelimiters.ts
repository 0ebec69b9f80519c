import { isTextBehindDollars, isTextInBrackets, matchAt, PRICE_LEVEL, readDollar, trimFormula } from './formulaOrText.ts'
import { FormulaWriter } from './formulaWriter.ts'
import { DOLLAR } from './standIns.ts'

/**
 * Brings the ways in which models write formulas to the two that are read: `$…$` and `$$` on lines of their own.
 * With `isDollarText` a dollar sign is money and opens none.
 */
export function normalizeMathDelimiters(markdown: string, { isDollarText = false, isPrompt = false } = {}): string {
  if (!/\\(?:[[(]|begin\{)|\$/.test(markdown))
    return markdown
  const text = new FormulaWriter(markdown)
  while (text.at < markdown.length) {
    // Each function writes what it knows, and then answers with true. The order counts: "$$$" is a price before it is a formula.
    const isWritten = takeCode(text)
      || takePlainText(text)
      || takeEscapedDollar(text, isPrompt)
      || takePrice(text, isDollarText)
      || takeEnvironment(text)
      || takeDoubleDollars(text)
      || takeBrackets(text)
      || takeParentheses(text)
      || takeDollar(text)
    // A backslash that begins no formula stays.
    if (!isWritten)
      text.copy(text.at + 1)
  }
  return text.result
}

function takeCode(text: FormulaWriter): boolean {
  const code = text.nextCode
  if (code?.start !== text.at)
    return false
  text.copy(code.end)
  return true
}

/** All up to the next dollar sign, backslash or code. */
function takePlainText(text: FormulaWriter): boolean {
  const limit = text.nextCode?.start ?? text.source.length
  let end = text.at
  while (end < limit && text.source[end] !== '$' && text.source[end] !== '\\')
    end++
  if (end === text.at)
    return false
  text.copy(end)
  return true
}

function takeEscapedDollar(text: FormulaWriter, isPrompt: boolean): boolean {
  if (!text.startsWith('\\$'))
    return false
  text.write(isPrompt ? `\\${DOLLAR}` : DOLLAR, text.at + 2)
  return true
}

const ANY_DOLLAR = /\$/y

function takePrice(text: FormulaWriter, isDollarText: boolean): boolean {
  const price = text.match(isDollarText ? ANY_DOLLAR : PRICE_LEVEL)
  if (!price)
    return false
  text.writeMoney(price.length)
  return true
}

/** Models often write these blocks without signs around them. */
const ENVIRONMENT = /\\begin\{((?:equation|align|gather|alignat)\*?)\}(?:(?!\n\s*\n)[\s\S])*?\\end\{\1\}/y

function takeEnvironment(text: FormulaWriter): boolean {
  // Behind an open "$$" or "\[" that is still being written, the block belongs to that formula.
  const environment = text.isInOpenFormula ? undefined : text.match(ENVIRONMENT)
  if (!environment || !text.isAtLineStart)
    return false
  text.writeDisplayed(environment, text.at + environment.length)
  return true
}

const BLANKS = /[ \t]*/y
/** The blanks behind a displayed formula would indent the next line. */
const skipBlanks = (text: FormulaWriter, at: number): number => at + matchAt(BLANKS, text.source, at)!.length

/** `$$…$$`, unless the signs are levels of prices. */
function takeDoubleDollars(text: FormulaWriter): boolean {
  const found = text.findFormula('$$', '$$')
  if (!found)
    return false
  const { formula, end } = found
  const isAlone = text.isAtLineStart && !/\S.*\n/.test(formula.trimEnd())
  if (text.source[end] === '$' || (text.isInTable && formula.includes('\n')) || isTextBehindDollars(formula, isAlone))
    text.writeMoney(2)
  else if (text.isInTable)
    text.writeInline(formula, end)
  else
    text.writeDisplayed(formula, skipBlanks(text, end))
  return true
}

/** `\[…\]`, which may also be a text in brackets. */
function takeBrackets(text: FormulaWriter): boolean {
  const found = text.findFormula('\\[', '\\]')
  if (!found)
    return false
  const { formula, end } = found
  // "\\[2pt]" ends a line within a formula, and opens none.
  if (text.source[text.at - 1] === '\\' || isTextInBrackets(formula))
    text.copy(text.at + 2)
  else if (text.isInTable)
    text.writeInline(trimFormula(formula), end)
  else
    text.writeDisplayed(formula, skipBlanks(text, end))
  return true
}

/** `\(…\)` */
function takeParentheses(text: FormulaWriter): boolean {
  const found = text.findFormula('\\(', '\\)')
  if (!found)
    return false
  text.writeInline(found.formula, found.end)
  return true
}

/** `$…$`, or dollar signs that belong to no formula. */
function takeDollar(text: FormulaWriter): boolean {
  if (!text.startsWith('$'))
    return false
  const { source, isMoney } = readDollar(text.source, text.at, text.nextCode?.start)
  if (isMoney)
    text.writeMoney(source.length)
  else
    text.write(source.replaceAll('\\$', `\\${DOLLAR}`), text.at + source.length)
  return true
}
