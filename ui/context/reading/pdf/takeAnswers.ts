import type { TextItem, TextMarkedContent } from 'pdfjs-dist/types/src/display/api.d.ts'
import type { PdfField } from './pdfForm.ts'
import { cornersOf } from './pdfForm.ts'

function fieldOf(texts: readonly TextItem[]): PdfField {
  const corners = texts.filter(({ str }) => str.trim()).map(cornersOf)
  const [across, up] = [0, 1].map(side => corners.flatMap(corner => [corner[side]!, corner[side + 2]!])) as [number[], number[]]
  return {
    fieldType: 'Tx',
    fieldValue: texts.map(({ str, hasEOL }) => hasEOL ? `${str}\n` : str).join(''),
    rect: [Math.min(...across), Math.min(...up), Math.max(...across), Math.max(...up)],
  }
}

/** Parts the texts of a page from the answers of its form. A form that was made final has no fields any more, and all answers behind its texts. The format's mark "Tx" still stands around each answer. */
export function takeAnswers(items: readonly (TextItem | TextMarkedContent & { tag?: string })[]): { texts: TextItem[], answers: PdfField[] } {
  const texts: TextItem[] = []
  const answers: TextItem[][] = []
  let openMarks = 0
  /** How many marks were open when an answer began, or 0 outside of answers. */
  let answerMark = 0
  for (const item of items) {
    if ('str' in item) {
      (answerMark > 0 ? answers.at(-1)! : texts).push(item)
    }
    else if (item.type === 'endMarkedContent') {
      if (openMarks === answerMark)
        answerMark = 0
      openMarks--
    }
    else {
      openMarks++
      if (answerMark === 0 && item.type === 'beginMarkedContent' && item.tag === 'Tx') {
        answerMark = openMarks
        answers.push([])
      }
    }
  }
  return { texts, answers: answers.filter(answer => answer.some(({ str }) => str.trim())).map(fieldOf) }
}
