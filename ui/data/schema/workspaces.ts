/*
 * Declares the tables for workspaces, for settings as pairs of key and text, and for
 * notifications. They have no foreign keys between them.
 */
import type { ColorIcon } from './selections.ts'
import { index, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core'
import { boolean, createdAt, id, json } from './columns.ts'

/**
 * The unique slug keeps two workspaces from sharing a folder name. Nothing here limits `isActive`
 * to one row, so switching means clearing the old one as well as setting the new.
 */
export const schemaWorkspaces = sqliteTable('workspaces', {
  id: id(),
  name: text().notNull(),
  /** Name of the folder. The default workspace keeps "default". */
  slug: text().notNull(),
  isActive: boolean().notNull().default(false),
  colorIcon: json<ColorIcon>(),
  extras: json<Record<string, unknown>>(),
}, table => [
  uniqueIndex('workspaces_slug_unique').on(table.slug),
])
export type WorkspaceRow = typeof schemaWorkspaces.$inferSelect

/**
 * A key has one row at most, so saving a setting again must update it.
 */
export const schemaSettings = sqliteTable('settings', {
  id: id(),
  key: text().notNull(),
  /** Text as it is, JSON text or the text of an encrypted envelope. */
  value: text(),
}, table => [
  uniqueIndex('settings_key_unique').on(table.key),
])
export type SettingRow = typeof schemaSettings.$inferSelect

/**
 * The indexes serve filtering by level and sorting by time.
 */
export const schemaNotifications = sqliteTable('notifications', {
  id: id(),
  level: text().notNull(),
  message: text().notNull(),
  metadata: json<Record<string, unknown>>(),
  createdAt: createdAt(),
}, table => [
  index('notificationsLevelIdx').on(table.level),
  index('notificationsCreatedAtIdx').on(table.createdAt),
])
export type NotificationRow = typeof schemaNotifications.$inferSelect
