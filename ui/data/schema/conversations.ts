/*
 * Defines the tables of the chat history and the row types read from them. Ownership runs
 * downwards: a conversation owns its splits, a split its messages, a message its tool calls, and
 * deleting an owner cascades. Knowledge chunks and RTD rows are linked the other way round: the
 * message holds their id, so they must exist before a message can name them, and they outlive it.
 * SQLite carries out these cascades only on a connection with foreign keys switched on. Structured
 * columns are JSON text, and one that cannot be read comes back as null.
 */
import type { AnySQLiteColumn } from 'drizzle-orm/sqlite-core'
import type { ChatSplitExtras } from './chatSplitExtras.ts'
import type { MessagePart, MessageVisibility } from './messageParts.ts'
import type { ResponseMetricsInfo, StoredTextContent, TokenUsage, ToolCallTokensUsage } from './messageRecords.ts'
import type { ModelInfo } from './modelInfo.ts'
import type { ShadowPersonaSettings } from './personaRecords.ts'
import type { AttachmentReference, ColorIcon, ContextShieldInfo, KnowledgeStacksInfo, LiveContextsInfo, PersonaInfo, RtdInfo, RTDSource, SystemPrompt, ToolsetsInfo, UserPersonaInfo } from './selections.ts'
import { sql } from 'drizzle-orm'
import { index, integer, sqliteTable, text } from 'drizzle-orm/sqlite-core'
import { toDatabaseTimestamp } from '../timestamps.ts'
import { boolean, createdAt, id, isoTime, json, time } from './columns.ts'

/**
 * The defaults of `id` and `lastActivityAt` are functions that Drizzle runs on insert, so a row
 * written with raw SQL gets neither. `chatSplitsOrder` is plain JSON: the database does not touch
 * it when a split is deleted, so whoever deletes one must update the list.
 */
export const schemaConversationTexts = sqliteTable('conversationTexts', {
  id: id(),
  title: text().notNull(),
  /** Nothing for a plain chat. */
  type: text(),
  /** No reference: an archived conversation outlives its project. */
  projectId: text(),
  chatSplitsOrder: json<string[]>(),
  shadowPersonaSettings: json<ShadowPersonaSettings>(),
  extras: json<Record<string, unknown>>(),
  archivedAt: time(),
  /** Triggers renew it with each message; a new conversation counts as active. */
  lastActivityAt: time().$defaultFn(() => toDatabaseTimestamp(new Date())),
  createdAt: createdAt(),
}, table => [
  index('conversationTexts_archivedAt_idx').on(table.archivedAt),
  index('conversationTexts_lastActivityAt_idx').on(table.lastActivityAt),
  index('conversationTexts_projectId_idx').on(table.projectId),
])
/**
 * `lastActivityAt` can be null in this type in spite of its default, because the column is not
 * declared `notNull`.
 */
export type ConversationTextRow = typeof schemaConversationTexts.$inferSelect

/**
 * `agentSessionImportedAt` is in ISO form while `createdAt` has a space between date and time, so
 * the two must not be compared as text: "2026-01-31T00:00:00.000Z" sorts after "2026-01-31
 * 23:59:59", because "T" comes after the space. The type of `extras` holds at compile time; the
 * column does not run the zod schema.
 */
export const schemaConversationTextChatSplits = sqliteTable('conversationTextChatSplits', {
  id: id(),
  conversationId: text().notNull().references(() => schemaConversationTexts.id, { onDelete: 'cascade' }),
  modelInfo: json<ModelInfo>(),
  systemPrompt: json<SystemPrompt>(),
  attachments: json<AttachmentReference[]>(),
  rtdInfo: json<RtdInfo>(),
  toolsetsInfo: json<ToolsetsInfo>(),
  knowledgeStacksInfo: json<KnowledgeStacksInfo>(),
  liveContextsInfo: json<LiveContextsInfo>(),
  personaInfo: json<PersonaInfo>(),
  crewInfo: json<{ id: string }>(),
  userPersonaInfo: json<UserPersonaInfo>(),
  agentId: text(),
  agentSessionId: text(),
  agentSessionSource: text(),
  workspacePath: text(),
  agentSessionImportedAt: isoTime(),
  extras: json<ChatSplitExtras>(),
  createdAt: createdAt(),
}, table => [
  index('conversationTextChatSplits_conversationId_idx').on(table.conversationId),
])
export type ConversationTextChatSplitRow = typeof schemaConversationTextChatSplits.$inferSelect

/**
 * Messages form a tree through `branchParentId`. Deleting a parent does not delete its children
 * but makes them roots: with A, B below A and C below B, deleting B leaves C with null, no longer
 * linked to A. The first index reads one split in order of time, with `id` to settle equal times.
 * The other three let SQLite find the messages to set to null without a scan of the table.
 * CURRENT_TIMESTAMP stops at whole seconds, so a writer that needs milliseconds in `createdAt`
 * must pass the value.
 */
export const schemaConversationTextMessages = sqliteTable('conversationTextMessages', {
  id: id(),
  chatSplitId: text().notNull().references(() => schemaConversationTextChatSplits.id, { onDelete: 'cascade' }),
  branchParentId: text().references((): AnySQLiteColumn => schemaConversationTextMessages.id, { onDelete: 'set null' }),
  role: text().notNull(),
  content: json<MessagePart[] | StoredTextContent>(),
  modelInfo: json<ModelInfo>(),
  attachments: json<AttachmentReference[]>(),
  visibility: text().$type<NonNullable<MessageVisibility>>(),
  contextShieldInfo: json<ContextShieldInfo>(),
  rtdId: text().references(() => schemaConversationTextMessageRTD.id, { onDelete: 'set null' }),
  toolsetsInfo: json<ToolsetsInfo>(),
  knowledgeStackChunksId: text().references(() => schemaConversationTextMessageKnowledgeStackChunks.id, { onDelete: 'set null' }),
  liveContextResultsIds: json<string[]>(),
  completionTokensUsage: json<TokenUsage>(),
  toolCallTokensUsageAggregate: json<ToolCallTokensUsage>(),
  responseMetricsInfo: json<ResponseMetricsInfo>(),
  forgeContent: json<{ text: string, type: 'forge' }>(),
  extras: json<Record<string, unknown>>(),
  /** With milliseconds: siblings are ordered by it. */
  createdAt: createdAt(),
  updatedAt: time().default(sql`CURRENT_TIMESTAMP`),
}, table => [
  index('conversationTextMessages_chatSplitId_createdAt_id_idx').on(table.chatSplitId, table.createdAt, table.id),
  index('conversationTextMessages_branchParentId_idx').on(table.branchParentId),
  index('conversationTextMessages_rtdId_idx').on(table.rtdId),
  index('conversationTextMessages_knowledgeStackChunksId_idx').on(table.knowledgeStackChunksId),
])
export type ConversationTextMessageRow = typeof schemaConversationTextMessages.$inferSelect

/**
 * The index on `messageId` is not unique, so a message may have several of these rows.
 */
export const schemaConversationTextMessageToolCalls = sqliteTable('conversationTextMessageToolCalls', {
  id: id(),
  messageId: text().notNull().references(() => schemaConversationTextMessages.id, { onDelete: 'cascade' }),
  calls: json<Record<string, unknown>[]>(),
  usage: json<Record<string, unknown>>(),
  extras: json<Record<string, unknown>>(),
  createdAt: createdAt(),
}, table => [
  index('conversationTextMessageToolCalls_messageId_idx').on(table.messageId),
])
export type ConversationTextMessageToolCallsRow = typeof schemaConversationTextMessageToolCalls.$inferSelect

/**
 * Has no column for its message, so finding the owner means searching the messages by
 * `knowledgeStackChunksId`. Deleting a row here sets that column to null and keeps the message.
 */
export const schemaConversationTextMessageKnowledgeStackChunks = sqliteTable('conversationTextMessageKnowledgeStackChunks', {
  id: id(),
  knowledgeStackIds: json<string[]>(),
  searchQuery: text(),
  chunks: json<Record<string, unknown>[]>(),
  querySettings: json<unknown>(),
  extras: json<Record<string, unknown>>(),
  totalChunksRetrieved: integer(),
})
export type ConversationTextMessageKnowledgeStackChunksRow = typeof schemaConversationTextMessageKnowledgeStackChunks.$inferSelect

/**
 * Linked like the knowledge chunks, through `rtdId` of the message, and several messages may share
 * a row.
 */
export const schemaConversationTextMessageRTD = sqliteTable('conversationTextMessageRTD', {
  id: id(),
  provider: text(),
  synthesizedQuery: text(),
  sources: json<RTDSource[]>(),
  extras: json<Record<string, unknown>>(),
})
export type ConversationTextMessageRTDRow = typeof schemaConversationTextMessageRTD.$inferSelect

/**
 * Deleting a project moves its direct children to the top level, since their `projectParentId`
 * becomes null; deeper levels keep their parents. Conversations keep the id of the deleted
 * project, so a lookup by `projectId` may find nothing. New rows share the `sortOrder` -1 until
 * one is set.
 */
export const schemaConversationTextProjects = sqliteTable('conversationTextProjects', {
  id: id(),
  name: text().notNull(),
  projectParentId: text().references((): AnySQLiteColumn => schemaConversationTextProjects.id, { onDelete: 'set null' }),
  description: text(),
  colorIcon: json<ColorIcon>(),
  isExpanded: boolean().notNull().default(true),
  sortOrder: integer().notNull().default(-1),
  systemPrompt: json<SystemPrompt>(),
  modelInfo: json<ModelInfo>(),
  rtdInfo: json<RtdInfo>(),
  attachments: json<AttachmentReference[]>(),
  toolsetsInfo: json<ToolsetsInfo>(),
  liveContextsInfo: json<LiveContextsInfo>(),
  extras: json<Record<string, unknown>>(),
  createdAt: createdAt(),
}, table => [
  index('conversationTextProjects_projectParentId_idx').on(table.projectParentId),
])
export type ConversationTextProjectRow = typeof schemaConversationTextProjects.$inferSelect

/**
 * `entityId` can point into different tables, with `entity` to tell them apart, so there is no
 * foreign key and a bookmark stays when its target is deleted. The index is not unique: the
 * database accepts two bookmarks of the same target.
 */
export const schemaBookmarkedEntites = sqliteTable('bookmarkedEntites', {
  id: id(),
  entity: text().notNull(),
  entityId: text().notNull(),
  content: text().notNull(),
  extras: json<Record<string, unknown>>(),
}, table => [
  index('bookmarkedEntites_entityId_idx').on(table.entityId),
])
export type BookmarkedEntityRow = typeof schemaBookmarkedEntites.$inferSelect
