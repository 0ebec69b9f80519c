/*
 * Stores, lists, changes, copies and deletes split presets in the open workspace's database. New
 * and changed presets pass through `check`, which validates them with `splitPresetRecord`; the
 * same schema also reads imported archives. The functions that answer a `Result` do their work
 * inside `Result.from`, so the helpers may simply throw. `insertSplitPresets` does not validate
 * and answers a bare promise, for callers that have checked their rows and catch errors
 * themselves.
 */
import type { SplitPresetRow, SplitPresetTemplate } from '../schema/splitPresets.ts'
import { asc, eq, inArray, sql } from 'drizzle-orm'
import { z } from 'zod'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { deleting } from '../deleting.ts'
import { schemaSplitPresets as presets } from '../schema/schema.ts'
import { makeUniqueName } from '../tools/uniqueName.ts'

export interface NewSplitPreset { name: string, type?: string, templates: SplitPresetTemplate[] }

/**
 * Loose objects keep the fields that are not named here, such as `isSelected`; a strict list would
 * lose them on saving.
 */
const references = z.looseObject({ id: z.string() }).array()
const named = z.looseObject({ id: z.string() }).nullish()
const model = z.looseObject({ id: z.string(), providerId: z.string() }).nullish()

/** What is not listed passes through. */
const template = z.looseObject({
  id: z.string().optional(),
  modelInfo: model,
  systemPrompt: z.looseObject({ text: z.string() }).nullish(),
  userPrompt: z.string().nullish(),
  selectableAttachments: references.nullish(),
  toolsetsInfo: z.looseObject({ toolsetIds: z.string().array() }).nullish(),
  knowledgeStacksInfo: z.looseObject({ knowledgeStackIds: z.string().array() }).nullish(),
  liveContextsInfo: z.looseObject({ liveContextIds: z.string().array() }).nullish(),
  personaInfo: named,
  userPersonaInfo: named,
  crewInfo: named,
  splitSize: z.number().positive().nullish(),
  syncEntities: z.string().array().nullish(),
  turnstileEntries: z.looseObject({ partialSelectableAttachments: references.nullish() }).array().nullish(),
  turnstileFallbackModelInfo: model,
  turnstileUserInputVariables: z.record(z.string(), z.string()).nullish(),
  conversationShadowPersonaSettings: z.looseObject({ shadowPersonaId: z.string(), monitoredSplits: z.string().array() }).nullish(),
})
/**
 * Changes what it reads: the name is trimmed and must not be empty then, and a missing type
 * becomes "conversationText". An empty list of templates is allowed.
 */
export const splitPresetRecord = z.object({ name: z.string().trim().min(1), type: z.string().default('conversationText'), templates: template.array() })

/** In the order in which they were made. */
export const listSplitPresets = (): Promise<Result<SplitPresetRow[]>> => Result.from(() => getWorkspaceDb().select().from(presets).orderBy(asc(sql`rowid`)))

/** Stores all presets or none. */
export const insertSplitPresets = (rows: NewSplitPreset[]): Promise<SplitPresetRow[]> => getWorkspaceDb().insert(presets).values(rows).returning().execute()

/**
 * Use what it answers, not what was passed in: only the answer has the trimmed name and the
 * default type.
 */
function check(preset: NewSplitPreset): Required<NewSplitPreset> {
  const parsed = splitPresetRecord.safeParse(preset)
  if (parsed.success)
    return parsed.data as Required<NewSplitPreset>
  logError('Failed to validate split preset', parsed.error)
  throw parsed.error
}

/**
 * SQL does not fail when no row matches, so an empty answer is turned into an error here.
 */
function onlyRow([row]: SplitPresetRow[], failure: string): SplitPresetRow {
  if (!row)
    throw new Error(failure)
  return row
}

export function saveNewSplitPreset(preset: NewSplitPreset): Promise<Result<SplitPresetRow>> {
  return Result.from(async () => onlyRow(await insertSplitPresets([check(preset)]), 'Failed to insert split preset'))
}

/**
 * Replaces name, type and templates together. A preset given without a type is stored as
 * "conversationText", whatever the row had before. An unknown id gives an error.
 */
export function updateSplitPresetById(id: string, preset: NewSplitPreset): Promise<Result<SplitPresetRow>> {
  return Result.from(async () =>
    onlyRow(await getWorkspaceDb().update(presets).set(check(preset)).where(eq(presets.id, id)).returning(), 'Failed to update split preset'),
  )
}

export function deleteSplitPresetsByIds(ids: string[]): Promise<Result<SplitPresetRow[]>> {
  // Answers the deleted rows, not just their number.
  return Result.from(() => deleting('splitPreset', getWorkspaceDb().delete(presets).where(inArray(presets.id, ids)).returning()))
}

/** Under a name of its own. */
export function copySplitPresetRow({ name, type, templates }: SplitPresetRow): Promise<Result<SplitPresetRow>> {
  return Result.from(async () => {
    const names = (await listSplitPresets()).unwrap().map(preset => preset.name)
    // The row comes from the database and is not validated again. With "First" taken, the copy is
    // called "First 2"; the id is left out, so the copy does not clash with its original.
    return onlyRow(await insertSplitPresets([{ name: makeUniqueName(name, names), type, templates }]), 'Failed to insert split preset')
  })
}
