import type { Range } from './codeRanges.ts'
import { findCodeRanges } from './codeRanges.ts'
import { matchAt } from './formulaOrText.ts'
import { DOLLAR } from './standIns.ts'

/** The signs of the list item or quote in which a line stands. */
const containerOf = (line: string): string => /^(?:[ \t>]|(?:[-*+]|\d{1,9}[.)])[ \t])*/.exec(line)![0]

/** Goes through a text once, and writes it with other signs around its formulas. */
export class FormulaWriter {
  readonly source: string
  /** The place in the source that is written next. */
  at = 0
  private endedLines = ''
  /** What is written of the last line. By itself, it is quick to read at each formula. */
  private line = ''
  private readonly code: Range[]
  private readonly unclosed = new Set<string>()

  constructor(source: string) {
    this.source = source
    this.code = findCodeRanges(source)
  }

  get result(): string {
    return this.endedLines + this.line
  }

  /** The first code that begins at this place or behind it. */
  get nextCode(): Range | undefined {
    while (this.code[0] && this.code[0].start < this.at)
      this.code.shift()
    return this.code[0]
  }

  /** Whether the line has no text yet. */
  get isAtLineStart(): boolean {
    return this.line === containerOf(this.line)
  }

  get isInTable(): boolean {
    return this.line.trimStart().startsWith('|')
  }

  /** Whether a formula before this place has no closing sign yet. */
  get isInOpenFormula(): boolean {
    return this.unclosed.size > 0
  }

  startsWith(text: string): boolean {
    return this.source.startsWith(text, this.at)
  }

  match(pattern: RegExp): string | undefined {
    return matchAt(pattern, this.source, this.at)
  }

  /** The formula that begins at this place between the signs `open` and `close`, and where `close` ends. */
  findFormula(open: string, close: string): { formula: string, end: number } | undefined {
    if (!this.startsWith(open) || this.unclosed.has(open))
      return undefined
    const start = this.at + open.length
    const formulaEnd = this.source.indexOf(close, start)
    if (formulaEnd >= 0)
      return { formula: this.source.slice(start, formulaEnd), end: formulaEnd + close.length }
    // A closing sign that is missing once is missing for all that follows.
    this.unclosed.add(open)
    return undefined
  }

  /** Writes this text for the source up to `end`. */
  write(text: string, end: number): void {
    const lineStart = text.lastIndexOf('\n') + 1
    if (lineStart > 0) {
      this.endedLines += this.line + text.slice(0, lineStart)
      this.line = ''
    }
    this.line += text.slice(lineStart)
    this.at = end
  }

  /** Writes the source up to `end` as it is. */
  copy(end: number): void {
    this.write(this.source.slice(this.at, end), end)
  }

  /** Writes dollar signs that are no part of a formula. */
  writeMoney(count: number): void {
    this.write(DOLLAR.repeat(count), this.at + count)
  }

  writeInline(formula: string, end: number): void {
    this.write(`$${formula.replaceAll('$', DOLLAR)}$`, end)
  }

  /** Writes a formula as lines of its own that stay in the list item or quote where it stood. */
  writeDisplayed(formula: string, end: number): void {
    const container = containerOf(this.line)
    const prefix = container.replace(/[^\s>]/g, ' ')
    const text = formula.replace(prefix.includes('>') ? /\n[ \t]*>?[ \t]*/g : /\n[ \t]*/g, '\n').trim()
    const lines = ['$$', ...text.split('\n'), '$$']
    if (this.line !== container)
      lines.unshift('')
    if (end < this.source.length && this.source[end] !== '\n')
      lines.push('')
    this.write(lines.join(`\n${prefix}`), end)
  }
}
