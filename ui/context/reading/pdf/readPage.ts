import type { PDFPageProxy } from 'pdfjs-dist'
import type { TextItem } from 'pdfjs-dist/types/src/display/api.d.ts'
import type { ReadingOptions } from '../documentReader.ts'
import type { Line } from './strikingLines.ts'
import type { XfaPart } from './xfaForm.ts'
import { nameStruck } from '../office/struckText.ts'
import { fillGaps } from './fillGaps.ts'
import { joinAccents, joinStrokes } from './joinAccents.ts'
import { joinInitials } from './joinInitials.ts'
import { joinWords } from './joinWords.ts'
import { nameSymbols } from './nameSymbols.ts'
import { orderTexts } from './orderTexts.ts'
import { cadText, isCadText, notesOn, readFields } from './pageNotes.ts'
import { textOfPage } from './pdfForm.ts'
import { readLeftwardLines } from './rightToLeft.ts'
import { separateTexts } from './separateTexts.ts'
import { strikeTexts } from './strikeTexts.ts'
import { linesOfNote } from './strikingLines.ts'
import { takeAnswers } from './takeAnswers.ts'
import { levelVertical } from './verticalText.ts'
import { writeWholeLetters } from './wholeLetters.ts'
import { writeAsDrawn } from './writeAsDrawn.ts'
import { readXfaForm } from './xfaForm.ts'

/** Programs whose drawings have texts anywhere, and no columns. */
const DRAWING_PROGRAM = /SolidWorks PDF|Autodesk Inventor/i
const TEX = /TeX|dvips|tex2pdf/

/** Whether the fonts of a page do not name their letters. Some have control characters for blanks, or for the dots before a page number. */
function isUnnamed(texts: readonly TextItem[]): boolean {
  const signs = texts.map(({ str }) => str).join('').replace(/[\s\0]/g, '').replace(/([\p{Cc}\uFFFF])\1+/gu, '$1')
  return (signs.match(/[\p{Cc}\uFFFF]/gu)?.length ?? 0) > signs.length / 3
}

/** Reads a page of a PDF step by step, since the file only says which signs are drawn where. `maker` names the programs that wrote the file. */
export async function readPage(page: PDFPageProxy, maker: string, { maxTextItemsPerPage, maxCharsPerPage }: ReadingOptions): Promise<string> {
  const form = await page.getXfa() as XfaPart | null
  if (form)
    return readXfaForm(form).slice(0, maxCharsPerPage || undefined)
  const { items } = await page.getTextContent({ includeMarkedContent: true })
  const lines = items.flatMap(item => 'lines' in item ? item.lines as Line[] : [])
  const { texts: written, answers } = takeAnswers(items.filter(item => !('lines' in item)))
  const found = fillGaps(written, maker)

  // The signs that a person sees.
  const drawn = await writeAsDrawn(page, isUnnamed(found) ? [] : found.slice(0, maxTextItemsPerPage || undefined))
  const named = await nameSymbols(page, drawn)

  // The order in which one reads them.
  const ordered = orderTexts(joinInitials(levelVertical(named)), !DRAWING_PROGRAM.test(maker))

  // The blanks and line ends between them.
  const notes = await notesOn(page)
  const separated = readLeftwardLines(separateTexts([...ordered, ...notes.filter(isCadText).map(cadText)]))
  const texts = await strikeTexts(page, separated, lines, notes.flatMap(linesOfNote))

  // The answers of forms, and comments, each in its place.
  const isScan = answers.length === 0 && !texts.some(({ str }) => str.trim())
  const fields = await readFields(page, notes.filter(note => !isCadText(note)), isScan)
  page.cleanup()
  // Some fonts have the null character for their blank.
  const text = nameStruck(textOfPage(texts, [...answers, ...fields], page.getViewport({ scale: 1 }))).replaceAll('\0', ' ')

  // Whole letters and words.
  const whole = joinStrokes(writeWholeLetters(text))
  return joinWords(TEX.test(maker) ? joinAccents(whole) : whole, maker).trimEnd().slice(0, maxCharsPerPage || undefined)
}
