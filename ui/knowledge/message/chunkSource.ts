/*
 * Turns a chunk kept with a reply into what a reader sees of its origin: an icon, a short label
 * and the folder it came through. Stored metadata may lack fields or hold values of other types,
 * so texts are picked by firstText and put together by joined, which leaves out missing parts. A
 * label that would end up empty gets a general name instead.
 */
import type { FoundChunk } from '../retrieval/foundChunk.ts'
import { t } from '#ui/core/i18n/i18n.ts'

/** A chunk as a reply's record keeps it. Records of other makers leave out much. */
export type StoredChunk = Partial<Omit<FoundChunk, 'metadata'>> & { metadata?: Partial<FoundChunk['metadata']> & { chunkId?: string } }

const SEPARATOR = ' • '

const ICONS: Record<string, string> = {
  file: 'tabler:file',
  note: 'tabler:notes',
  youTubeLink: 'tabler:brand-youtube',
  webLink: 'tabler:globe',
  conversation: 'tabler:messages',
  conversationProject: 'tabler:folders',
}

/**
 * Takes the first value that is a string with more than white space, trimmed; numbers and null are
 * passed over.
 */
function firstText(...values: unknown[]): string | undefined {
  return values.find((value): value is string => typeof value === 'string' && value.trim() !== '')?.trim()
}
const joined = (...parts: (string | undefined)[]): string => parts.filter(Boolean).join(SEPARATOR)
/**
 * Accepts both kinds of slashes: C:\docs\a.pdf gives a.pdf. A path that ends in a slash has an
 * empty last part and is returned whole.
 */
const lastSegment = (path: string | undefined): string | undefined => path && (path.replaceAll('\\', '/').split('/').at(-1) || path)

function kindOf({ metadata }: StoredChunk): string | undefined {
  return metadata?.documentType ?? firstText(metadata?.documentMetadata?.sourceType)
}

/**
 * A kind that is missing or has no entry gets the general text icon.
 */
export const getChunkSourceIcon = (chunk: StoredChunk): string => ICONS[kindOf(chunk) ?? ''] ?? 'tabler:file-text'

/** Where a chunk comes from, in as few words as it can be found again by. */
export function getChunkSourceLabel({ metadata = {} }: StoredChunk): string {
  const of = metadata.documentMetadata ?? {}
  const is = (kind: string) => metadata.documentType === kind || of.sourceType === kind
  if (metadata.documentType === 'youTubeLink') {
    const title = firstText(of.youTubeTitle)
    return title ? `${title} (YT)` : 'YouTube'
  }
  if (is('webLink'))
    return joined(firstText(of.webLinkTitle, of.title), firstText(of.webLinkUrl, of.url, of.filePath)) || t('knowledgeStack.sources.website')
  if (is('conversation'))
    return joined(firstText(of.conversationTitle, of.title), firstText(of.projectName, of.projectPath)) || t('knowledgeStack.sources.conversation')
  const note = firstText(of.noteTitle)
  if (note)
    return note
  // The place within a document is the chunk's own.
  const { lineNumber, pageNumber, printedPage } = { ...of, ...metadata.chunkMetadata } as { lineNumber?: number, pageNumber?: number, printedPage?: string }
  // Where a page has a printed label as well as a number, such as iv on page 6, both are shown. A
  // printed label without a number is not used.
  const page = printedPage && pageNumber ? t('noted', { text: printedPage, note: pageNumber }) : pageNumber
  // The path in the chunk's own metadata names a file inside the source, so it stands after the
  // source's name.
  const packedFile = lastSegment(firstText(metadata.chunkMetadata?.filePath))
  // A line number wins over a page; 0 counts as missing for both.
  const place = lineNumber ? t('knowledgeStack.sources.line', { number: lineNumber }) : page ? t('knowledgeStack.sources.page', { number: page }) : undefined
  return joined(firstText(of.fileName) ?? lastSegment(firstText(of.filePath)), packedFile, place) || t('knowledgeStack.sources.unknownSource')
}

/** The folder through which a file came into its stack. */
export function getChunkSourceFolder({ metadata }: StoredChunk): { name: string, path: string } | undefined {
  const path = firstText(metadata?.documentMetadata?.sourceFolder)
  // Slashes at the end are cut for the name alone, or /home/docs/ would not become docs. The path
  // stays as stored, apart from the trimming.
  return path ? { name: lastSegment(path.replace(/[\\/]+$/, ''))!, path } : undefined
}
