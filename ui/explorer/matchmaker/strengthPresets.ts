/*
 * Reads, saves and deletes the presets in the database of the open workspace, and hands each
 * outcome back as a Result. Input is checked for its shape before it is written, while the finer
 * cleaning of the weights waits until they are read, where readGravity does it. Each call asks for
 * the workspace database anew, so no connection is kept here.
 */
import type { ModelMatchmakerStrengthPresetRow } from '#ui/data/schema/schema.ts'
import type { StrengthWeight } from './strengths.ts'
import { desc, eq, sql } from 'drizzle-orm'
import { createInsertSchema } from 'drizzle-zod'
import { z } from 'zod'
import { logError, logInfo } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { schemaModelMatchmakerStrengthPresets as table } from '#ui/data/schema/schema.ts'
import { readGravity } from './strengths.ts'

export interface StrengthPresetInput { name: string, payload: { gravity: StrengthWeight[] } | null }

/**
 * Checks only the shape of the payload: unknown keys and values such as 130 pass here, and
 * readGravity drops or clamps them when the rows are fetched.
 */
const presetInsert = createInsertSchema(table, { payload: z.object({ gravity: z.object({ key: z.string(), value: z.number() }).array() }).nullable() })

/** Newest first. */
export function fetchModelMatchmakerStrengthPresets(): Promise<Result<ModelMatchmakerStrengthPresetRow[]>> {
  return Result.from(async () => {
    // The rowid settles the order of rows that share the same creation time.
    const rows = await getWorkspaceDb().select().from(table).orderBy(desc(table.createdAt), desc(sql`rowid`))
    // A row without a payload gets an empty list of weights, so readers needn't handle null.
    return rows.map(row => ({ ...row, payload: { gravity: readGravity(row.payload?.gravity) } }))
  })
}

/** A preset of the same name is replaced. */
export async function saveModelMatchmakerStrengthPreset(preset: StrengthPresetInput): Promise<Result<ModelMatchmakerStrengthPresetRow>> {
  logInfo('saveModelMatchmakerStrengthPreset...')
  const { data, error } = presetInsert.safeParse(preset)
  if (!data) {
    logError('Failed to validate model matchmaker strength preset', error)
    return Result.err(error)
  }
  return Result.from(async () => {
    // On a name already taken only the payload changes: the row keeps its id, and also its
    // creation time, so it doesn't move to the top of the list.
    const [saved] = await getWorkspaceDb().insert(table).values(data).onConflictDoUpdate({ target: table.name, set: { payload: data.payload } }).returning()
    if (!saved) {
      logError('Failed to insert new model matchmaker strength preset')
      throw new Error('Failed to insert model matchmaker strength preset')
    }
    return saved
  })
}

export function deleteModelMatchmakerStrengthPreset(id: string): Promise<Result<ModelMatchmakerStrengthPresetRow>> {
  return Result.from(async () => {
    // An id that matches no row returns an empty array, which leaves `deleted` undefined.
    const [deleted] = await getWorkspaceDb().delete(table).where(eq(table.id, id)).returning()
    if (!deleted)
      throw new Error('Failed to delete model matchmaker strength preset')
    return deleted
  })
}
