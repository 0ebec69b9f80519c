import { sqliteTable, text } from 'drizzle-orm/sqlite-core'
import { id, json } from './columns.ts'

export const schemaSplitPresets = sqliteTable('splitPresets', {
  id: id(),
  name: text().notNull(),
  type: text().notNull().default('conversationText'),
  templates: json<Record<string, unknown>[]>().notNull(),
})
export type SplitPresetRow = typeof schemaSplitPresets.$inferSelect
