import type { AnySQLiteColumn } from 'drizzle-orm/sqlite-core'
import { index, integer, sqliteTable, text } from 'drizzle-orm/sqlite-core'
import { createdAt, folderColumns, id, json, time } from './columns.ts'

export const schemaAttachmentsStudioFolders = sqliteTable('attachmentsStudioFolders', {
  ...folderColumns(),
  sortOrder: integer().notNull().default(-1),
  folderParentId: text().references((): AnySQLiteColumn => schemaAttachmentsStudioFolders.id, { onDelete: 'set null' }),
})
export type AttachmentsStudioFolderRow = typeof schemaAttachmentsStudioFolders.$inferSelect

export const schemaAttachments = sqliteTable('attachments', {
  id: id(),
  type: text().notNull(),
  name: text().notNull(),
  fileId: text().notNull(),
  metadata: json<Record<string, unknown>>(),
  folderId: text(),
  extras: json<Record<string, unknown>>(),
  shortDescription: text(),
  longDescription: text(),
  tags: json<string[]>(),
  processingStatus: text().notNull().default('notProcessed'),
  processedAt: time(),
  createdAt: createdAt(),
  updatedAt: time(),
}, table => [
  index('attachments_folderId_idx').on(table.folderId),
  index('attachments_fileId_idx').on(table.fileId),
])
export type AttachmentRow = typeof schemaAttachments.$inferSelect
