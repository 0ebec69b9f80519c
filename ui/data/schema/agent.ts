/*
 * Defines the table of agent mode plans, where each row belongs to a chat split and is deleted
 * with it through the foreign key, and where the index serves lookups by that split.
 */
import { index, integer, sqliteTable, text } from 'drizzle-orm/sqlite-core'
import { boolean, createdAt, id, json } from './columns.ts'
import { schemaConversationTextChatSplits } from './conversations.ts'

export const schemaAgentModePlans = sqliteTable('agentModePlans', {
  id: id(),
  chatSplitId: text().notNull().references(() => schemaConversationTextChatSplits.id, { onDelete: 'cascade' }),
  entries: json<Record<string, unknown>[]>(),
  isCurrent: boolean().notNull().default(false),
  totalDurationMs: integer(),
  createdAt: createdAt(),
}, table => [
  index('agentModePlans_chatSplitId_idx').on(table.chatSplitId),
])
export type AgentModePlanRow = typeof schemaAgentModePlans.$inferSelect
