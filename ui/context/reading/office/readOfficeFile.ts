import type { OfficeContentNode, OfficeError, OfficeMetadata } from 'officeparser/slim'
import type { DocumentMetadata, ReadDocument } from '../documentReader.ts'
import type { ArchiveFiles } from '../unpack.ts'
import { parseOffice } from 'officeparser/slim'
import { commentInText, noteInText, onOneLine } from '../tableText.ts'
import { packPlainly } from '../unpack.ts'
import { UnreadableFile } from '../unreadableFile.ts'
import { prepareMarkup } from './markup/prepareMarkup.ts'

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
  const archive = packPlainly(prepareMarkup(files))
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
