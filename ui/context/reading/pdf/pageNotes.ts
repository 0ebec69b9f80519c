import type { PDFPageProxy } from 'pdfjs-dist'
import type { TextItem } from 'pdfjs-dist/types/src/display/api.d.ts'
import type { PdfField } from './pdfForm.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { commentInText, onOneLine } from '../tableText.ts'
import { readDrawnSigns } from './drawnSigns.ts'

/** Notes that reviewers leave on a page. Each has a "Popup" with the same words beside it. */
const COMMENT_KINDS = new Set([
  'Text',
  'Highlight',
  'Underline',
  'Squiggly',
  'StrikeOut',
  'Caret',
  'Ink',
  'Square',
  'Circle',
  'Line',
  'Polygon',
  'PolyLine',
  'Stamp',
])

/** All that lies on a page: fields of forms, comments, links. */
export async function notesOn(page: PDFPageProxy): Promise<PdfField[]> {
  return page.getAnnotations().catch((error) => {
    logWarn('The notes on a page of a PDF cannot be read', page.pageNumber, error)
    return []
  })
}

/** AutoCAD draws its own fonts as lines, and puts an invisible note with the text over them. */
export const isCadText = ({ titleObj, contentsObj }: PdfField): boolean => titleObj?.str === 'AutoCAD SHX Text' && Boolean(contentsObj?.str.trim())

/** The invisible note as a text of the page. */
export function cadText({ contentsObj, rect }: PdfField): TextItem {
  const [left, bottom, right, top] = rect as [number, number, number, number]
  const size = Math.min(right - left, top - bottom)
  const place = { transform: [size, 0, 0, size, left, bottom], width: right - left, height: size }
  return { ...place, str: onOneLine(contentsObj!.str), dir: 'ltr', fontName: '', hasEOL: false }
}

function asField(note: PdfField): PdfField {
  const { subtype = '', contentsObj, titleObj } = note
  const isComment = COMMENT_KINDS.has(subtype)
  if (!contentsObj?.str || (!isComment && subtype !== 'FreeText'))
    return note
  return { ...note, fieldType: 'Tx', fieldValue: isComment ? commentInText(contentsObj.str, titleObj?.str) : contentsObj.str }
}

const isSignature = ({ fieldType }: PdfField): boolean => fieldType === 'Sig'

/**
 * The fields of a page's form, and as fields also what somebody has typed onto the page, the comments, and what one sees of signatures.
 * Of a scan, comments and signatures stay out: with them alone it would pass for a page that was read.
 */
export async function readFields(page: PDFPageProxy, notes: readonly PdfField[], isScan: boolean): Promise<PdfField[]> {
  if (isScan)
    return notes.filter(({ subtype = '' }) => !COMMENT_KINDS.has(subtype)).map(asField)
  const signs = notes.some(isSignature) ? await readDrawnSigns(page) : undefined
  const drawnIn = ({ id = '' }: PdfField) => onOneLine(signs?.get(id)?.map(sign => sign || ' ').join('') ?? '')
  return notes.map(note => isSignature(note) ? { ...note, fieldValue: drawnIn(note) } : asField(note))
}
