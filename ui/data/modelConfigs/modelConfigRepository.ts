/*
 * Reads and writes the configs of language models, of which there is one per provider and model.
 * Both writes rely on that pair being unique: an insert that meets an existing pair becomes an
 * update of its row.
 */
import type { LanguageModelConfigRow } from '../schema/models.ts'
import { and, eq, sql } from 'drizzle-orm'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { schemaLanguageModelConfigs as configs } from '../schema/models.ts'

export interface ModelOfProvider { providerId: string, modelId: string }

/**
 * As a conflict target, SQLite accepts these columns just if a unique index or key covers exactly
 * them.
 */
const pair = [configs.providerId, configs.modelId]

export async function repoFetchAllLanguageModelConfigs(): Promise<LanguageModelConfigRow[]> {
  return getWorkspaceDb().select().from(configs)
}

/**
 * Undefined when there is no such config; a failed read rejects, unlike in the function below.
 */
export async function findModelConfig({ providerId, modelId }: ModelOfProvider): Promise<LanguageModelConfigRow | undefined> {
  return getWorkspaceDb().query.schemaLanguageModelConfigs.findFirst({
    where: and(eq(configs.providerId, providerId), eq(configs.modelId, modelId)),
  })
}

/** Null also when the read fails. */
export async function repoFetchOneModelConfig(model: ModelOfProvider): Promise<LanguageModelConfigRow | null> {
  return findModelConfig(model).then(row => row ?? null, () => null)
}

/** A model has one config: a second one takes the place of the first. */
export async function repoInsertLanguageModelConfig(row: typeof configs.$inferInsert): Promise<LanguageModelConfigRow[]> {
  // The id stays out of the update, so an existing row keeps its own, and the returned row can
  // have another id than the one passed in.
  const { id: _, ...values } = row
  return getWorkspaceDb().insert(configs).values(row).onConflictDoUpdate({ target: pair, set: values }).returning()
}

/** Copies the configs; where the target has one for the same model, it keeps what the source lacks. */
export async function repoMoveLanguageModelConfigsToProviderId(
  { sourceProviderId, targetProviderId }: { sourceProviderId: string, targetProviderId: string },
): Promise<void> {
  if (sourceProviderId === targetProviderId)
    return
  await getWorkspaceDb().transaction(async (transaction) => {
    const rows = await transaction
      .select({ modelId: configs.modelId, value: configs.value, extras: configs.extras, logo: configs.logo })
      .from(configs)
      .where(eq(configs.providerId, sourceProviderId))
    // Drizzle throws on an insert without rows.
    if (rows.length === 0)
      return
    // `excluded` is the row copied from the source, so its values win and the target's fill the
    // nulls. Source value A without a logo, over target value B with logo L, gives A with L. The
    // source rows stay.
    await transaction
      .insert(configs)
      .values(rows.map(row => ({ ...row, providerId: targetProviderId })))
      .onConflictDoUpdate({
        target: pair,
        set: {
          value: sql`coalesce(excluded.value, ${configs.value})`,
          extras: sql`coalesce(excluded.extras, ${configs.extras})`,
          logo: sql`coalesce(excluded.logo, ${configs.logo})`,
        },
      })
  })
}
