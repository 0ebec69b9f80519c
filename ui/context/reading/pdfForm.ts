import type { PageViewport } from 'pdfjs-dist'
import type { TextItem } from 'pdfjs-dist/types/src/display/api.d.ts'

/** A field of a form, as the reader of PDFs gives it among other things that lie on a page. */
export interface PdfField {
  fieldType?: string
  fieldValue?: string | string[] | null
  rect: number[]
  hidden?: boolean
  password?: boolean
  checkBox?: boolean
  radioButton?: boolean
  /** What the form has as its value when this box or button is ticked. */
  exportValue?: string
  buttonValue?: string | null
  options?: { exportValue: string, displayValue: string }[]
}

function answerOf({ fieldType, fieldValue, hidden, password, checkBox, radioButton, exportValue, buttonValue, options }: PdfField): string {
  if (!fieldValue || hidden || password)
    return ''
  if (fieldType === 'Btn')
    return (checkBox && fieldValue === exportValue) || (radioButton && fieldValue === buttonValue) ? '☒' : ''
  return [fieldValue].flat().map(value => options?.find(option => option.exportValue === value)?.displayValue ?? value).join(', ').replace(/\r\n?/g, '\n').trim()
}

interface Box { left: number, top: number, right: number, bottom: number }

const gap = (start: number, end: number, otherStart: number, otherEnd: number) => Math.max(0, otherStart - end, start - otherEnd)
const isOnLine = (a: Box, b: Box) => Math.abs(a.top + a.bottom - b.top - b.bottom) < Math.max(a.bottom - a.top, b.bottom - b.top)
const gapAbove = (a: Box, b: Box) => isOnLine(a, b) ? 0 : gap(a.top, a.bottom, b.top, b.bottom)
/** What stands on the same line comes first, however far it is. */
const distance = (a: Box, b: Box) => gap(a.left, a.right, b.left, b.right) + 3 * gapAbove(a, b) + (isOnLine(a, b) ? 0 : 10_000)

/** Texts of a turned page run upwards. */
function cornersOf({ transform: [a, b,,, x, y], width, height }: TextItem): number[] {
  const size = Math.hypot(a, b) || 1
  return [x, y, x + (width * a - height * b) / size, y + (width * b + height * a) / size]
}

/** The text of a page, with each answer of its form beside the words that stand nearest to the field. */
export function textOfPage(texts: readonly TextItem[], fields: readonly PdfField[], viewport: PageViewport): string {
  const boxOf = ([x1, y1, x2, y2]: number[]): Box => {
    const [[left, top], [right, bottom]] = [viewport.convertToViewportPoint(x1!, y1!), viewport.convertToViewportPoint(x2!, y2!)] as [[number, number], [number, number]]
    return { left: Math.min(left, right), top: Math.min(top, bottom), right: Math.max(left, right), bottom: Math.max(top, bottom) }
  }
  /** Before the first text there may be answers, too. */
  const parts = ['', ...texts.map(({ str }) => str)]
  const answers = fields.map(field => ({ ...boxOf(field.rect), answer: answerOf(field), isTick: field.fieldType === 'Btn' })).filter(({ answer }) => answer)
  const words = answers.length === 0 ? [] : texts.flatMap((item, index) => item.str.trim() ? [{ ...boxOf(cornersOf(item)), part: index + 1 }] : [])
  for (const field of answers.sort((a, b) => a.top - b.top || a.left - b.left)) {
    // Only boxes to tick have their words on the right.
    const nearest = words.filter(({ left, top }) => top < field.bottom && (field.isTick || left < field.right)).sort((a, b) => distance(a, field) - distance(b, field))[0]
    const part = nearest?.part ?? 0
    const isApart = nearest && gapAbove(nearest, field) > nearest.bottom - nearest.top
    parts[part] = nearest && nearest.left >= field.right ? `${field.answer} ${parts[part]}` : `${parts[part]!.trimEnd()}${isApart ? '\n' : ' '}${field.answer}`.trimStart()
  }
  return parts.map((part, index) => (index === 0 ? part : texts[index - 1]!.hasEOL) ? `${part}\n` : part).join('')
}
