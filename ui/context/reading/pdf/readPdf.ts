import type { TextItem } from 'pdfjs-dist/types/src/display/api.d.ts'
import type { DocumentMetadata, ReadDocument, ReadingOptions, TextPiece } from '../documentReader.ts'
import * as pdfjs from 'pdfjs-dist'
import { logWarn } from '#ui/core/log/log.ts'
import { UnreadableFile } from '../unreadableFile.ts'
import { joinAccents } from './joinAccents.ts'
import { joinInitials } from './joinInitials.ts'
import { joinWords } from './joinWords.ts'
import { nameSymbols } from './nameSymbols.ts'
import { orderTexts } from './orderTexts.ts'
import { cadText, isCadText, notesOn, readFields } from './pageNotes.ts'
import { partTexts } from './partTexts.ts'
import { textOfPage } from './pdfForm.ts'
import { partLeftward } from './rightToLeft.ts'
import { takeAnswers } from './takeAnswers.ts'
import { levelVertical } from './verticalText.ts'
import { writeWholeLetters } from './wholeLetters.ts'
import { writeAsDrawn } from './writeAsDrawn.ts'
// The half of the package that reads. With it loaded here, the other half starts no worker of its own.
import 'pdfjs-dist/build/pdf.worker.mjs'

/** How old fonts, above all Chinese and Japanese ones, name their characters. */
const characterMaps = import.meta.glob<string>('../../../../node_modules/pdfjs-dist/cmaps/*.bcmap', { query: '?url&no-inline', import: 'default' })

class CharacterMaps {
  async fetch({ filename }: { filename: string }): Promise<Uint8Array> {
    const address = await characterMaps[`../../../../node_modules/pdfjs-dist/cmaps/${filename}`]?.()
    if (!address)
      throw new Error(`Unknown character map ${filename}`)
    return new Uint8Array(await (await fetch(new URL(address, import.meta.url))).arrayBuffer())
  }
}

const errorNamed = (error: unknown, name: string) => error instanceof Error && error.name === name

async function openPdf(data: Uint8Array): Promise<pdfjs.PDFDocumentProxy> {
  try {
    return await pdfjs.getDocument({
      data,
      cMapUrl: 'cmaps/',
      BinaryDataFactory: CharacterMaps,
      useWorkerFetch: false,
      disableFontFace: true,
      isEvalSupported: false,
      // Fonts have their names, and no picture is unpacked where a page is drawn for them.
      fontExtraProperties: true,
      maxImageSize: 0,
      stopAtErrors: false,
      verbosity: pdfjs.VerbosityLevel.ERRORS,
    } as Parameters<typeof pdfjs.getDocument>[0]).promise
  }
  catch (error) {
    throw new UnreadableFile(errorNamed(error, 'PasswordException') ? 'protected' : 'damaged', { cause: error })
  }
}

async function readMetadata(document: pdfjs.PDFDocumentProxy): Promise<DocumentMetadata | undefined> {
  try {
    const info = (await document.getMetadata()).info as Record<string, unknown>
    const text = (key: string) => typeof info[key] === 'string' && info[key].trim() ? info[key].trim() : undefined
    const date = (key: string) => pdfjs.PDFDateString.toDateObject(text(key) ?? '')?.toISOString()
    const keywords = text('Keywords')?.split(/[,;]/).map(word => word.trim()).filter(Boolean)
    return {
      title: text('Title'),
      author: text('Author'),
      subject: text('Subject'),
      keywords: keywords?.length ? keywords : undefined,
      creator: text('Creator'),
      producer: text('Producer'),
      createdDate: date('CreationDate'),
      modifiedDate: date('ModDate'),
    }
  }
  catch (error) {
    logWarn('Failed to read PDF metadata. Continuing with text extraction.', error)
    return undefined
  }
}

/** Their files follow no columns. */
const DRAWING_PROGRAM = /SolidWorks PDF|Autodesk Inventor/i

/** Whether the fonts of a page do not name their letters. Some have control characters for blanks, or for the dots before a page number. */
function isUnnamed(texts: readonly TextItem[]): boolean {
  const signs = texts.map(({ str }) => str).join('').replace(/[\s\0]/g, '').replace(/([\p{Cc}\uFFFF])\1+/gu, '$1')
  return (signs.match(/[\p{Cc}\uFFFF]/gu)?.length ?? 0) > signs.length / 3
}

async function readPage(
  document: pdfjs.PDFDocumentProxy,
  pageNumber: number,
  maker: string,
  { maxTextItemsPerPage, maxCharsPerPage }: ReadingOptions,
): Promise<string> {
  const page = await document.getPage(pageNumber)
  const { items } = await page.getTextContent({ includeMarkedContent: true })
  const { texts: found, answers } = takeAnswers(items)
  const written = await writeAsDrawn(page, isUnnamed(found) ? [] : found.slice(0, maxTextItemsPerPage || undefined))
  const ordered = orderTexts(joinInitials(levelVertical(await nameSymbols(page, written))), !DRAWING_PROGRAM.test(maker))
  const notes = await notesOn(page)
  const texts = partLeftward(partTexts([...ordered, ...notes.filter(isCadText).map(cadText)]))
  const isScan = answers.length === 0 && !texts.some(({ str }) => str.trim())
  const fields = await readFields(page, notes.filter(note => !isCadText(note)), isScan)
  page.cleanup()
  // Some fonts have the null character for their blank.
  const text = writeWholeLetters(textOfPage(texts, [...answers, ...fields], page.getViewport({ scale: 1 })).replaceAll('\0', ' '))
  return joinWords(/TeX|dvips|tex2pdf/.test(maker) ? joinAccents(text) : text, maker).trimEnd().slice(0, maxCharsPerPage || undefined)
}

async function* readPages(document: pdfjs.PDFDocumentProxy, maker: string, options: ReadingOptions): AsyncGenerator<TextPiece> {
  const { startPage = 1, signal } = options
  const totalPages = document.numPages
  try {
    const labels = await document.getPageLabels().catch(() => null)
    for (let pageNumber = Math.max(1, startPage); pageNumber <= totalPages; pageNumber++) {
      signal?.throwIfAborted()
      // The other pages are still read.
      const content = await readPage(document, pageNumber, maker, options).catch((error) => {
        logWarn('A page of a PDF cannot be read', pageNumber, error)
        return ''
      })
      const label = labels?.[pageNumber - 1]?.trim()
      yield { content: `${content}\n`, pageNumber, totalPages, ...label && label !== String(pageNumber) && { printedPage: label } }
    }
  }
  finally {
    await document.loadingTask.destroy().catch(() => {})
  }
}

export async function readPdf(bytes: Uint8Array, options: ReadingOptions = {}): Promise<ReadDocument> {
  const document = await openPdf(bytes)
  const metadata = await readMetadata(document)
  return { metadata, pieces: readPages(document, `${metadata?.creator} ${metadata?.producer}`, options) }
}
