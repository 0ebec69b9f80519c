import { eq, sql } from 'drizzle-orm'
import { tryParseJson } from '#ui/core/json.ts'
import { Result } from '#ui/core/result.ts'
import { SETTINGS_KEYS } from '#ui/core/settings/settingKeys.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import {
  schemaConversationTextChatSplits,
  schemaConversationTextMessages,
  schemaConversationTextProjects,
  schemaSettings,
  schemaShadowPersonaOutputs,
} from '#ui/data/schema/schema.ts'

interface ProviderMove { sourceProviderId: string, targetProviderId: string }

const tables = [schemaConversationTextChatSplits, schemaConversationTextMessages, schemaConversationTextProjects, schemaShadowPersonaOutputs]

/** Lets everything that remembers a model of one provider record name another record, into which that one was folded. */
export async function remapProviderReferences({ sourceProviderId, targetProviderId }: ProviderMove): Promise<Result<unknown>> {
  if (sourceProviderId === targetProviderId)
    return Result.ok()
  return Result.from(() => getWorkspaceDb().transaction(async (transaction) => {
    for (const table of tables) {
      await transaction.update(table)
        .set({ modelInfo: sql`json_set(${table.modelInfo}, '$.providerId', ${targetProviderId})` })
        .where(sql`json_valid(${table.modelInfo}) and json_extract(${table.modelInfo}, '$.providerId') = ${sourceProviderId}`)
    }
    const setting = eq(schemaSettings.key, SETTINGS_KEYS.DEFAULT_MODEL)
    const [row] = await transaction.select().from(schemaSettings).where(setting)
    const defaultModel = tryParseJson(row?.value) as { providerId?: string } | null
    if (defaultModel?.providerId === sourceProviderId)
      await transaction.update(schemaSettings).set({ value: JSON.stringify({ ...defaultModel, providerId: targetProviderId }) }).where(setting)
  }))
}
