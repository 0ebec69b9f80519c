/*
 * Stores the last value of each variable of a prompt, one row for each prompt and variable name,
 * and reads them back as a plain record.
 */
import type { PromptVariableValueRow } from '../schema/schema.ts'
import { eq, sql } from 'drizzle-orm'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { schemaPromptsVariableValues as values } from '../schema/schema.ts'

/** What the user typed last for each variable of a prompt. */
export function fetchPromptVariableValues(promptId: string): Promise<Result<Record<string, string>>> {
  return Result.from(async () => {
    const rows = await getWorkspaceDb().select().from(values).where(eq(values.promptId, promptId))
    // A stored null becomes an empty string, so callers get strings throughout.
    return Object.fromEntries(rows.map(({ variableName, value }) => [variableName, value ?? '']))
  })
}

/** Variables that are not named keep their values. */
export function savePromptVariableValues(promptId: string, record: Record<string, string>): Promise<Result<PromptVariableValueRow[]>> {
  return Result.from(async () => {
    const rows = Object.entries(record).map(([variableName, value]) => ({ promptId, variableName, value }))
    // Drizzle refuses an insert without rows, so an empty record is answered before the database
    // is asked.
    if (!rows.length)
      return []
    // "excluded" is the row that could not be inserted. With name "Ann" stored, saving name "Bo"
    // overwrites that one row.
    return getWorkspaceDb().insert(values).values(rows).onConflictDoUpdate({
      target: [values.promptId, values.variableName],
      set: { value: sql`excluded.value`, updatedAt: sql`CURRENT_TIMESTAMP` },
    }).returning()
  })
}
