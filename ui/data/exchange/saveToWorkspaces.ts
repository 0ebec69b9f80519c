import type { SQLiteTable } from 'drizzle-orm/sqlite-core'
import type { AttachmentRow, schemaSplitPresets } from '../schema/schema.ts'
import { and, eq, getTableColumns } from 'drizzle-orm'
import { logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { schemaAttachments } from '../schema/schema.ts'
import { useWorkspacesStore } from '../workspaces/workspacesStore.ts'
import { attachmentsBetween, withPlacedAttachments } from './placeAttachments.ts'
import { withWorkspaceDatabase } from './withWorkspaceDatabase.ts'

interface SaveOptions<T extends SQLiteTable> {
  sameIn?: (keyof T['$inferInsert'] & string)[]
  /** Files of this workspace that the rows name. */
  attachments?: AttachmentRow[]
}

/**
 * Writes the same rows into other workspaces, named by their slugs, and answers what was written. A workspace keeps
 * its own row where one has the same id, or the same values in the columns `sameIn`. A failure ends it; another try leaves out what is done.
 */
export function saveToWorkspaces<T extends SQLiteTable>(
  slugs: string[],
  table: T,
  rows: T['$inferInsert'][],
  { sameIn = [], attachments = [] }: SaveOptions<T> = {},
): Promise<Result<T['$inferSelect'][]>> {
  // The builder's types want to know which table it is.
  const target = table as unknown as typeof schemaSplitPresets
  const columns = getTableColumns(table)
  const written: unknown[] = []
  return Result.from(async () => {
    for (const slug of slugs) {
      const saved = await Result.from(() => withWorkspaceDatabase({ slug }, async (db) => {
        for (const row of rows) {
          const isThere = sameIn.length > 0 && await db.$count(target, and(...sameIn.map(name => eq(columns[name]!, row[name])))) > 0
          if (isThere)
            continue
          await withPlacedAttachments(db, slug, attachments, attachmentsBetween(useWorkspacesStore().activeWorkspace?.slug ?? '', slug), async (placed) => {
            if (placed.length > 0)
              await db.insert(schemaAttachments).values(placed).onConflictDoNothing()
            written.push(...await db.insert(target).values(row as typeof target.$inferInsert).onConflictDoNothing().returning())
          })
        }
      }))
      if (saved.isErr) {
        logWarn('Failed to save to workspace', slug, saved.error)
        throw saved.error
      }
    }
    return written as T['$inferSelect'][]
  })
}
