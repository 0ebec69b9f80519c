import type { AnySQLiteColumn } from 'drizzle-orm/sqlite-core'
import { sql } from 'drizzle-orm'
import { integer, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core'
import { createdAt, folderColumns, id, json, time } from './columns.ts'

export const schemaKnowledgeStackFolders = sqliteTable('knowledgeStackFolders', {
  ...folderColumns(),
  sortOrder: integer().notNull().default(-1),
  folderParentId: text().references((): AnySQLiteColumn => schemaKnowledgeStackFolders.id, { onDelete: 'set null' }),
  ignoreRules: text(),
})
export type KnowledgeStackFolderRow = typeof schemaKnowledgeStackFolders.$inferSelect

export const schemaKnowledgeStacks = sqliteTable('knowledgeStacks', {
  id: id(),
  title: text().notNull(),
  text: text(),
  source: text().notNull().default('custom'),
  sortOrder: integer(),
  folderId: text(),
  status: text().notNull().default('draft'),
  files: json<unknown>(),
  notes: json<unknown>(),
  youTubeLinks: json<unknown>(),
  webLinks: json<unknown>(),
  conversations: json<unknown>(),
  conversationProjects: json<unknown>(),
  folders: json<unknown>(),
  obsidianVaults: json<unknown>(),
  composeStats: json<unknown>(),
  composeSettings: json<unknown>(),
  querySettings: json<unknown>(),
  vectorInfo: json<unknown>(),
  extras: json<Record<string, unknown>>(),
  createdAt: createdAt(),
  updatedAt: time().default(sql`CURRENT_TIMESTAMP`),
})
export type KnowledgeStackRow = typeof schemaKnowledgeStacks.$inferSelect

export const schemaKnowledgeStackComposeProgress = sqliteTable('knowledgeStackComposeProgress', {
  id: id(),
  knowledgeStackId: text().notNull().references(() => schemaKnowledgeStacks.id, { onDelete: 'cascade' }),
  itemType: text().notNull(),
  itemId: text().notNull(),
  processingStatus: text().notNull(),
  /** Last stored page of a PDF. */
  checkpointPage: integer(),
}, table => [
  uniqueIndex('knowledgeStackComposeProgress_knowledgeStackId_itemType_itemId_unique').on(table.knowledgeStackId, table.itemType, table.itemId),
])
export type KnowledgeStackComposeProgressRow = typeof schemaKnowledgeStackComposeProgress.$inferSelect
