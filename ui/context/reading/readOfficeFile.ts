import type { DocumentMetadata, ReadDocument } from './documentReader.ts'
import type { ArchiveFiles } from './unpack.ts'
import type { WordElement } from './wordText.ts'
import { readMarkup } from './readMarkup.ts'
import { onOneLine } from './tableText.ts'
import { packPlainly } from './unpack.ts'
import { UnreadableFile } from './unreadableFile.ts'
import { textOfWord } from './wordText.ts'

const PROPERTIES: Record<string, keyof DocumentMetadata> = {
  'dc:title': 'title',
  'dc:creator': 'author',
  'dc:subject': 'subject',
  'cp:keywords': 'keywords',
  'dcterms:created': 'createdDate',
  'dcterms:modified': 'modifiedDate',
  'meta:creation-date': 'createdDate',
  'dc:date': 'modifiedDate',
}

function readProperties(properties: Uint8Array | undefined): DocumentMetadata | undefined {
  if (!properties)
    return undefined
  const found: Record<string, string> = {}
  let current: string | undefined
  readMarkup(properties, {
    open: name => current = PROPERTIES[name],
    close: () => current = undefined,
    text: text => current && (found[current] = (found[current] ?? '') + text),
  })
  const { keywords, ...texts } = Object.fromEntries(Object.entries(found).flatMap(([key, text]) => text.trim() ? [[key, text.trim()]] : []))
  return { ...texts, ...keywords && { keywords: keywords.split(/[,;]/).map(word => word.trim()).filter(Boolean) } }
}

export async function readWordDocument(files: ArchiveFiles): Promise<ReadDocument> {
  const { default: mammoth } = await import('mammoth')
  const archive = packPlainly(files)
  let text = ''
  // Its own way to a text loses the columns of tables.
  const transformDocument = (document: WordElement) => {
    text = textOfWord(document)
    return { ...document, children: [] }
  }
  // Its form for browsers takes the one, that for Node the other.
  await mammoth.convertToHtml({ arrayBuffer: archive.buffer, buffer: archive } as unknown as { buffer: Buffer }, { transformDocument }).catch((error) => {
    throw new UnreadableFile('damaged', { cause: error })
  })
  return { metadata: readProperties(files['docProps/core.xml']), pieces: [{ content: text.replace(/\n{3,}/g, '\n\n') }] }
}

const slideNumber = (path: string) => Number(/^ppt\/slides\/slide(\d+)\.xml$/.exec(path)?.[1])

function readSlide(slide: Uint8Array, position: number): string {
  let text = `\n---\nSlide ${position}\n`
  let isText = false
  readMarkup(slide, {
    open(name) {
      isText = name === 'a:t'
      text += name === 'a:p' || name === 'a:br' ? '\n' : ''
    },
    close: () => isText = false,
    text: piece => text += isText ? piece : '',
  })
  return text
}

export function readPresentation(files: ArchiveFiles): ReadDocument {
  const slides = Object.keys(files).filter(slideNumber).sort((a, b) => slideNumber(a) - slideNumber(b))
  return {
    metadata: readProperties(files['docProps/core.xml']),
    pieces: slides.map((path, index) => ({ content: readSlide(files[path]!, index + 1), pageNumber: index + 1, totalPages: slides.length })),
  }
}

/** Texts and presentations of the OpenDocument kind; their spreadsheets are read as other spreadsheets are. */
export function readOpenDocument(files: ArchiveFiles): ReadDocument {
  const lines: string[] = []
  /** Of the paragraph or row that is being read: cutting in all of a long text takes minutes. */
  let text = ''
  let slides = 0
  let paragraphs = 0
  let rows = 0
  const cells: { start: number, columns: number }[] = []
  readMarkup(files['content.xml']!, {
    open(name, attributes) {
      if (name === 'text:p' || name === 'text:h')
        paragraphs++
      else if (name === 'table:table-row')
        rows++
      else if (name === 'draw:page')
        text += `\n---\nSlide ${++slides}\n`
      else if (name === 'text:tab')
        text += '\t'
      else if (name === 'text:line-break')
        text += '\n'
      else if (name === 'text:s')
        text += ' '.repeat(Math.min(Number(attributes['text:c']) || 1, 100))
      else if (name === 'table:table-cell' || name === 'table:covered-table-cell')
        cells.push({ start: text.length, columns: Math.min(Number(attributes['table:number-columns-repeated']) || 1, 100) })
    },
    close(name) {
      if (name === 'text:p' || name === 'text:h') {
        paragraphs--
        text += '\n'
      }
      else if (name === 'table:table-cell' || name === 'table:covered-table-cell') {
        const { start, columns } = cells.pop()!
        text = text.slice(0, start) + `${onOneLine(text.slice(start))}\t`.repeat(columns)
      }
      else if (name === 'table:table-row') {
        rows--
        text = `${text.trimEnd()}\n`
      }
      if (rows === 0) {
        lines.push(text)
        text = ''
      }
    },
    text: piece => text += paragraphs > 0 ? piece : '',
  })
  return { metadata: readProperties(files['meta.xml']), pieces: [{ content: lines.join('') + text }] }
}
