import type { SourceFile, SourceFileInfo } from '#shared/channels/knowledgeSources.ts'
import type { TextPiece } from '#ui/context/reading/documentReader.ts'
import type { KnowledgeStackConversation, KnowledgeStackFile, KnowledgeStackItemStatus, KnowledgeStackNote, KnowledgeStackWebLink, KnowledgeStackYouTubeLink } from '#ui/data/schema/knowledgeRecords.ts'
import type { SourceOfFile } from './stackFiles.ts'
import { hasText, isWebPage } from '#ui/context/reading/documentReader.ts'
import { HEAD_LENGTH, kindOf } from '#ui/context/reading/fileKind.ts'
import { createFileDataFilter } from '#ui/context/reading/shortening/createFileDataFilter.ts'
import { streamAttachmentFileContents } from '#ui/context/reading/streamFileContents.ts'
import { UnreadableFile } from '#ui/context/reading/unreadableFile.ts'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { Result } from '#ui/core/result.ts'
import { fetchYouTubeLinkInfo } from '#ui/webdata/reading/desktopReader.ts'
import { exportConversationAsMarkdown } from './conversationSources.ts'
import { withoutPrivateKeys, withWholeKeys } from './privateKeys.ts'
import { fetchStackFile, fetchStackFileInfo, isFileStitchable, resolveFileSourcePath, streamStackFile, streamStackText } from './stackFiles.ts'

interface ItemData {
  file: KnowledgeStackFile
  note: KnowledgeStackNote
  youTubeLink: KnowledgeStackYouTubeLink
  webLink: KnowledgeStackWebLink
  conversation: KnowledgeStackConversation
}
export type ComposeItemType = keyof ItemData
/** One source on its way into a stack. */
export type ComposeItem = {
  [Type in ComposeItemType]: { id: string, type: Type, data: ItemData[Type], processingStatus: KnowledgeStackItemStatus }
}[ComposeItemType]

/** Only PDFs can be read from a later page on. */
export const isResumable = ({ type, data }: ComposeItem): boolean => type === 'file' && /pdf$/i.test(data.type || data.name)

async function decode(data: string | Uint8Array): Promise<string> {
  if (typeof data === 'string')
    return data
  const { decoderFor } = await import('#shared/web/encodingOf.ts')
  return decoderFor(data).decode(data)
}

export async function readCachedText(storagePath: string, name: string): Promise<string> {
  return decode((await fetchStackFile({ path: storagePath, loadMode: 'static', name })).data)
}

async function readVideo({ title, url, storagePath }: KnowledgeStackYouTubeLink, signal?: AbortSignal): Promise<string> {
  const cached = storagePath ? await Result.from(() => readCachedText(storagePath, title)) : undefined
  if (cached?.isOk)
    return cached.value
  const [video] = (await fetchYouTubeLinkInfo([url], signal)).unwrap()
  if (!video?.transcript?.length)
    throw new Error(t('knowledgeStack.problems.noTranscript', { title }))
  return `${title}\n\n${video.transcript.map(({ text }) => text).join(' ')}`
}

function convertibleFile({ data, mimeType }: SourceFile, { name, type }: KnowledgeStackFile): File {
  const bytes = typeof data === 'string' ? Uint8Array.fromBase64(data) : data
  return new File([bytes as BlobPart], name, { type: mimeType || type || 'application/octet-stream' })
}

/** No page holds more in one piece. */
const MAX_FILE_SIZE = 2 ** 31

/** A film or a disk image is known by its beginning, and not read to the end: a folder of them would fill the memory. */
async function fetchLargeDocument(source: SourceOfFile, { mimeType: type, size }: SourceFileInfo, signal?: AbortSignal): Promise<File> {
  const pieces: Blob[] = []
  for await (const piece of streamStackFile(source, signal)) {
    const kind = pieces.length ? undefined : kindOf(piece.subarray(0, HEAD_LENGTH))
    if (kind === 'picture' || kind === 'media')
      throw new UnreadableFile('noText')
    if (kind === 'text')
      await (await import('#ui/context/reading/readPlainText.ts')).decodeText(piece)
    if (size >= MAX_FILE_SIZE)
      throw new UnreadableFile('tooLarge')
    // The browser keeps blobs on the disk when they are many.
    pieces.push(new Blob([piece]))
  }
  signal?.throwIfAborted()
  return new File(pieces, source.name, { type })
}

/** In a web page a word may be in parts, as "HbA<sub>1c</sub>". Search would not find it. */
const withWholeWords = (text: string): string => text.replace(/<\/?sub>/g, '')

/** The text of a document piece by piece: a page, a sheet. An archive names each of its files, also when none of them can be read. */
async function* streamDocument(document: File, { signal, lastCompletedPage }: StreamOptions): AsyncGenerator<TextPiece> {
  let [isArchive, isRead, isLacking] = [false, false, false]
  for await (const { contentStream } of streamAttachmentFileContents([document], {
    pdfStartPage: lastCompletedPage ? lastCompletedPage + 1 : undefined,
    signal,
  })) {
    for await (const piece of contentStream) {
      isArchive ||= piece.filePath !== undefined
      isRead ||= hasText(piece)
      // Pictures need no text; a scan or a locked document should have one.
      isLacking ||= piece.isUnreadable === true || piece.pageNumber !== undefined
      yield isWebPage(piece.filePath ?? document.name) ? { ...piece, content: withWholeWords(piece.content) } : piece
    }
  }
  if (isArchive && !isRead)
    throw new UnreadableFile(isLacking ? 'noneReadable' : 'noText')
}

/** Files that hold far more than people see of them: web pages, contacts, appointments, notebooks and transcripts. */
const isShortened = (name: string, size: number): boolean => isWebPage(name, size) || /\.(?:vcf|ics|ipynb|vtt)$/i.test(name)

/** A text as it stands, or that of a document or web page. What is large comes in pieces. */
async function* streamFile(file: KnowledgeStackFile, options: StreamOptions): AsyncGenerator<TextPiece> {
  const { signal, streamingThresholdBytes = 0 } = options
  const source = { ...resolveFileSourcePath(file), name: file.name }
  const size = file.size ?? 0
  const withoutFileData = createFileDataFilter()
  if (isRunningAsApp && streamingThresholdBytes > 0 && (size >= streamingThresholdBytes || size === 0)) {
    const info = await fetchStackFileInfo(source)
    const isLarge = info.size >= streamingThresholdBytes
    const isPage = isShortened(file.name, info.size)
    if (isLarge && !info.isBinary && !isPage) {
      for await (const content of withWholeKeys(streamStackText(source, signal)))
        yield { content: withoutFileData(content) }
      return
    }
    // By its name, such a film may also be a program.
    if (isLarge && (isPage || info.mimeType === 'video/mp2t' || !isFileStitchable(file.name, info.mimeType)))
      return yield* streamDocument(await fetchLargeDocument(source, info, signal), options)
  }
  const answer = await fetchStackFile(source)
  if (!isShortened(file.name, answer.data.length) && (!answer.isBinary || isFileStitchable(file.name, answer.mimeType)))
    yield { content: withoutFileData(await decode(answer.data)) }
  else
    yield* streamDocument(convertibleFile(answer, file), options)
}

export interface StreamOptions { signal?: AbortSignal, streamingThresholdBytes?: number, lastCompletedPage?: number }

/** The text of a source as it goes to the embedding service, which gets no private keys. */
export async function* streamItemContent(item: ComposeItem, options: StreamOptions = {}): AsyncGenerator<TextPiece> {
  if (item.type !== 'file')
    return yield { content: await readItemContent(item, options.signal) }
  for await (const piece of streamFile(item.data, options))
    yield { ...piece, content: withoutPrivateKeys(piece.content) }
}

export async function readItemContent(item: ComposeItem, signal?: AbortSignal): Promise<string> {
  switch (item.type) {
    case 'file': {
      const pieces = await Array.fromAsync(streamFile(item.data, { signal }))
      return pieces.map(({ content }) => content).join('\n')
    }
    case 'note':
      return `${item.data.title}\n\n${item.data.content}`
    case 'youTubeLink':
      return readVideo(item.data, signal)
    case 'webLink': {
      const { title, url, storagePath } = item.data
      if (!storagePath)
        throw new Error(`Missing cached content for web link: ${title || url}`)
      return withWholeWords(await readCachedText(storagePath, title || 'web-link'))
    }
    case 'conversation':
      return (await exportConversationAsMarkdown(item.data.conversationId, item.data.branchMode)).content
    default:
      throw new Error(`Unknown content type: ${(item as { type: string }).type}`)
  }
}
