import type { SourceFile } from '#shared/channels/knowledgeSources.ts'
import type { TextPiece } from '#ui/context/reading/documentReader.ts'
import type { KnowledgeStackConversation, KnowledgeStackFile, KnowledgeStackItemStatus, KnowledgeStackNote, KnowledgeStackWebLink, KnowledgeStackYouTubeLink } from '#ui/data/schema/knowledgeRecords.ts'
import { createFileDataFilter } from '#ui/context/reading/createFileDataFilter.ts'
import { streamAttachmentFileContents } from '#ui/context/reading/streamFileContents.ts'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { Result } from '#ui/core/result.ts'
import { fetchYouTubeLinkInfo } from '#ui/webdata/reading/desktopReader.ts'
import { exportConversationAsMarkdown } from './conversationSources.ts'
import { fetchStackFile, fetchStackFileInfo, isFileStitchable, resolveFileSourcePath, streamStackFile } from './stackFiles.ts'

interface ItemData {
  file: KnowledgeStackFile
  note: KnowledgeStackNote
  youTubeLink: KnowledgeStackYouTubeLink
  webLink: KnowledgeStackWebLink
  conversation: KnowledgeStackConversation
}
export type ComposeItemType = keyof ItemData
/** One source on its way into a stack. */
export type ComposeItem = { [Type in ComposeItemType]: { id: string, type: Type, data: ItemData[Type], processingStatus: KnowledgeStackItemStatus } }[ComposeItemType]

async function decode(data: string | Uint8Array): Promise<string> {
  if (typeof data === 'string')
    return data
  const { encodingOf } = await import('#shared/web/encodingOf.ts')
  return new TextDecoder(encodingOf(data)).decode(data)
}

async function readCachedText(storagePath: string, name: string): Promise<string> {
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

/** A text as it stands, or the text of a document piece by piece: a page, a sheet. */
async function* streamFile(file: KnowledgeStackFile, { signal, streamingThresholdBytes = 0, lastCompletedPage = 0 }: StreamOptions): AsyncGenerator<TextPiece> {
  const source = { ...resolveFileSourcePath(file), name: file.name }
  const size = file.size ?? 0
  const withoutFileData = createFileDataFilter()
  if (isRunningAsApp && streamingThresholdBytes > 0 && (size >= streamingThresholdBytes || size === 0)) {
    const info = await fetchStackFileInfo(source)
    if (!info.isBinary && info.size >= streamingThresholdBytes) {
      for await (const content of streamStackFile(source, signal))
        yield { content: withoutFileData(content) }
      return
    }
  }
  const answer = await fetchStackFile(source)
  if (!answer.isBinary || isFileStitchable(file.name, answer.mimeType)) {
    yield { content: withoutFileData(await decode(answer.data)) }
    return
  }
  for await (const { contentStream } of streamAttachmentFileContents([convertibleFile(answer, file)], { pdfStartPage: lastCompletedPage ? lastCompletedPage + 1 : undefined, signal }))
    yield* contentStream
}

export interface StreamOptions { signal?: AbortSignal, streamingThresholdBytes?: number, lastCompletedPage?: number }

export async function* streamItemContent(item: ComposeItem, options: StreamOptions = {}): AsyncGenerator<TextPiece> {
  if (item.type === 'file')
    yield* streamFile(item.data, options)
  else
    yield { content: await readItemContent(item, options.signal) }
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
      return readCachedText(storagePath, title || 'web-link')
    }
    case 'conversation':
      return (await exportConversationAsMarkdown(item.data.conversationId, item.data.branchMode)).content
    default:
      throw new Error(`Unknown content type: ${(item as { type: string }).type}`)
  }
}
