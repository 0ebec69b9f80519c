import type { OfficeContentNode, OfficeError, OfficeMetadata } from 'officeparser/slim'
import type { DocumentMetadata, ReadDocument, TextPiece } from '../documentReader.ts'
import type { ArchiveFiles } from '../unpack.ts'
import type { PageHeader } from './pageHeaders.ts'
import { parseOffice } from 'officeparser/slim'
import { packPlainly } from '../unpack.ts'
import { UnreadableFile } from '../unreadableFile.ts'
import { chartTable } from './chartTable.ts'
import { prepareMarkup } from './markup/prepareMarkup.ts'
import { textOfAll, textOfDocument, textOfNote, tidy } from './officeText.ts'
import { addHeaders, PAGE_COUNT, PAGE_NUMBER } from './pageHeaders.ts'

/** The package has no text for charts, or one long list of all that stands in them. */
function writeCharts(nodes: OfficeContentNode[] = [], texts: Map<string, string>): void {
  for (const node of nodes) {
    if (node.type === 'chart')
      node.text = texts.get(node.metadata!.attachmentName) ?? node.text
    for (const inner of [node.children, node.notes, node.comments])
      writeCharts(inner, texts)
  }
}

function markPageNumbers(node: OfficeContentNode): OfficeContentNode {
  return node.type === 'text' && node.metadata?.field
    ? { ...node, text: node.metadata.field === 'page' ? PAGE_NUMBER : PAGE_COUNT + node.text, metadata: undefined }
    : { ...node, children: node.children?.map(markPageNumbers) } as OfficeContentNode
}

function readHeaders(headers: OfficeContentNode[] = []): PageHeader[] {
  return headers.flatMap(header =>
    header.type !== 'header' || header.metadata?.hidden ? [] : [{ text: textOfAll(header.children?.map(markPageNumbers)), section: header.metadata?.section }],
  )
}

type Slide = Extract<OfficeContentNode, { type: 'slide' }>
/** Empty slides are left out, but count. */
const numberOf = ({ metadata }: Slide) => metadata!.slideNumber

function readSlide(slide: Slide, totalPages: number): TextPiece {
  const { metadata, children, notes, comments = [] } = slide
  const pageNumber = numberOf(slide)
  const shown = [textOfAll(children), ...comments.map(comment => textOfNote(comment).trim())].join('\n')
  const said = tidy(textOfAll(notes), '\n')
  // A slide that is a picture counts as a page without text.
  const isEmpty = !shown.trim() && !said
  return {
    content: isEmpty ? '' : `\n---\nSlide ${pageNumber}${metadata?.hidden ? ' (hidden)' : ''}\n${tidy(shown, '\n')}\n${said && `Notes:\n${said}\n`}`,
    pageNumber,
    totalPages,
  }
}

function describe({ title, author, subject, keywords, created, modified }: OfficeMetadata): DocumentMetadata {
  const dateOf = (date: Date | undefined) => date && !Number.isNaN(date.getTime()) ? date.toISOString() : undefined
  return {
    title,
    author,
    subject,
    keywords: keywords?.split(/[,;]/).map(word => word.trim()).filter(Boolean),
    createdDate: dateOf(created),
    modifiedDate: dateOf(modified),
  }
}

export type OfficeFileType = 'docx' | 'pptx' | 'odt' | 'odp' | 'epub'

/** Tables and other files that lie in a text or on a slide, and the kinds of charts that the package does not know. Files in ".bin" are formulas, and what add-ins hide. */
const OBJECT = /"[^"]*(?:embeddings\/|charts\/(?=chartEx))([^"]+)(?<!\.bin)"/g

function nameObjects(files: ArchiveFiles): TextPiece[] {
  const lists = Object.keys(files).filter(path => /^(?:word\/_rels\/document|ppt\/slides\/_rels\/slide)[^/]*\.xml\.rels$/.test(path))
  const names = lists.flatMap(path => Array.from(new TextDecoder().decode(files[path]).matchAll(OBJECT), ([, name]) => name!))
  return names.map(filePath => ({ content: '', filePath, isUnreadable: true }))
}

/** Texts, slides and books, with their formulas, the numbers of their clauses, and what stands in their diagrams and charts. */
export async function readOfficeFile(files: ArchiveFiles, fileType: OfficeFileType): Promise<ReadDocument> {
  const archive = packPlainly(prepareMarkup(files))
  const parse = (isWhole: boolean) => parseOffice(archive.buffer, {
    fileType,
    ignoreHeadersAndFooters: !isWhole || (fileType !== 'docx' && fileType !== 'odt'),
    ignoreSlideMasters: true,
    // These are charts alone: pictures have been left out before.
    extractAttachments: isWhole && fileType !== 'epub',
    allowRemoteAssets: false,
  })
  // A damaged page header or a chart with millions of values must not keep the text from being read.
  const { content, auxiliary, attachments, metadata } = await parse(true).catch(() => parse(false)).catch((error: OfficeError) => {
    throw new UnreadableFile((error.officeIssue?.code ?? '').startsWith('PASSWORD') ? 'protected' : 'damaged', { cause: error })
  })
  writeCharts(content, new Map(attachments.flatMap(({ name, chartData }) => chartData ? [[name, chartTable(chartData)]] : [])))
  const slides = content.filter(node => node.type === 'slide')
  const pieces = slides.length > 0
    ? slides.map(slide => readSlide(slide, numberOf(slides.at(-1)!)))
    : [{ content: addHeaders(tidy(textOfDocument(content), '\n\n'), readHeaders(auxiliary?.headers)) }]
  return { metadata: describe(metadata), pieces: [...pieces, ...nameObjects(files)] }
}
