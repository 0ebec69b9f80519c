import { noteInText, onOneLine } from './tableText.ts'

/** A part of a Word document, as its reader gives it. */
interface WordElement { type: string, value?: string, checked?: boolean, children?: WordElement[], colSpan?: number, rowSpan?: number }
/** Footnotes and endnotes lie beside the text, which only refers to them. */
interface WordNotes { resolve: (reference: WordElement) => { body: WordElement[] } | null }
export interface WordDocument extends WordElement { notes: WordNotes }

const ENDS: Record<string, string> = { tab: '\t', break: '\n', paragraph: '\n\n' }

/** Cells that reach over several columns or rows leave empty ones, so that each value stays in its column. */
function textOfTable(rows: readonly WordElement[], notes?: WordNotes): string {
  /** How many further rows the cell above reaches down, by column. */
  const taken: number[] = []
  return rows.map(({ children = [] }) => {
    const cells: string[] = []
    const skipTaken = () => {
      for (; taken[cells.length]; cells.push(''))
        taken[cells.length]!--
    }
    for (const { children: content = [], colSpan = 1, rowSpan = 1 } of children) {
      skipTaken()
      const text = onOneLine(textOfAll(content, notes))
      for (let column = 0; column < colSpan; column++) {
        taken[cells.length] = rowSpan - 1
        cells.push(column === 0 ? text : '')
      }
    }
    skipTaken()
    return `${cells.join('\t').trimEnd()}\n`
  }).join('')
}

const textOfAll = (elements: readonly WordElement[], notes?: WordNotes) => elements.map(element => textOfWord(element, notes)).join('')

/** Paragraphs with a blank line between them, tables with one line for each row. */
export function textOfWord(element: WordElement, notes?: WordNotes): string {
  const { type, value = '', checked, children = [] } = element
  switch (type) {
    case 'table': return `${textOfTable(children, notes)}\n`
    case 'checkbox': return checked ? '☒' : '☐'
    // A note has no notes of its own, whatever a damaged file says.
    case 'noteReference': return noteInText(textOfAll(notes?.resolve(element)?.body ?? []))
    default: return value + textOfAll(children, notes) + (ENDS[type] ?? '')
  }
}
