import { onOneLine } from './tableText.ts'

/** A part of a Word document, as its reader gives it. */
export interface WordElement { type: string, value?: string, children?: WordElement[], colSpan?: number, rowSpan?: number }

const ENDS: Record<string, string> = { tab: '\t', break: '\n', paragraph: '\n\n', table: '\n' }

/** Cells that reach over several columns or rows leave empty ones, so that each value stays in its column. */
function textOfTable(rows: readonly WordElement[]): string {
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
      const text = onOneLine(content.map(textOfWord).join(''))
      for (let column = 0; column < colSpan; column++) {
        taken[cells.length] = rowSpan - 1
        cells.push(column === 0 ? text : '')
      }
    }
    skipTaken()
    return `${cells.join('\t').trimEnd()}\n`
  }).join('')
}

/** Paragraphs with a blank line between them, tables with one line for each row. */
export function textOfWord({ type, value = '', children = [] }: WordElement): string {
  return (type === 'table' ? textOfTable(children) : value + children.map(textOfWord).join('')) + (ENDS[type] ?? '')
}
