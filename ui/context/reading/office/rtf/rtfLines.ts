import type { RtfGroup } from './rtfGroup.ts'
import { raise } from '#ui/core/texts/raisedText.ts'
import { onOneLine } from '../../tableText.ts'
import { strike, STRUCK } from '../struckText.ts'

/** The text that is written: each paragraph is a line, and so is each row of a table, with tabs between its cells. */
export class RtfLines {
  private ended = ''
  /** The paragraph or row that is being written. */
  private open = ''
  private cellStart = 0

  get text(): string {
    return this.ended + this.open
  }

  /** Where in the line the next text will begin. */
  get end(): number {
    return this.open.length
  }

  /** Writes a text as its group looks. */
  write(text: string, { isRaised, isStruck }: RtfGroup): void {
    const shown = isRaised ? raise(text, this.open.slice(-3).replace(STRUCK, '')) : text
    this.add(isStruck ? strike(shown) : shown)
  }

  add(text: string): void {
    this.open += text
  }

  /** Takes back what was written from this place on, and answers with it. */
  cut(start: number): string {
    const text = this.open.slice(start)
    this.open = this.open.slice(0, start)
    return text
  }

  /** Ends a cell, a row or a paragraph. A note stays in the line that refers to it. */
  obey(word: string, { isInTable, note }: RtfGroup): void {
    if (word === 'cell')
      this.endCell()
    else if (word === 'row')
      this.endRow()
    else if (word === 'par' && !isInTable && !note)
      this.endLine()
    // A line is also empty again when all that it held was a note, and was cut off.
    if (this.open === '')
      this.cellStart = 0
  }

  private endCell(): void {
    const cell = this.cut(this.cellStart)
    this.add(`${onOneLine(cell)}\t`)
    this.cellStart = this.end
  }

  private endRow(): void {
    this.open = `${this.open.trimEnd()}\n`
    this.endLine()
  }

  private endLine(): void {
    this.ended += this.open
    this.open = ''
  }
}
