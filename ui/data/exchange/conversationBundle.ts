import type { inArray } from 'drizzle-orm'
import type { BatchItem } from 'drizzle-orm/batch'
import type { SQLiteTable } from 'drizzle-orm/sqlite-core'
import type { WorkspaceDatabase } from '../database/workspaceDatabase.ts'
import type { ChatSplitExtras } from '../schema/chatSplitExtras.ts'
import type { ShadowPersonaSettings } from '../schema/personaRecords.ts'
import type { AgentModePlanRow, AttachmentRow, BookmarkedEntityRow, ConversationTextChatSplitRow, ConversationTextMessageKnowledgeStackChunksRow, ConversationTextMessageRow, ConversationTextMessageRTDRow, ConversationTextMessageToolCallsRow, ConversationTextRow, LiveContextResultRow, ShadowPersonaOutputRow } from '../schema/schema.ts'
import { eq, getTableColumns, sql } from 'drizzle-orm'
import { withoutOwnWorktree } from '#shared/git/ownWorktree.ts'
import { ROOT_NODE_PREFIX } from '#ui/core/conversations/messageRoles.ts'
import { generateId } from '#ui/core/generateId.ts'
import { additions } from '#ui/core/room.ts'
import { inSplitOrder } from '../conversations/chatSplits.ts'
import { collectImageStudioAttachmentIds } from '../conversations/imageStudioAttachmentIds.ts'
import { adaptStoredMessageContent } from '../conversations/messageContent.ts'
import * as schema from '../schema/schema.ts'
import { toDatabaseTimestamp } from '../timestamps.ts'

declare module '#ui/core/room.ts' {
  interface Room {
    /** Stores what a chat shows and its rows don't have yet, before they are copied, exported or answered. */
    beforeRead?: ((splitId: string) => Promise<unknown>)[]
  }
}

/** A conversation with everything that hangs on it, as rows. */
export interface ConversationBundle {
  conversation: ConversationTextRow
  splits: ConversationTextChatSplitRow[]
  /** A parent before its children. */
  messages: ConversationTextMessageRow[]
  /** What coding agents planned in its chats. */
  plans: AgentModePlanRow[]
  toolCalls: ConversationTextMessageToolCallsRow[]
  knowledgeStackChunks: ConversationTextMessageKnowledgeStackChunksRow[]
  realTimeData: ConversationTextMessageRTDRow[]
  liveContextResults: LiveContextResultRow[]
  attachments: AttachmentRow[]
  /** Bookmarks of the conversation, its chats and its messages. */
  bookmarks: BookmarkedEntityRow[]
  /** What shadow personas have written about it: only of one that moves. In a copy they begin anew. */
  shadowPersonaOutputs: ShadowPersonaOutputRow[]
}

export function emptyBundle(conversation: ConversationTextRow): ConversationBundle {
  return {
    conversation,
    splits: [],
    messages: [],
    plans: [],
    toolCalls: [],
    knowledgeStackChunks: [],
    realTimeData: [],
    liveContextResults: [],
    attachments: [],
    bookmarks: [],
    shadowPersonaOutputs: [],
  }
}

const ROWS_PER_INSERT = 500

function inList(column: Parameters<typeof inArray>[0], ids: readonly (string | null)[]) {
  return sql`${column} IN (SELECT value FROM json_each(${JSON.stringify(ids.filter(Boolean))}))`
}

/** Messages that cannot be reached from their split's beginning are on no screen and stay behind. */
function inTreeOrder(messages: readonly ConversationTextMessageRow[]): ConversationTextMessageRow[] {
  const byParent = Map.groupBy(messages, ({ branchParentId }) => branchParentId)
  const ordered = [...byParent.get(null) ?? []]
  for (const { id } of ordered)
    ordered.push(...byParent.get(id) ?? [])
  return ordered
}

export async function readConversationBundle(db: WorkspaceDatabase, conversationId: string, splitId?: string): Promise<ConversationBundle> {
  const { schemaConversationTexts: conversations, schemaConversationTextChatSplits: chatSplits, schemaConversationTextMessages: messageTable } = schema
  const [[conversation], allSplits] = await Promise.all([
    db.select().from(conversations).where(eq(conversations.id, conversationId)),
    db.select().from(chatSplits).where(eq(chatSplits.conversationId, conversationId)).orderBy(chatSplits.createdAt),
  ])
  if (!conversation)
    throw new Error('Failed to fetch the conversation')
  const splits = inSplitOrder(allSplits.filter(({ id }) => !splitId || id === splitId), conversation.chatSplitsOrder)
  await Promise.all(splits.flatMap(({ id }) => additions('beforeRead').map(store => store(id))))
  const messages = inTreeOrder(
    await db.select().from(messageTable).where(inList(messageTable.chatSplitId, splits.map(({ id }) => id))).orderBy(messageTable.createdAt, messageTable.id),
  )

  const attachmentIds = [...splits, ...messages].flatMap(({ attachments }) => attachments?.map(({ id }) => id) ?? [])
  const studioIds = splits.flatMap(({ extras }) => collectImageStudioAttachmentIds(extras?.imageStudioState))
  const [plans, toolCalls, knowledgeStackChunks, realTimeData, liveContextResults, attachments, bookmarks] = await Promise.all([
    db.select().from(schema.schemaAgentModePlans).where(inList(schema.schemaAgentModePlans.chatSplitId, splits.map(({ id }) => id))),
    db.select().from(schema.schemaConversationTextMessageToolCalls).where(
      inList(schema.schemaConversationTextMessageToolCalls.messageId, messages.map(({ id }) => id)),
    ),
    db.select().from(schema.schemaConversationTextMessageKnowledgeStackChunks).where(
      inList(schema.schemaConversationTextMessageKnowledgeStackChunks.id, messages.map(({ knowledgeStackChunksId }) => knowledgeStackChunksId)),
    ),
    db.select().from(schema.schemaConversationTextMessageRTD).where(inList(schema.schemaConversationTextMessageRTD.id, messages.map(({ rtdId }) => rtdId))),
    db.select().from(schema.schemaLiveContextResults).where(
      inList(schema.schemaLiveContextResults.id, messages.flatMap(({ liveContextResultsIds }) => liveContextResultsIds ?? [])),
    ),
    db.select().from(schema.schemaAttachments).where(inList(schema.schemaAttachments.id, [...new Set([...attachmentIds, ...studioIds])])),
    db.select().from(schema.schemaBookmarkedEntites).where(
      inList(schema.schemaBookmarkedEntites.entityId, [conversation, ...splits, ...messages].map(({ id }) => id)),
    ),
  ])
  return {
    conversation,
    splits,
    messages,
    plans,
    toolCalls,
    knowledgeStackChunks,
    realTimeData,
    liveContextResults,
    attachments,
    bookmarks,
    shadowPersonaOutputs: [],
  }
}

/** The same with what its shadow personas have written, and with what that rests on. */
export async function withShadowPersonaOutputs(db: WorkspaceDatabase, bundle: ConversationBundle): Promise<ConversationBundle> {
  const {
    schemaShadowPersonaOutputs: outputs,
    schemaConversationTextMessageRTD: searches,
    schemaConversationTextMessageKnowledgeStackChunks: chunks,
    schemaLiveContextResults: results,
  } = schema
  const shadowPersonaOutputs = await db.select().from(outputs).where(eq(outputs.conversationId, bundle.conversation.id)).orderBy(outputs.version)
  const [realTimeData, knowledgeStackChunks, liveContextResults] = await Promise.all([
    db.select().from(searches).where(inList(searches.id, shadowPersonaOutputs.map(({ rtdId }) => rtdId))),
    db.select().from(chunks).where(inList(chunks.id, shadowPersonaOutputs.map(({ knowledgeStackChunksId }) => knowledgeStackChunksId))),
    db.select().from(results).where(inList(results.id, shadowPersonaOutputs.flatMap(({ liveContextResultsIds }) => liveContextResultsIds ?? []))),
  ])
  const merged = <T extends { id: string }>(rows: T[], more: T[]): T[] => [...new Map([...rows, ...more].map(row => [row.id, row])).values()]
  return {
    ...bundle,
    shadowPersonaOutputs,
    realTimeData: merged(bundle.realTimeData, realTimeData),
    knowledgeStackChunks: merged(bundle.knowledgeStackChunks, knowledgeStackChunks),
    liveContextResults: merged(bundle.liveContextResults, liveContextResults),
  }
}

/** New ids, given in the rows' order, so that branches keep theirs. */
const newIdsFor = (rows: readonly { id: string }[]) => new Map(rows.map(({ id }) => [id, generateId()]))

/** The same without its bookmarks: the user set them on another conversation. */
export function withoutBookmarks({ conversation, splits, messages, ...others }: ConversationBundle): ConversationBundle {
  const unmarked = <T extends { extras: object | null }>(row: T): T => ({ ...row, extras: row.extras && { ...row.extras, isBookmarked: false } })
  return { ...others, conversation: unmarked(conversation), splits: splits.map(unmarked), messages: messages.map(unmarked), bookmarks: [] }
}

/** The same with only the given messages, one below the other, and with the rows that they name. */
export function withChain(bundle: ConversationBundle, chain: readonly ConversationTextMessageRow[]): ConversationBundle {
  const isNamed = (idsOf: (message: ConversationTextMessageRow) => readonly (string | null)[] | null) => ({ id }: { id: string }) =>
    chain.some(message => idsOf(message)?.includes(id))
  // Some lists sort by time, and messages from several branches need not have been written in this order.
  let latest = ''
  return {
    ...bundle,
    splits: bundle.splits.map(split => ({ ...split, extras: split.extras && { ...split.extras, activeLineagePath: null } })),
    messages: chain.map((message, index) => ({
      ...message,
      branchParentId: chain[index - 1]?.id ?? null,
      createdAt: latest = message.createdAt > latest ? message.createdAt : latest,
    })),
    toolCalls: bundle.toolCalls.filter(({ messageId }) => chain.some(({ id }) => id === messageId)),
    knowledgeStackChunks: bundle.knowledgeStackChunks.filter(isNamed(({ knowledgeStackChunksId }) => [knowledgeStackChunksId])),
    realTimeData: bundle.realTimeData.filter(isNamed(({ rtdId }) => [rtdId])),
    liveContextResults: bundle.liveContextResults.filter(isNamed(({ liveContextResultsIds }) => liveContextResultsIds)),
  }
}

/** A coding agent's session writes into one chat, and its worktree belongs to that: another chat begins without them. */
export function withoutAgentSession(
  { agentModeImportedSourceSessionId, agentModeLastReplies, agentModeGitState: git, ...extras }: ChatSplitExtras,
): ChatSplitExtras {
  return { ...extras, ...git && { agentModeGitState: { ...git, worktreePath: undefined } } }
}

/** A folder that the desktop process has made for an agent without a folder of the user's. A chat names it when it goes on with a session from there. */
const OWN_FOLDER = /[\\/]agents[\\/]sessions[\\/][^\\/]+[\\/](?:session-\d+|[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12})(?:-[\da-f]{8})?[\\/]?$/

/** Where the agent of a copied chat works: in the same folder of the user's, else in a new one of its own. */
export const folderOfCopy = (path: string | null): string | null => path && !OWN_FOLDER.test(path) ? withoutOwnWorktree(path) : null

/** A copied split's extras, which name the new messages. */
export function renewSplitExtras(extras: ConversationTextChatSplitRow['extras'], splitId: string, messageIds: ReadonlyMap<string, string>) {
  if (!extras)
    return extras
  const { activeLineagePath, foldingMarkerMessageId, agentModeBranchState } = extras
  const newNodeId = (id: string | null | undefined) => id?.startsWith(ROOT_NODE_PREFIX) ? ROOT_NODE_PREFIX + splitId : messageIds.get(id ?? '') ?? null
  const byNewNodeId = <T>(record: Record<string, T>) => Object.entries(record).flatMap(([id, value]) => newNodeId(id) ? [[newNodeId(id), value] as const] : [])
  const path = byNewNodeId(activeLineagePath ?? {})
  return {
    ...withoutAgentSession(extras),
    ...agentModeBranchState && {
      agentModeBranchState: {
        activeLeafMessageId: newNodeId(agentModeBranchState.activeLeafMessageId),
        draftParentIds: agentModeBranchState.draftParentIds?.flatMap(id => newNodeId(id) ?? []),
        activeChildByParentId: Object.fromEntries(
          byNewNodeId(agentModeBranchState.activeChildByParentId ?? {}).map(([id, childId]) => [id, newNodeId(childId)]),
        ),
      },
    },
    ...activeLineagePath && { activeLineagePath: path.length > 0 ? Object.fromEntries(path) as Record<string, number> : null },
    ...foldingMarkerMessageId && { foldingMarkerMessageId: messageIds.get(foldingMarkerMessageId) ?? null },
  }
}

/** In a copy the shadow persona has read nothing yet, and watches the same chats. Where none is named it watches all. */
export function renewShadowPersona(settings: ShadowPersonaSettings | null, splitIds: ReadonlyMap<string, string> = new Map()): ShadowPersonaSettings | null {
  return settings
    && {
      ...settings,
      monitoredSplits: settings.monitoredSplits?.flatMap(id => splitIds.get(id) ?? []) ?? [],
      messageCountSinceProcess: 0,
      lastProcessedAt: undefined,
    }
}

/** The same conversation as a new one: made and last used now, said when it was said. All references inside it lead to the new rows. */
export function renewConversationBundle({ conversation, ...bundle }: ConversationBundle, changes: Partial<ConversationTextRow> = {}): ConversationBundle {
  const conversationId = generateId()
  const now = toDatabaseTimestamp(new Date())
  const splitIds = newIdsFor(bundle.splits)
  const messageIds = newIdsFor(bundle.messages)
  const chunkIds = newIdsFor(bundle.knowledgeStackChunks)
  const rtdIds = newIdsFor(bundle.realTimeData)
  const resultIds = newIdsFor(bundle.liveContextResults)
  const renewed = (ids: Map<string, string>, id: string | null) => ids.get(id ?? '') ?? null
  const entityIds = new Map([[conversation.id, conversationId], ...splitIds, ...messageIds])
  return {
    conversation: {
      ...conversation,
      id: conversationId,
      createdAt: now,
      lastActivityAt: now,
      chatSplitsOrder: [...splitIds.values()],
      extras: conversation.extras && { ...conversation.extras, streamingChatSplitIds: undefined },
      shadowPersonaSettings: renewShadowPersona(conversation.shadowPersonaSettings, splitIds),
      ...changes,
    },
    splits: bundle.splits.map((split) => {
      const id = splitIds.get(split.id)!
      return {
        ...split,
        id,
        conversationId,
        workspacePath: folderOfCopy(split.workspacePath),
        agentSessionId: null,
        agentSessionSource: null,
        agentSessionImportedAt: null,
        extras: renewSplitExtras(split.extras, id, messageIds),
      }
    }),
    messages: bundle.messages.map(({ extras, ...message }) => ({
      ...message,
      id: messageIds.get(message.id)!,
      updatedAt: now,
      chatSplitId: splitIds.get(message.chatSplitId)!,
      branchParentId: renewed(messageIds, message.branchParentId),
      rtdId: renewed(rtdIds, message.rtdId),
      knowledgeStackChunksId: renewed(chunkIds, message.knowledgeStackChunksId),
      liveContextResultsIds: message.liveContextResultsIds?.flatMap(id => resultIds.get(id) ?? []) ?? null,
      content: adaptStoredMessageContent(message.content),
      // A reply that is still being written is copied as far as it has come.
      extras: extras && { ...extras, isStreaming: false, ...extras.isStreaming === true && { status: 'aborted' } },
    })),
    plans: bundle.plans.map(plan => ({ ...plan, id: generateId(), chatSplitId: splitIds.get(plan.chatSplitId)! })),
    toolCalls: bundle.toolCalls.map(calls => ({ ...calls, id: generateId(), messageId: messageIds.get(calls.messageId)! })),
    knowledgeStackChunks: bundle.knowledgeStackChunks.map(row => ({ ...row, id: chunkIds.get(row.id)! })),
    realTimeData: bundle.realTimeData.map(row => ({ ...row, id: rtdIds.get(row.id)! })),
    liveContextResults: bundle.liveContextResults.map(row => ({ ...row, id: resultIds.get(row.id)!, messageId: renewed(messageIds, row.messageId) })),
    attachments: bundle.attachments,
    bookmarks: bundle.bookmarks.map(({ extras, ...bookmark }) => ({
      ...bookmark,
      id: generateId(),
      entityId: entityIds.get(bookmark.entityId)!,
      // The extras name the conversation and the chat that hold the entity.
      extras: extras && Object.fromEntries(Object.entries(extras).map(([key, value]) => [key, entityIds.get(value as string) ?? value])),
    })),
    shadowPersonaOutputs: bundle.shadowPersonaOutputs.map(output => ({
      ...output,
      id: generateId(),
      conversationId,
      rtdId: renewed(rtdIds, output.rtdId),
      knowledgeStackChunksId: renewed(chunkIds, output.knowledgeStackChunksId),
      liveContextResultsIds: output.liveContextResultsIds?.flatMap(id => resultIds.get(id) ?? []) ?? null,
      triggerMessageIds: output.triggerMessageIds?.flatMap(id => messageIds.get(id) ?? []) ?? null,
    })),
  }
}

/** Inserts rows that all have the same columns. They are sent as one JSON text: as single values, those of a long conversation would hold up the page for a second. */
function insertRows<T extends SQLiteTable>(db: WorkspaceDatabase, table: T, rows: readonly T['$inferInsert'][]): BatchItem<'sqlite'> {
  const columns = Object.entries(getTableColumns(table)).flatMap(([key, column]) => {
    const values = rows.map(row => row[key as keyof typeof row] === undefined ? column.defaultFn?.() : row[key as keyof typeof row] as unknown)
    return values.some(value => value !== undefined)
      ? [{ column, values: values.map(value => value === undefined || value === null ? null : column.mapToDriverValue(value)) }]
      : []
  })
  const records = rows.map((_, index) => columns.map(({ values }) => values[index]))
  const names = columns.map(({ column }) => sql.identifier(column.name))
  const fields = columns.map((_, index) => sql.raw(`json_extract(value, '$[${index}]')`))
  return db.run(sql`INSERT INTO ${table} (${sql.join(names, sql`, `)}) SELECT ${sql.join(fields, sql`, `)} FROM json_each(${JSON.stringify(records)})`)
}

/** All but the conversation itself. Attachments that the workspace knows stay as they are. */
function insertContents(db: WorkspaceDatabase, bundle: ConversationBundle): BatchItem<'sqlite'>[] {
  const { splits, messages, plans, toolCalls, knowledgeStackChunks, realTimeData, liveContextResults, attachments, bookmarks, shadowPersonaOutputs } = bundle
  const slices = <T>(rows: T[]): T[][] =>
    Array.from({ length: Math.ceil(rows.length / ROWS_PER_INSERT) }, (_, index) => rows.slice(index * ROWS_PER_INSERT, (index + 1) * ROWS_PER_INSERT))
  return [
    ...slices(attachments).map(rows => db.insert(schema.schemaAttachments).values(rows).onConflictDoNothing()),
    ...slices(knowledgeStackChunks).map(rows => insertRows(db, schema.schemaConversationTextMessageKnowledgeStackChunks, rows)),
    ...slices(realTimeData).map(rows => insertRows(db, schema.schemaConversationTextMessageRTD, rows)),
    ...slices(liveContextResults).map(rows => insertRows(db, schema.schemaLiveContextResults, rows)),
    ...slices(splits).map(rows => db.insert(schema.schemaConversationTextChatSplits).values(rows)),
    ...slices(plans).map(rows => db.insert(schema.schemaAgentModePlans).values(rows)),
    ...slices(messages).map(rows => insertRows(db, schema.schemaConversationTextMessages, rows)),
    ...slices(toolCalls).map(rows => insertRows(db, schema.schemaConversationTextMessageToolCalls, rows)),
    ...slices(bookmarks).map(rows => db.insert(schema.schemaBookmarkedEntites).values(rows)),
    ...slices(shadowPersonaOutputs).map(rows => db.insert(schema.schemaShadowPersonaOutputs).values(rows)),
  ]
}

/** Writes all of it or nothing. A shadow persona that the workspace does not know stays behind, with what it has written. */
export async function writeConversationBundle(db: WorkspaceDatabase, bundle: ConversationBundle): Promise<ConversationTextRow> {
  const { conversation: { shadowPersonaSettings, ...conversation }, shadowPersonaOutputs } = bundle
  const ids = [shadowPersonaSettings, ...shadowPersonaOutputs].flatMap(named => named?.shadowPersonaId ?? [])
  const known = ids.length > 0
    ? await db.select({ id: schema.schemaShadowPersonas.id }).from(schema.schemaShadowPersonas).where(inList(schema.schemaShadowPersonas.id, ids))
    : []
  const isKnown = ({ shadowPersonaId }: { shadowPersonaId: string }) => known.some(({ id }) => id === shadowPersonaId)
  const values = { ...conversation, shadowPersonaSettings: shadowPersonaSettings && isKnown(shadowPersonaSettings) ? shadowPersonaSettings : null }
  const contents = insertContents(db, { ...bundle, shadowPersonaOutputs: shadowPersonaOutputs.filter(isKnown) })
  const [[row]] = await db.batch([db.insert(schema.schemaConversationTexts).values(values).returning(), ...contents])
  return row!
}

/** Puts the splits into a conversation that exists, behind its own. Answers the first. */
export async function writeSplits(db: WorkspaceDatabase, conversationId: string, bundle: ConversationBundle): Promise<ConversationTextChatSplitRow> {
  const createdAt = toDatabaseTimestamp(new Date())
  const splits = bundle.splits.map(split => ({ ...split, conversationId, createdAt }))
  const [first, ...others] = insertContents(db, { ...bundle, splits })
  await db.batch([first!, ...others])
  return splits[0]!
}
