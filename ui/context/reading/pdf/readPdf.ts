import type { TextItem } from 'pdfjs-dist/types/src/display/api.d.ts'
import type { DocumentMetadata, ReadDocument, ReadingOptions, TextPiece } from '../documentReader.ts'
import type { PdfField } from './pdfForm.ts'
import * as pdfjs from 'pdfjs-dist'
import { logWarn } from '#ui/core/log/log.ts'
import { commentInText } from '../tableText.ts'
import { UnreadableFile } from '../unreadableFile.ts'
import { joinAccents } from './joinAccents.ts'
import { moveLineNumbers } from './lineNumbers.ts'
import { nameSymbols } from './nameSymbols.ts'
import { textOfPage } from './pdfForm.ts'
import { partLeftward } from './rightToLeft.ts'
import { levelVertical } from './verticalText.ts'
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

/** Both halves of a word that was broken at the end of a line. */
const BROKEN_WORD = /(?<=\p{L}{2})([\u2010\xAD-])\n(?=(\p{Ll}{2,}))/gu
const LINKING_WORD = /^(?:und|oder|bis|and|or|to)$/
const MAX_WORD = 60

/** A plain hyphen may be part of the word: "Vor- und Nachteile", "intention-to-treat", an address. */
function joinWords(text: string): string {
  return text.replace(BROKEN_WORD, (gap, hyphen: string, rest: string, place: number) => {
    const isWhole = hyphen !== '-' || (!LINKING_WORD.test(rest) && /(?:^|\s)\p{P}?\p{L}+$/u.test(text.slice(Math.max(0, place - MAX_WORD), place)))
    return isWhole ? '' : gap
  })
}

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

function asField(note: PdfField): PdfField {
  const { subtype = '', contentsObj, titleObj } = note
  const isComment = COMMENT_KINDS.has(subtype)
  if (!contentsObj?.str || (!isComment && subtype !== 'FreeText'))
    return note
  return { ...note, fieldType: 'Tx', fieldValue: isComment ? commentInText(contentsObj.str, titleObj?.str) : contentsObj.str }
}

/** Also what somebody has typed onto the page, as forms without fields are filled in, and the comments. With these alone a scan would pass for a page that was read. */
async function readFields(page: pdfjs.PDFPageProxy, isScan: boolean): Promise<PdfField[]> {
  const notes: PdfField[] = await page.getAnnotations().catch((error) => {
    logWarn('The notes on a page of a PDF cannot be read', page.pageNumber, error)
    return []
  })
  return notes.filter(({ subtype = '' }) => !isScan || !COMMENT_KINDS.has(subtype)).map(asField)
}

async function readPage(
  document: pdfjs.PDFDocumentProxy,
  pageNumber: number,
  isFromTex: boolean,
  { maxTextItemsPerPage, maxCharsPerPage }: ReadingOptions,
): Promise<string> {
  const page = await document.getPage(pageNumber)
  const { items } = await page.getTextContent()
  const found = items.slice(0, maxTextItemsPerPage || undefined).filter((item): item is TextItem => 'str' in item)
  const texts = levelVertical(partLeftward(moveLineNumbers(await nameSymbols(page, found))))
  const fields = await readFields(page, !texts.some(({ str }) => str.trim()))
  page.cleanup()
  // Some fonts have the null character for their blank.
  const text = textOfPage(texts, fields, page.getViewport({ scale: 1 })).replaceAll('\0', ' ')
  return joinWords(isFromTex ? joinAccents(text) : text).trimEnd().slice(0, maxCharsPerPage || undefined)
}

async function* readPages(document: pdfjs.PDFDocumentProxy, isFromTex: boolean, options: ReadingOptions): AsyncGenerator<TextPiece> {
  const { startPage = 1, signal } = options
  const totalPages = document.numPages
  try {
    const labels = await document.getPageLabels().catch(() => null)
    for (let pageNumber = Math.max(1, startPage); pageNumber <= totalPages; pageNumber++) {
      signal?.throwIfAborted()
      // The other pages are still read.
      const content = await readPage(document, pageNumber, isFromTex, options).catch((error) => {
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
  const isFromTex = /TeX|dvips|tex2pdf/.test(`${metadata?.creator} ${metadata?.producer}`)
  return { metadata, pieces: readPages(document, isFromTex, options) }
}
