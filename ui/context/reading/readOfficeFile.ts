import type { OfficeContentNode, OfficeError, OfficeMetadata } from 'officeparser/slim'
import type { DocumentMetadata, ReadDocument } from './documentReader.ts'
import type { ArchiveFiles } from './unpack.ts'
import { hex as findDingbat } from 'dingbat-to-unicode'
import { parseOffice } from 'officeparser/slim'
import { commentInText, noteInText, onOneLine } from './tableText.ts'
import { packPlainly } from './unpack.ts'
import { UnreadableFile } from './unreadableFile.ts'

/** Word keeps ticked boxes and arrows as places in a font of symbols. In fonts with letters the place is the letter's code. */
function nameSymbol(symbol: string): string {
  const valueOf = (name: string) => new RegExp(`w:${name}="([^"]*)"`).exec(symbol)?.[1] ?? ''
  const [font, place] = [valueOf('font'), valueOf('char')]
  const sign = findDingbat(font, place)?.string ?? findDingbat(font, place.replace(/^F0/i, ''))?.string
  return `<w:t>${sign ?? (/^(?!F0)[\dA-F]{4}$/i.test(place) ? `&#x${place};` : '')}</w:t>`
}

const textIn = (markup: string) => Array.from(markup.matchAll(/<w:t(?: [^<>]*)?>([^<]*)/g), ([, text]) => text).join('')

/** Above Japanese words Word writes how they are read: "漢(かん)". */
const nameReading = (_: string, reading: string, word: string) => `<w:t>${textIn(word)}(${textIn(reading)})</w:t>`

/** Makes plain text of Word's symbols and readings, which the package passes over, and takes the readings out of books, where it would add them to the word. */
function writeSymbols(files: ArchiveFiles): ArchiveFiles {
  return Object.fromEntries(Object.entries(files).map(([path, bytes]) => {
    const text = /^word\/[^/]+\.xml$|\.x?html?$/.test(path) ? new TextDecoder().decode(bytes) : ''
    const whole = text.replace(/<w:sym [^<>]*\/>/g, nameSymbol).replace(/<w:ruby>([\s\S]*?)<w:rubyBase>([\s\S]*?)<\/w:ruby>/g, nameReading).replace(/<(rt|rp)\b[^<>]*>[^<]*<\/\1>/g, '')
    return [path, whole === text ? bytes : new TextEncoder().encode(whole)]
  }))
}

/** Each value stays in its column, also beside cells that reach over several columns or rows. */
function textOfRow({ children = [] }: OfficeContentNode): string {
  const cells: string[] = []
  for (const cell of children)
    cells[(cell.type === 'cell' ? cell.metadata?.col : undefined) ?? cells.length] = onOneLine(textOfAll(cell.children))
  return `${Array.from(cells, cell => cell ?? '').join('\t').trimEnd()}\n`
}

const textOfAll = (nodes: OfficeContentNode[] = []): string => nodes.map(textOf).join('')

const textOfNote = ({ type, metadata, children }: OfficeContentNode): string => type === 'comment' ? commentInText(textOfAll(children), metadata?.author) : noteInText(textOfAll(children))

/** Paragraphs with a blank line between them, entries of lists and rows of tables with one line for each. */
function textOf(node: OfficeContentNode): string {
  const { type, metadata, children, notes = [], comments = [] } = node
  if (type === 'row')
    return textOfRow(node)
  const said = [...notes, ...comments].map(textOfNote).join('')
  const text = (children?.length ? textOfAll(children) : node.text ?? '') + said
  switch (type) {
    case 'image': return said
    case 'break': return /^(?:textWrapping|carriageReturn|page|column)$/.test(metadata?.breakType ?? '') ? '\n' : ''
    case 'code': return metadata?.math ? `$${text}$` : `\n${text}\n\n`
    case 'list': {
      const { indentation = 0, marker, listType, itemIndex = 0 } = metadata ?? {}
      const shownMarker = marker ?? (listType === 'ordered' ? `${itemIndex + 1}.` : '-')
      return `${'  '.repeat(indentation)}${shownMarker && `${shownMarker} `}${text.trim()}\n`
    }
    case 'table': return `\n${text}\n`
    // Slides have their own number as a text.
    case 'text': return metadata?.field ? '' : text
    default: return `\n${text}\n\n`
  }
}

function describe({ title, author, subject, keywords, created, modified }: OfficeMetadata): DocumentMetadata {
  const dateOf = (date: Date | undefined) => date && !Number.isNaN(date.getTime()) ? date.toISOString() : undefined
  return { title, author, subject, keywords: keywords?.split(/[,;]/).map(word => word.trim()).filter(Boolean), createdDate: dateOf(created), modifiedDate: dateOf(modified) }
}

export type OfficeFileType = 'docx' | 'pptx' | 'odt' | 'odp' | 'epub'

/** Texts, slides and books, with their formulas, the numbers of their clauses, and what stands in their diagrams. */
export async function readOfficeFile(files: ArchiveFiles, fileType: OfficeFileType): Promise<ReadDocument> {
  const archive = packPlainly(writeSymbols(files))
  const { content, metadata } = await parseOffice(archive.buffer, { fileType, ignoreHeadersAndFooters: true, ignoreSlideMasters: true, allowRemoteAssets: false }).catch((error: OfficeError) => {
    throw new UnreadableFile((error.officeIssue?.code ?? '').startsWith('PASSWORD') ? 'protected' : 'damaged', { cause: error })
  })
  const slides = content.filter(({ type }) => type === 'slide')
  const tidy = (text: string, gap: string) => text.replace(/\n{2,}/g, gap).trim()
  return {
    metadata: describe(metadata),
    pieces: slides.length === 0
      ? [{ content: tidy(textOfAll(content), '\n\n') }]
      : slides.map(({ children, notes, comments = [] }, index) => {
          const shown = [textOfAll(children), ...comments.map(comment => textOfNote(comment).trim())].join('\n')
          const said = tidy(textOfAll(notes), '\n')
          return { content: `\n---\nSlide ${index + 1}\n${tidy(shown, '\n')}\n${said && `Notes:\n${said}\n`}`, pageNumber: index + 1, totalPages: slides.length }
        }),
  }
}
