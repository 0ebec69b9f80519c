import type { SQLiteColumn, SQLiteTable } from 'drizzle-orm/sqlite-core'
import { and, inArray, sql } from 'drizzle-orm'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { schemaConversationTextMessages as messages, schemaShadowPersonaOutputs as outputs, schemaLiveContextResults as results } from '#ui/data/schema/schema.ts'

function isNotNamedIn(table: SQLiteTable, ids: SQLiteColumn) {
  return sql`${results.id} NOT IN (SELECT value FROM ${table}, json_each(CASE WHEN json_valid(${ids}) THEN ${ids} END) WHERE value NOT NULL)`
}

/** Deletes what was fetched for trials that the end of the program cut off, and for replies that were written anew. */
export async function deleteForgottenResults(): Promise<void> {
  const deleted = await Result.from(async () => {
    const db = getWorkspaceDb()
    // Searching all messages takes long, so it is only done for results whose prompt is gone.
    const found = await db.select({ id: results.id }).from(results).where(and(
      sql`NOT EXISTS (SELECT 1 FROM ${messages} WHERE ${messages.id} = ${results.messageId})`,
      isNotNamedIn(outputs, outputs.liveContextResultsIds),
    ))
    if (found.length > 0)
      await db.delete(results).where(and(inArray(results.id, found.map(({ id }) => id)), isNotNamedIn(messages, messages.liveContextResultsIds)))
  })
  if (deleted.isErr)
    logError('Data of live contexts that nothing names could not be removed', deleted.error)
}
