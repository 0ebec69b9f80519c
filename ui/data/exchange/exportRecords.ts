import type { MessagePart, MessageVisibility } from '#ui/data/schema/messageParts.ts'
import type { ResponseMetricsInfo, StoredTextContent } from '#ui/data/schema/messageRecords.ts'
import type { AttachmentRow, ConversationTextMessageRow } from '#ui/data/schema/schema.ts'
import type { AttachmentReference } from '#ui/data/schema/selections.ts'
import type { ConversationBundle } from './conversationBundle.ts'
import { MACHINE_PATHS } from '#shared/channels/knowledgeArchives.ts'

/** Of the archives that this program writes. One that begins with a higher number may mean something else by the same words. */
export const ARCHIVE_VERSION = '1.0.0'

export interface AttachmentGroups {
  documents: ExportedAttachment[]
  images: ExportedAttachment[]
  webpages: ExportedAttachment[]
  youTubeLinks: ExportedAttachment[]
}
export type ExportedAttachment = AttachmentRow & { isSelected: boolean }

/** What the replies of a coding agent consist of, who has spoken, what the program itself has asked a crew, and what a reply cites by numbers. */
const MESSAGE_EXTRAS = ['agentModeData', 'personaContext', 'hiddenFromCrewContext', 'sources'] as const

/** A message as export files hold it. With `branches` it carries everything that follows it. */
export interface ExportedMessage {
  role: string
  modelName: string
  /** Who has spoken through the model. */
  personaName?: string
  content: MessagePart[] | StoredTextContent | null
  attachments?: AttachmentGroups
  responseMetricsInfo?: ResponseMetricsInfo
  visibility?: MessageVisibility
  extras?: Partial<Record<typeof MESSAGE_EXTRAS[number], unknown>>
  toolCall?: { usage?: unknown, calls: unknown[], extras: Record<string, unknown> }
  rtdInfo?: { extras: Record<string, unknown>, synthesizedQuery: string, sources?: unknown[], provider: string | null }
  knowledgeStackChunks?: { searchQuery: string | null, chunks: unknown[] | null, totalChunksRetrieved: number | null, querySettings?: unknown, extras: Record<string, unknown> }
  branches?: ExportedMessage[]
}

const GROUP_OF_TYPE: Record<string, keyof AttachmentGroups> = { image: 'images', webpage: 'webpages', youTubeLink: 'youTubeLinks' }

export function groupAttachments(rows: readonly AttachmentRow[], references?: readonly AttachmentReference[] | null): AttachmentGroups {
  const groups: AttachmentGroups = { documents: [], images: [], webpages: [], youTubeLinks: [] }
  for (const row of rows)
    groups[GROUP_OF_TYPE[row.type] ?? 'documents'].push({ ...row, isSelected: references?.find(({ id }) => id === row.id)?.isSelected ?? false })
  return groups
}

function withoutPaths(chunk: Record<string, unknown>): Record<string, unknown> {
  const metadata = chunk.metadata as { documentMetadata?: object } | undefined
  const facts = Object.entries(metadata?.documentMetadata ?? {}).filter(([name]) => !MACHINE_PATHS.includes(name))
  return { ...chunk, metadata: { ...metadata, documentMetadata: Object.fromEntries(facts) } }
}

type SideRows = Pick<ConversationBundle, 'toolCalls' | 'knowledgeStackChunks' | 'realTimeData' | 'attachments'>

export function toExportMessageRecord(message: ConversationTextMessageRow, rows: SideRows): ExportedMessage {
  const { role, modelInfo, content, attachments, visibility, responseMetricsInfo, rtdId, knowledgeStackChunksId, extras } = message
  const ownExtras = MESSAGE_EXTRAS.flatMap(name => extras?.[name] ? [[name, extras[name]]] : [])
  const personaName = (extras?.personaContext as { name?: string } | undefined)?.name
  // Each call of a coding agent has a row of its own.
  const toolCalls = rows.toolCalls.filter(({ messageId }) => messageId === message.id)
  const rtd = rows.realTimeData.find(({ id }) => id === rtdId)
  const chunks = rows.knowledgeStackChunks.find(({ id }) => id === knowledgeStackChunksId)
  const attached = rows.attachments.filter(({ id }) => attachments?.some(reference => reference.id === id))
  return {
    role,
    modelName: modelInfo?.id ?? '',
    ...personaName && { personaName },
    content,
    ...attached.length > 0 && { attachments: groupAttachments(attached, attachments) },
    ...responseMetricsInfo && { responseMetricsInfo },
    ...visibility && { visibility },
    ...ownExtras.length > 0 && { extras: Object.fromEntries(ownExtras) },
    ...toolCalls[0] && { toolCall: { usage: toolCalls[0].usage ?? undefined, calls: toolCalls.flatMap(({ calls }) => calls ?? []), extras: toolCalls[0].extras ?? {} } },
    ...rtd && { rtdInfo: { extras: rtd.extras ?? {}, synthesizedQuery: rtd.synthesizedQuery ?? '', sources: rtd.sources ?? undefined, provider: rtd.provider } },
    ...chunks && {
      knowledgeStackChunks: {
        searchQuery: chunks.searchQuery,
        chunks: chunks.chunks?.map(withoutPaths) ?? null,
        totalChunksRetrieved: chunks.totalChunksRetrieved,
        querySettings: chunks.querySettings ?? undefined,
        extras: { ...chunks.extras, fullContentDocumentReferences: undefined },
      },
    },
  }
}

/** The messages of one split as nested branches. They come with parents before their children. */
export function toExportedBranches(messages: readonly ConversationTextMessageRow[], rows: SideRows): ExportedMessage[] {
  const exported = new Map(messages.map(message => [message.id, { ...toExportMessageRecord(message, rows), branches: [] as ExportedMessage[] }]))
  const top: ExportedMessage[] = []
  for (const { id, branchParentId } of messages)
    (exported.get(branchParentId ?? '')?.branches ?? top).push(exported.get(id)!)
  return top
}
