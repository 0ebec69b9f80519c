/*
 * Defines the tables for attachments and their folders. Folders nest through a foreign key to
 * their own table, while an attachment's folderId is a plain indexed column, so the database does
 * not ensure that its folder exists. Details that differ by type lie together in the JSON column
 * metadata.
 */
import type { AnySQLiteColumn } from 'drizzle-orm/sqlite-core'
import type { TextGaps } from '#shared/channels/knowledgeStore.ts'
import { index, integer, sqliteTable, text } from 'drizzle-orm/sqlite-core'
import { folderColumns, id, isoNow, isoTime, json } from './columns.ts'

/**
 * The column type is written out because a table that refers to itself cannot have its type
 * inferred. Deleting a folder sets its subfolders' parent to null, which moves them to the top.
 */
export const schemaAttachmentsStudioFolders = sqliteTable('attachmentsStudioFolders', {
  ...folderColumns(),
  sortOrder: integer().notNull().default(-1),
  folderParentId: text().references((): AnySQLiteColumn => schemaAttachmentsStudioFolders.id, { onDelete: 'set null' }),
})
export type AttachmentsStudioFolderRow = typeof schemaAttachmentsStudioFolders.$inferSelect

export type AttachmentType = 'document' | 'image' | 'webpage' | 'youTubeLink'

/** Of a file its media type and size; of a web page or video what names and shows it. */
export interface AttachmentMetadata {
  type?: string
  size?: number
  documentMetadata?: Record<string, unknown>
  title?: string
  description?: string
  url?: string
  thumbnailUrl?: string
  thumbnailDataUrl?: string
  videoId?: string
  durationInSeconds?: number
  /** False where models get only the name. */
  hasText?: boolean
  /** What models do not get of the text. */
  gaps?: TextGaps
  /**
   * Other fields are allowed but unknown, so their type must be checked before use.
   */
  [field: string]: unknown
}

/**
 * The index on fileId is not unique, so several attachments can share one file.
 */
export const schemaAttachments = sqliteTable('attachments', {
  id: id(),
  type: text().$type<AttachmentType>().notNull(),
  name: text().notNull(),
  fileId: text().notNull(),
  metadata: json<AttachmentMetadata>(),
  folderId: text(),
  extras: json<Record<string, unknown>>(),
  shortDescription: text(),
  longDescription: text(),
  tags: json<string[]>(),
  processingStatus: text().$type<'notProcessed' | 'processing' | 'processed' | 'failed'>().notNull().default('notProcessed'),
  processedAt: isoTime(),
  createdAt: isoNow(),
  updatedAt: isoTime(),
}, table => [
  index('attachments_folderId_idx').on(table.folderId),
  index('attachments_fileId_idx').on(table.fileId),
])
export type AttachmentRow = typeof schemaAttachments.$inferSelect
