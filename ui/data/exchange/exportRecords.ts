import type { KnownMessageExtra } from '../schema/messageExtras.ts'
import type { MessagePart } from '../schema/messageParts.ts'
import type { StoredTextContent } from '../schema/messageRecords.ts'
import type { AttachmentRow, ConversationTextMessageRow, LiveContextResultRow } from '../schema/schema.ts'
import type { AttachmentReference } from '../schema/selections.ts'
import type { ConversationBundle } from './conversationBundle.ts'
import { MACHINE_PATHS } from '#shared/channels/knowledgeArchives.ts'
import { chunksForOthers } from '../conversations/chunksForOthers.ts'

/** The version of the archives that this program writes. An archive with a higher first number may mean something else by the same words. */
export const ARCHIVE_VERSION = '1.0.0'

export interface AttachmentGroups {
  documents: ExportedAttachment[]
  images: ExportedAttachment[]
  webpages: ExportedAttachment[]
  youTubeLinks: ExportedAttachment[]
}
export type ExportedAttachment = AttachmentRow & { isSelected: boolean }

type ChosenIn<T> = { [Name in keyof T]: T[Name] extends true ? Name : never }[keyof T]
const chosenIn = <T extends object>(record: T) => Object.entries(record).flatMap(([name, isChosen]) => isChosen ? [name as ChosenIn<T>] : [])

/** Which columns of a message are exported as they are. The others are written in the file's own words, or name what exists only in this workspace. */
const MESSAGE_COLUMNS = {
  /** A chat's chosen branches name messages by their ids. */
  id: true,
  createdAt: true,
  modelInfo: true,
  visibility: true,
  contextShieldInfo: true,
  toolsetsInfo: true,
  completionTokensUsage: true,
  toolCallTokensUsageAggregate: true,
  responseMetricsInfo: true,
  forgeContent: true,
  chatSplitId: false,
  branchParentId: false,
  role: false,
  content: false,
  attachments: false,
  rtdId: false,
  knowledgeStackChunksId: false,
  liveContextResultsIds: false,
  extras: false,
  updatedAt: false,
} as const satisfies Record<keyof ConversationTextMessageRow, boolean>
export type ExportedColumn = ChosenIn<typeof MESSAGE_COLUMNS>

/** Which extras of a message are exported. */
const MESSAGE_EXTRAS = {
  /** What the replies of a coding agent consist of. */
  agentModeData: true,
  sources: true,
  personaContext: true,
  hiddenFromCrewContext: true,
  crewTargetPersonaIds: true,
  sentAsAssistant: true,
  isFewShotPrompt: true,
  fewShotPersonaId: true,
  isManuallyEdited: true,
  branchLabel: true,
  status: true,
  errorMessage: true,
  wasWhole: true,
  endReason: true,
  shortened: true,
  withoutPictures: true,
  isStreaming: false,
  /** Nothing in the program reads stored provider metadata. */
  providerMetadata: false,
  /** Holds what the user has told models of themselves. */
  userPersonaContext: false,
  /** Bookmarks are the user's own. */
  isBookmarked: false,
} as const satisfies Record<KnownMessageExtra | 'agentModeData', boolean>
export type ExportedExtra = ChosenIn<typeof MESSAGE_EXTRAS>

export const COLUMNS_ALONG = chosenIn(MESSAGE_COLUMNS)
const EXTRAS_ALONG = chosenIn(MESSAGE_EXTRAS)

/** A message as export files hold it. With `branches` it carries everything that follows it. */
export interface ExportedMessage extends Partial<Pick<ConversationTextMessageRow, ExportedColumn>> {
  role: string
  modelName: string
  /** The persona that has spoken through the model. */
  personaName?: string
  content: MessagePart[] | StoredTextContent | null
  attachments?: AttachmentGroups
  extras?: Partial<Record<ExportedExtra, unknown>>
  toolCall?: { usage?: unknown, calls: unknown[], extras: Record<string, unknown> }
  rtdInfo?: { extras: Record<string, unknown>, synthesizedQuery: string, sources?: unknown[], provider: string | null }
  knowledgeStackChunks?: {
    searchQuery: string | null
    chunks: unknown[] | null
    totalChunksRetrieved: number | null
    querySettings?: unknown
    extras: Record<string, unknown>
  }
  liveContexts?: Pick<LiveContextResultRow, 'liveContextId' | 'data' | 'isSelected'>[]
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

type SideRows = Pick<ConversationBundle, 'toolCalls' | 'knowledgeStackChunks' | 'realTimeData' | 'liveContextResults' | 'attachments'>

export function toExportMessageRecord(message: ConversationTextMessageRow, rows: SideRows): ExportedMessage {
  const { role, modelInfo, content, attachments, rtdId, knowledgeStackChunksId, liveContextResultsIds } = message
  // A reply that is still being written is exported as far as it has come.
  const extras = message.extras?.isStreaming ? { ...message.extras, status: 'aborted' } : message.extras
  const ownExtras = EXTRAS_ALONG.flatMap(name => extras?.[name] ? [[name, extras[name]]] : [])
  const personaName = (extras?.personaContext as { name?: string } | undefined)?.name
  // Each call of a coding agent has a row of its own.
  const toolCalls = rows.toolCalls.filter(({ messageId }) => messageId === message.id)
  const rtd = rows.realTimeData.find(({ id }) => id === rtdId)
  const chunks = rows.knowledgeStackChunks.find(({ id }) => id === knowledgeStackChunksId)
  const liveContexts = rows.liveContextResults.filter(({ id }) => liveContextResultsIds?.includes(id))
  // In the order of the prompt, which may speak of "the second paper".
  const attached = attachments?.flatMap(reference => rows.attachments.find(({ id }) => id === reference.id) ?? []) ?? []
  return {
    role,
    modelName: modelInfo?.id ?? '',
    ...personaName && { personaName },
    content,
    ...attached.length > 0 && { attachments: groupAttachments(attached, attachments) },
    ...Object.fromEntries(COLUMNS_ALONG.flatMap(name => message[name] ? [[name, message[name]]] : [])),
    ...ownExtras.length > 0 && { extras: Object.fromEntries(ownExtras) },
    ...toolCalls[0]
    && { toolCall: { usage: toolCalls[0].usage ?? undefined, calls: toolCalls.flatMap(({ calls }) => calls ?? []), extras: toolCalls[0].extras ?? {} } },
    ...rtd
    && { rtdInfo: { extras: rtd.extras ?? {}, synthesizedQuery: rtd.synthesizedQuery ?? '', sources: rtd.sources ?? undefined, provider: rtd.provider } },
    ...chunks && {
      knowledgeStackChunks: {
        searchQuery: chunks.searchQuery,
        chunks: chunks.chunks && chunksForOthers(chunks).map(withoutPaths),
        totalChunksRetrieved: chunks.totalChunksRetrieved,
        querySettings: chunks.querySettings ?? undefined,
        extras: { ...chunks.extras, fullContentDocumentReferences: undefined },
      },
    },
    ...liveContexts.length > 0 && { liveContexts: liveContexts.map(({ liveContextId, data, isSelected }) => ({ liveContextId, data, isSelected })) },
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
