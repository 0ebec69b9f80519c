import type { DocumentMetadata, ReadDocument } from './documentReader.ts'
import type { ArchiveFiles } from './unpack.ts'
import type { WordDocument } from './wordText.ts'
import { readMarkup } from './readMarkup.ts'
import { noteInText, onOneLine } from './tableText.ts'
import { packPlainly } from './unpack.ts'
import { UnreadableFile } from './unreadableFile.ts'
import { textOfWord } from './wordText.ts'

const NOTES_HEADING = 'Notes:\n'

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
  const transformDocument = (document: WordDocument) => {
    text = textOfWord(document, document.notes)
    return { ...document, children: [] }
  }
  // Its form for browsers takes the one, that for Node the other.
  await mammoth.convertToHtml({ arrayBuffer: archive.buffer, buffer: archive } as unknown as { buffer: Buffer }, { transformDocument }).catch((error) => {
    throw new UnreadableFile('damaged', { cause: error })
  })
  return { metadata: readProperties(files['docProps/core.xml']), pieces: [{ content: text.replace(/\n{3,}/g, '\n\n') }] }
}

const slideNumber = (path: string) => Number(/^ppt\/slides\/slide(\d+)\.xml$/.exec(path)?.[1])

/** What is read of a presentation. */
export const isPresentationText = (path: string): boolean => slideNumber(path) > 0 || path.startsWith('ppt/notesSlides/') || path === 'docProps/core.xml'

/** A page of notes also has the number of its slide, a date and the like, in placeholders of their own. */
function textOfSlide(slide: Uint8Array, isNotesPage = false): string {
  let text = ''
  let isText = false
  let isWanted = true
  readMarkup(slide, {
    open(name, { type }) {
      if (name === 'p:sp')
        isWanted = true
      else if (name === 'p:ph' && isNotesPage)
        isWanted = type === 'body'
      isText = name === 'a:t' && isWanted
      text += isWanted && (name === 'a:p' || name === 'a:br') ? '\n' : ''
    },
    close: () => isText = false,
    text: piece => text += isText ? piece : '',
  })
  return text
}

/** What the speaker wants to say, by the file name of the slide: notes are numbered in an order of their own. */
function readSpeakerNotes(files: ArchiveFiles): Map<string, string> {
  const notes = new Map<string, string>()
  for (const [path, relations] of Object.entries(files)) {
    const page = files[path.replace(/_rels\/(.+)\.rels$/, '$1')]
    if (!path.endsWith('.rels') || !page)
      continue
    const text = textOfSlide(page, true).trim()
    readMarkup(relations, {
      open: (_, { Type = '', Target = '' }) => text && Type.endsWith('/slide') && notes.set(Target.split('/').at(-1)!, `\n${NOTES_HEADING}${text}`),
      text: () => {},
    })
  }
  return notes
}

export function readPresentation(files: ArchiveFiles): ReadDocument {
  const slides = Object.keys(files).filter(slideNumber).sort((a, b) => slideNumber(a) - slideNumber(b))
  const notes = readSpeakerNotes(files)
  return {
    metadata: readProperties(files['docProps/core.xml']),
    pieces: slides.map((path, index) => ({
      content: `\n---\nSlide ${index + 1}\n${textOfSlide(files[path]!)}${notes.get(path.split('/').at(-1)!) ?? ''}`,
      pageNumber: index + 1,
      totalPages: slides.length,
    })),
  }
}

/** What was deleted while changes were tracked, what somebody remarked, the numbers of notes, which stand in the text themselves, and those of pages, which slides have as "<number>". */
const NOT_IN_TEXT = new Set(['text:tracked-changes', 'office:annotation', 'text:note-citation', 'text:page-number'])

/** Texts and presentations of the OpenDocument kind; their spreadsheets are read as other spreadsheets are. */
export function readOpenDocument(files: ArchiveFiles): ReadDocument {
  const lines: string[] = []
  /** Of the paragraph or row that is being read: cutting in all of a long text takes minutes. */
  let text = ''
  let slides = 0
  let paragraphs = 0
  let rows = 0
  let noteStart = 0
  /** Waits for the first words of a speaker's notes: most slides have an empty page for them. */
  let heading = ''
  const cells: { start: number, columns: number }[] = []
  readMarkup(files['content.xml']!, {
    open(name, attributes) {
      if (name === 'text:p' || name === 'text:h')
        paragraphs++
      else if (name === 'table:table-row')
        rows++
      else if (name === 'draw:page')
        text += `\n---\nSlide ${++slides}\n`
      else if (name === 'presentation:notes')
        heading = NOTES_HEADING
      else if (name === 'text:note-body')
        noteStart = text.length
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
      else if (name === 'presentation:notes') {
        heading = ''
      }
      else if (name === 'text:note-body') {
        text = text.slice(0, noteStart) + noteInText(text.slice(noteStart))
      }
      else if (name === 'table:table-cell' || name === 'table:covered-table-cell') {
        const { start, columns } = cells.pop()!
        text = text.slice(0, start) + `${onOneLine(text.slice(start))}\t`.repeat(columns)
      }
      else if (name === 'table:table-row') {
        rows--
        text = `${text.trimEnd()}\n`
      }
      if (rows === 0 && paragraphs === 0) {
        lines.push(text)
        text = ''
      }
    },
    text(piece) {
      if (paragraphs === 0)
        return
      text += heading + piece
      heading = ''
    },
    skipped: NOT_IN_TEXT,
  })
  return { metadata: readProperties(files['meta.xml']), pieces: [{ content: lines.join('') + text }] }
}
