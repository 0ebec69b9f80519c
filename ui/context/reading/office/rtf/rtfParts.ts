import type { RtfGroup } from './rtfGroup.ts'
import { commentInText, noteInText } from '../../tableText.ts'
import { addHeaders } from '../pageHeaders.ts'
import { nameStruck } from '../struckText.ts'
import { showEquationField } from './rtfFields.ts'
import { RtfLines } from './rtfLines.ts'
import { RtfSections } from './rtfSections.ts'

/** Puts page headers, notes, equations and list numbers in their places. Each begins with a word, and ends with the group of that word. */
export class RtfParts {
  /** The lines of the document, or of the page header that is being read. */
  lines = new RtfLines()
  /** The author of the next comment, whom the file names before it. */
  author = ''
  private readonly sections = new RtfSections()
  private header?: { kind: string, group: RtfGroup, linesBefore: RtfLines }
  /** Where the paragraph's number begins and ends in its line. */
  private listNumber?: { group: RtfGroup, start: number, end?: number }

  get isInHeader(): boolean {
    return this.header !== undefined
  }

  begin(word: string, group: RtfGroup): void {
    const start = this.lines.end
    if (word === 'listtext') {
      this.listNumber = { group, start }
    }
    else if (word === 'footnote') {
      group.note = { start }
    }
    else if (word === 'annotation') {
      group.note = { start, author: this.author }
      this.author = ''
    }
    else if (group.isNew && !group.isSkipped && !this.header && /^header[flr]?$/.test(word)) {
      this.header = { kind: word, group, linesBefore: this.lines }
      this.lines = new RtfLines()
    }
  }

  /** Ends what began in this group. */
  end(group: RtfGroup, outer?: RtfGroup): void {
    if (this.header?.group === group)
      this.endHeader(this.header)
    else if (group.note && group.note !== outer?.note)
      this.endNote(group.note)
    else if (group.equationStart !== undefined && outer?.equationStart === undefined)
      this.endEquation(group.equationStart, outer)
    if (this.listNumber?.group === group)
      this.listNumber.end = this.lines.end
  }

  obey(word: string, value: number | undefined, group: RtfGroup): void {
    this.sections.obey(word, value)
    if (word === 'par' || word === 'cell' || word === 'row') {
      // Without this, the number of a deleted paragraph would be left.
      if (word === 'par' && group.isHidden && this.listNumber?.end === this.lines.end)
        this.lines.cut(this.listNumber.start)
      this.listNumber = undefined
    }
    this.lines.obey(word, group)
  }

  /** The text of the whole document. */
  finish(): string {
    if (this.header)
      this.endHeader(this.header)
    this.sections.end()
    return addHeaders(nameStruck(this.lines.text), this.sections.shown)
  }

  private endHeader({ kind, linesBefore }: NonNullable<typeof this.header>): void {
    this.sections.headers.set(kind, this.lines.text)
    this.lines = linesBefore
    this.header = undefined
  }

  private endNote({ start, author }: NonNullable<RtfGroup['note']>): void {
    const note = this.lines.cut(start)
    this.lines.add(author === undefined ? noteInText(note) : commentInText(note, author))
  }

  /** Writes what the field shows, in place of the instruction and of any result. */
  private endEquation(start: number, field?: RtfGroup): void {
    const instruction = this.lines.cut(start)
    const shown = showEquationField(instruction)
    this.lines.add(shown)
    if (field && shown)
      field.isSkipped = true
  }
}
