/*
 * Reads, saves and deletes the user's presets in the workspace database. Each function gives back
 * a Result, so callers look at isOk or isErr. Saving validates the input first and touches the
 * database only if that succeeds.
 */
import type { LanguageModelParamsPresetRow } from '#ui/data/schema/schema.ts'
import { asc, eq } from 'drizzle-orm'
import { createInsertSchema } from 'drizzle-zod'
import { logError, logInfo } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { languageModelConfigInsert } from '#ui/data/modelConfigs/modelConfigs.ts'
import { schemaLanguageModelParamsPresets as table } from '#ui/data/schema/schema.ts'

export type ParamsPresetInput = Pick<LanguageModelParamsPresetRow, 'name' | 'value'>

/**
 * A preset's value is held to the same schema as the value of a model's config; the two unwraps
 * reach the schema inside its outer wrappers.
 */
const presetInsert = createInsertSchema(table, { value: languageModelConfigInsert.shape.value.unwrap().unwrap() })

export function fetchLanguageModelParamsPresets(): Promise<Result<LanguageModelParamsPresetRow[]>> {
  return Result.from(() => getWorkspaceDb().select().from(table).orderBy(asc(table.name)))
}

/** A preset of the same name is replaced. */
export async function saveLanguageModelParamsPreset(preset: ParamsPresetInput): Promise<Result<LanguageModelParamsPresetRow>> {
  logInfo('saveLanguageModelParamsPreset...')
  const { data, error } = presetInsert.safeParse(preset)
  if (!data) {
    logError('Failed to validate model params preset', error)
    return Result.err(error)
  }
  return Result.from(async () => {
    // The conflict is on the name, and only the value is set, so a replaced preset keeps its id.
    // In both cases the stored row is returned.
    const [saved] = await getWorkspaceDb().insert(table).values(data).onConflictDoUpdate({ target: table.name, set: { value: data.value } }).returning()
    if (!saved) {
      logError('Failed to insert new model params preset')
      throw new Error('Failed to insert model params preset')
    }
    return saved
  })
}

/**
 * An id that no row has deletes nothing and is no error to the database.
 */
export function deleteLanguageModelParamsPreset(id: string): Promise<Result<unknown>> {
  return Result.from(() => getWorkspaceDb().delete(table).where(eq(table.id, id)))
}
