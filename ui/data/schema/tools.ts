/*
 * Declares the tables for tools, toolsets and live contexts with their folders. A tool joins a
 * toolset through a row in `toolsToToolsets`, and a configuration can belong to that link or to
 * the tool by itself. Deleting a tool therefore clears both its links and its configurations.
 */
import type { McpServerConfig } from '#shared/tools/mcpServerConfig.ts'
import type { ColorIcon } from './selections.ts'
import { sql } from 'drizzle-orm'
import { integer, sqliteTable, text } from 'drizzle-orm/sqlite-core'
import { boolean, createdAt, folderColumns, id, json, time } from './columns.ts'

export const schemaToolFolders = sqliteTable('toolFolders', {
  ...folderColumns(),
})
export type ToolFolderRow = typeof schemaToolFolders.$inferSelect

export const schemaToolsetFolders = sqliteTable('toolsetFolders', {
  ...folderColumns(),
})

export const schemaLiveContextFolders = sqliteTable('liveContextFolders', {
  ...folderColumns(),
})

/**
 * Two ids need telling apart: other tables refer to `id`, while `toolId` here is the key used in
 * files. In the tables below, a column called `toolId` holds this table's `id`.
 */
export const schemaTools = sqliteTable('tools', {
  id: id(),
  /** The server's key under `mcpServers` in files. The database does not force it to be unique. */
  toolId: text().notNull(),
  name: text().notNull(),
  config: json<McpServerConfig>().notNull(),
  notes: text(),
  provider: text(),
  compatibility: json<unknown>(),
  colorIcon: json<ColorIcon>(),
  folderId: text(),
  extras: json<Record<string, unknown>>(),
  createdAt: createdAt(),
  updatedAt: time().default(sql`CURRENT_TIMESTAMP`),
})
export type ToolRow = typeof schemaTools.$inferSelect

export const schemaToolsets = sqliteTable('toolsets', {
  id: id(),
  name: text().notNull(),
  priority: integer(),
  notes: text(),
  colorIcon: json<ColorIcon>(),
  folderId: text(),
  extras: json<Record<string, unknown>>(),
  createdAt: createdAt(),
})
export type ToolsetRow = typeof schemaToolsets.$inferSelect

/**
 * The link has an id of its own because configurations refer to it. Removing a tool from a toolset
 * and adding it again makes a new link, which the old configuration doesn't match unless the old
 * id is used again.
 */
export const schemaToolsToToolsets = sqliteTable('toolsToToolsets', {
  id: id(),
  /** Points at `tools.id`. */
  toolId: text().notNull().references(() => schemaTools.id, { onDelete: 'cascade' }),
  provider: text(),
  toolsetId: text().notNull().references(() => schemaToolsets.id, { onDelete: 'cascade' }),
  extras: json<Record<string, unknown>>(),
})
export type ToolToToolsetRow = typeof schemaToolsToToolsets.$inferSelect

/** Stands for a toolset in the configuration that a tool has outside of all toolsets. Stored with users' data. */
export const DEFAULT_TOOLSET_ID_FOR_TOOL_CONFIGS = '__VORN__TOOLSET__DEFAULT__'

/**
 * `toolsToToolsetsId` can't be a foreign key, because it may hold the default constant, which is
 * no link's id. So a deleted link or toolset leaves its configurations behind, and they go when
 * the tool itself is deleted.
 */
export const schemaToolConfigs = sqliteTable('toolConfigs', {
  id: id(),
  toolId: text().notNull().references(() => schemaTools.id, { onDelete: 'cascade' }),
  provider: text(),
  customArgs: text(),
  args: json<Record<string, string>>(),
  env: json<Record<string, string>>(),
  /** Id of a link, nothing, or `DEFAULT_TOOLSET_ID_FOR_TOOL_CONFIGS`. */
  toolsToToolsetsId: text(),
  extras: json<Record<string, unknown>>(),
  createdAt: createdAt(),
})
export type ToolConfigRow = typeof schemaToolConfigs.$inferSelect

/** What is asked, and what becomes of the answer. */
export interface LiveContextPayload {
  /**
   * Required, though the table's default payload starts with an empty one.
   */
  url: string
  method?: 'get' | 'post'
  headers?: Record<string, string> | null
  body?: string | null
  /** Text of a function body. */
  processingFunction?: string | null
}

/**
 * `payload` is one JSON value, so a change to a single header rewrites it whole. `type` is free
 * text as far as the database is concerned.
 */
export const schemaLiveContexts = sqliteTable('liveContexts', {
  id: id(),
  name: text().notNull(),
  type: text().notNull(),
  notes: text(),
  prompt: text(),
  colorIcon: json<ColorIcon>(),
  payload: json<LiveContextPayload>(() => ({ url: '' })).notNull(),
  folderId: text(),
  extras: json<Record<string, unknown>>(),
  createdAt: createdAt(),
})
export type LiveContextRow = typeof schemaLiveContexts.$inferSelect

/**
 * Both ids may be null and neither is a foreign key, so a result can outlast its message and its
 * live context. A result counts as not selected until `isSelected` is set.
 */
export const schemaLiveContextResults = sqliteTable('liveContextResults', {
  id: id(),
  messageId: text(),
  liveContextId: text(),
  data: json<{ content?: string, prompt?: string, fetchedAt?: string }>(),
  isSelected: boolean().notNull().default(false),
})
export type LiveContextResultRow = typeof schemaLiveContextResults.$inferSelect
