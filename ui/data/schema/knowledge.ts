/*
 * Defines the tables for knowledge stacks, the folders that group them and the progress of
 * composing them. A stack keeps its items as JSON lists in its own row, while the progress table
 * has a separate row per item, so a state can be saved without rewriting a whole list. Progress
 * rows go when their stack is deleted.
 */
import type { AnySQLiteColumn } from 'drizzle-orm/sqlite-core'
import type { KnowledgeStackComposeSettings, KnowledgeStackComposeStats, KnowledgeStackConversation, KnowledgeStackFile, KnowledgeStackFolderItem, KnowledgeStackItemStatus, KnowledgeStackNote, KnowledgeStackProject, KnowledgeStackQuerySettings, KnowledgeStackStatus, KnowledgeStackVectorInfo, KnowledgeStackWebLink, KnowledgeStackYouTubeLink } from './knowledgeRecords.ts'
import { sql } from 'drizzle-orm'
import { integer, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core'
import { createdAt, folderColumns, id, json, time } from './columns.ts'

/**
 * Deleting a folder moves its subfolders to the top level. The explicit `AnySQLiteColumn` is
 * needed because TypeScript cannot infer the type of a table that refers to itself.
 */
export const schemaKnowledgeStackFolders = sqliteTable('knowledgeStackFolders', {
  ...folderColumns(),
  sortOrder: integer().notNull().default(-1),
  folderParentId: text().references((): AnySQLiteColumn => schemaKnowledgeStackFolders.id, { onDelete: 'set null' }),
  ignoreRules: text(),
})
export type KnowledgeStackFolderRow = typeof schemaKnowledgeStackFolders.$inferSelect

/**
 * `folderId` is no foreign key, so it may name a folder that is gone. A list that cannot be read
 * comes back as null, just like one that was never set. The default of `updatedAt` applies on
 * insert, not on update.
 */
export const schemaKnowledgeStacks = sqliteTable('knowledgeStacks', {
  id: id(),
  title: text().notNull(),
  text: text(),
  source: text().notNull().default('custom'),
  sortOrder: integer(),
  folderId: text(),
  status: text().$type<KnowledgeStackStatus>().notNull().default('draft'),
  files: json<KnowledgeStackFile[]>(),
  notes: json<KnowledgeStackNote[]>(),
  youTubeLinks: json<KnowledgeStackYouTubeLink[]>(),
  webLinks: json<KnowledgeStackWebLink[]>(),
  conversations: json<KnowledgeStackConversation[]>(),
  conversationProjects: json<KnowledgeStackProject[]>(),
  folders: json<KnowledgeStackFolderItem[]>(),
  obsidianVaults: json<KnowledgeStackFolderItem[]>(),
  composeStats: json<KnowledgeStackComposeStats>(),
  composeSettings: json<KnowledgeStackComposeSettings>(),
  querySettings: json<KnowledgeStackQuerySettings>(),
  vectorInfo: json<KnowledgeStackVectorInfo>(),
  extras: json<Record<string, unknown>>(),
  createdAt: createdAt(),
  updatedAt: time().default(sql`CURRENT_TIMESTAMP`),
})
export type KnowledgeStackRow = typeof schemaKnowledgeStacks.$inferSelect

/**
 * The unique index allows one row per item: "files" with id "a" and "notes" with id "a" can both
 * exist, but a second "files" with "a" is rejected. Items have no table of their own, so removing
 * one from its list leaves its row here.
 */
export const schemaKnowledgeStackComposeProgress = sqliteTable('knowledgeStackComposeProgress', {
  id: id(),
  knowledgeStackId: text().notNull().references(() => schemaKnowledgeStacks.id, { onDelete: 'cascade' }),
  /** The name of the list that holds the item, such as "files". */
  itemType: text().notNull(),
  itemId: text().notNull(),
  processingStatus: text().$type<KnowledgeStackItemStatus>().notNull(),
  /** Last stored page of a PDF. */
  checkpointPage: integer(),
}, table => [
  uniqueIndex('knowledgeStackComposeProgress_knowledgeStackId_itemType_itemId_unique').on(table.knowledgeStackId, table.itemType, table.itemId),
])
export type KnowledgeStackComposeProgressRow = typeof schemaKnowledgeStackComposeProgress.$inferSelect
