/*
 * Opens a PDF with pdf.js and hands back its metadata at once and its text as an async generator
 * of one piece per page. A file that cannot be opened ends in an UnreadableFile error, while
 * failing metadata, page labels or single pages are passed over and the reading goes on. Creator
 * and producer from the metadata are joined into one string that goes to readPage with every page.
 * The generator owns the open document and destroys it when it ends.
 */
import type { DocumentMetadata, ReadDocument, ReadingOptions, TextPiece } from '../documentReader.ts'
import * as pdfjs from 'pdfjs-dist'
import { logWarn } from '#ui/core/log/log.ts'
import { UnreadableFile } from '../unreadableFile.ts'
import { readPage } from './readPage.ts'
// The half of the package that reads. With it loaded here, the other half starts no worker of its own.
import 'pdfjs-dist/build/pdf.worker.mjs'

/** How old fonts, above all Chinese and Japanese ones, name their characters. */
const characterMaps = import.meta.glob<string>('../../../../node_modules/pdfjs-dist/cmaps/*.bcmap', { query: '?url&no-inline', import: 'default' })

class CharacterMaps {
  async fetch({ filename }: { filename: string }): Promise<Uint8Array> {
    // Vite keys the loaders by the path pattern of the glob, so this prefix must match it exactly.
    // A name that was not bundled gives undefined.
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
      // Some forms have fields only for Acrobat, and a page that says "Please wait..." for all other programs.
      enableXfa: true,
      // Fonts have their names, and no picture is unpacked where a page is drawn for them.
      fontExtraProperties: true,
      maxImageSize: 0,
      stopAtErrors: false,
      verbosity: pdfjs.VerbosityLevel.ERRORS,
    } as Parameters<typeof pdfjs.getDocument>[0]).promise
  }
  catch (error) {
    // The cause keeps the error of pdf.js, since all but a missing or wrong password become
    // "damaged".
    throw new UnreadableFile(errorNamed(error, 'PasswordException') ? 'protected' : 'damaged', { cause: error })
  }
}

async function readMetadata(document: pdfjs.PDFDocumentProxy): Promise<DocumentMetadata | undefined> {
  try {
    const info = (await document.getMetadata()).info as Record<string, unknown>
    const text = (key: string) => typeof info[key] === 'string' && info[key].trim() ? info[key].trim() : undefined
    const date = (key: string) => pdfjs.PDFDateString.toDateObject(text(key) ?? '')?.toISOString()
    // "a, b;;c" gives a, b and c. A text of separators alone leaves an empty list, which becomes
    // undefined below.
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

async function* readPages(document: pdfjs.PDFDocumentProxy, maker: string, options: ReadingOptions): AsyncGenerator<TextPiece> {
  const { startPage = 1, signal } = options
  const totalPages = document.numPages
  try {
    const labels = await document.getPageLabels().catch(() => null)
    for (let pageNumber = Math.max(1, startPage); pageNumber <= totalPages; pageNumber++) {
      // Stands outside the catch for a page, so an abort ends the whole reading and still reaches
      // the finally block.
      signal?.throwIfAborted()
      // The other pages are still read.
      const content = await document.getPage(pageNumber).then(page => readPage(page, maker, options)).catch((error) => {
        logWarn('A page of a PDF cannot be read', pageNumber, error)
        // A failed page still yields a piece, so the page numbers have no gaps.
        return ''
      })
      // Labels count from 0 and pages from 1. A label "iv" on page 4 is passed on, but "4" is not.
      const label = labels?.[pageNumber - 1]?.trim()
      yield { content: `${content}\n`, pageNumber, totalPages, ...label && label !== String(pageNumber) && { printedPage: label } }
    }
  }
  finally {
    // A failure here must not replace an error thrown in the loop.
    await document.loadingTask.destroy().catch(() => {})
  }
}

export async function readPdf(bytes: Uint8Array, options: ReadingOptions = {}): Promise<ReadDocument> {
  const document = await openPdf(bytes)
  const metadata = await readMetadata(document)
  // No page is read until the caller asks for the first piece.
  return { metadata, pieces: readPages(document, `${metadata?.creator} ${metadata?.producer}`, options) }
}
