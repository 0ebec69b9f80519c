import type { PageViewport } from 'pdfjs-dist'
import type { TextItem } from 'pdfjs-dist/types/src/display/api.d.ts'
import { onOneLine } from '../tableText.ts'
import { raiseNumbers } from './raiseNumbers.ts'
import { keepColumns } from './tableColumns.ts'

/** A field of a form, as the reader of PDFs gives it among other things that lie on a page. */
export interface PdfField {
  id?: string
  /** "FreeText" is what somebody has typed onto the page. */
  subtype?: string
  contentsObj?: { str: string }
  /** The author of the note. */
  titleObj?: { str: string }
  fieldType?: string
  fieldValue?: string | string[] | null
  rect: number[]
  /** Where the words stand that a note marks: for each line, the places of its four corners. */
  quadPoints?: ArrayLike<number> | null
  hidden?: boolean
  password?: boolean
  pushButton?: boolean
  checkBox?: boolean
  radioButton?: boolean
  /** What the form has as its value when this box or button is ticked. */
  exportValue?: string
  buttonValue?: string | null
  options?: { exportValue: string, displayValue: string }[]
}

function answerOf({ fieldType, fieldValue, hidden, password, checkBox, radioButton, exportValue, buttonValue, options }: PdfField): string {
  if (hidden || password)
    return ''
  // Empty boxes show in which column the ticked one is.
  if (fieldType === 'Btn')
    return (checkBox && fieldValue === exportValue) || (radioButton && fieldValue === buttonValue) ? '☒' : '☐'
  return [fieldValue ?? '']
    .flat()
    .map(value => options?.find(option => option.exportValue === value)?.displayValue ?? value)
    .join(', ')
    .replace(/\r\n?/g, '\n')
    .trim()
}

interface Box { left: number, top: number, right: number, bottom: number }

const middle = ({ top, bottom }: Box) => (top + bottom) / 2
const isOnLine = (a: Box, b: Box) => Math.abs(middle(a) - middle(b)) < Math.max(a.bottom - a.top, b.bottom - b.top) / 2
/** Of two lines the nearer one counts, however far away its words stand on it. */
const distance = (a: Box, b: Box) => Math.max(0, b.left - a.right, a.left - b.right) + (isOnLine(a, b) ? 0 : 10 * Math.abs(middle(a) - middle(b)))
const nearestTo = <T extends Box>(field: Box, boxes: T[]): T | undefined => boxes.sort((a, b) => distance(a, field) - distance(b, field))[0]

/** Texts of a turned page run upwards. */
export function cornersOf({ transform: [a, b,,, x, y], width, height }: TextItem): number[] {
  const size = Math.hypot(a, b) || 1
  return [x, y, x + (width * a - height * b) / size, y + (width * b + height * a) / size]
}

/** A text with the answers beside it, and the rows of answers below its line. */
interface Part { text: string, before: string[], behind: string[], rows: { box: Box, cells: string[] }[] }

const partOf = (text: string): Part => ({ text, before: [], behind: [], rows: [] })

const joinCells = (cells: string[]) => cells.length > 1 ? cells.map(onOneLine).join('\t').trimEnd() : cells[0]!

function joinPart({ text, before, behind, rows }: Part, hasEnd: boolean): string {
  const line = before.length + behind.length > 0 ? [...before, text.trim(), ...behind].join(' ') : text
  return [hasEnd ? `${line}\n` : line, ...rows.map(({ cells }) => joinCells(cells)).filter(Boolean).map(row => `${row}\n`)].join('')
}

/** The text of a page, in which the answers of its form stand where one sees them. */
export function textOfPage(texts: readonly TextItem[], fields: readonly PdfField[], viewport: PageViewport): string {
  const boxOf = ([x1, y1, x2, y2]: number[]): Box => {
    const [[left, top], [right, bottom]] = [viewport.convertToViewportPoint(x1!, y1!), viewport.convertToViewportPoint(x2!, y2!)] as [
      [number, number],
      [number, number],
    ]
    return { left: Math.min(left, right), top: Math.min(top, bottom), right: Math.max(left, right), bottom: Math.max(top, bottom) }
  }
  const parts = keepColumns(raiseNumbers(texts)).map(partOf)
  /** Answers above all texts. */
  const head = partOf('')
  const answers = fields.filter(({ fieldType, pushButton }) => fieldType && !pushButton).map(field => ({
    ...boxOf(field.rect),
    answer: answerOf(field),
    isTick: field.fieldType === 'Btn',
  }))
  const words = answers.some(({ answer }) => answer) ? texts.flatMap((item, index) => item.str.trim() ? [{ ...boxOf(cornersOf(item)), index }] : []) : []
  for (const { answer, isTick, ...box } of answers.sort((a, b) => isOnLine(a, b) ? a.left - b.left : a.top - b.top)) {
    const beside = words.filter(word => isOnLine(word, box))
    const isBehind = (word: Box) => word.left < box.right
    // Boxes to tick mostly have their words on the right.
    const nearest = nearestTo(box, !isTick && beside.some(isBehind) ? beside.filter(isBehind) : beside)
    if (nearest) {
      if (answer)
        parts[nearest.index]![isBehind(nearest) ? 'behind' : 'before'].push(answer)
      continue
    }
    const above = nearestTo(box, words.filter(word => middle(word) < middle(box)))
    const end = above ? texts.findIndex(({ hasEOL }, index) => index >= above.index && hasEOL) : -1
    const { rows } = above ? parts.at(end)! : head
    // An empty field keeps its cell, so that the other answers stay below their labels.
    if (rows.length > 0 && isOnLine(rows.at(-1)!.box, box))
      rows.at(-1)!.cells.push(answer)
    else
      rows.push({ box, cells: [answer] })
  }
  return joinPart(head, false) + parts.map((part, index) => joinPart(part, texts[index]!.hasEOL || part.rows.length > 0)).join('')
}
