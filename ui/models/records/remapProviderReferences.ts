import type { SQLiteColumn, SQLiteTable } from 'drizzle-orm/sqlite-core'
import { and, eq, sql } from 'drizzle-orm'
import { Result } from '#ui/core/result.ts'
import { SETTINGS_KEYS } from '#ui/core/settings/settingKeys.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import {
  schemaConversationTextChatSplits,
  schemaConversationTextMessages,
  schemaConversationTextProjects,
  schemaKnowledgeStacks,
  schemaSettings,
  schemaShadowPersonaOutputs,
} from '#ui/data/schema/schema.ts'

interface ProviderMove { sourceProviderId: string, targetProviderId: string }

/** Where a provider is named within a column, and for settings in which of them. */
interface Place { table: SQLiteTable, column: SQLiteColumn, path: string, setting?: string }

const places: Place[] = [
  ...[schemaConversationTextChatSplits, schemaConversationTextMessages, schemaConversationTextProjects, schemaShadowPersonaOutputs].map(table => ({ table, column: table.modelInfo, path: '$.providerId' })),
  // A stack compares the two: its index is good as long as they name the same model.
  { table: schemaKnowledgeStacks, column: schemaKnowledgeStacks.composeSettings, path: '$.embeddingModel.providerId' },
  { table: schemaKnowledgeStacks, column: schemaKnowledgeStacks.vectorInfo, path: '$.embeddingProviderId' },
  { table: schemaSettings, column: schemaSettings.value, path: '$.providerId', setting: SETTINGS_KEYS.DEFAULT_MODEL },
  { table: schemaSettings, column: schemaSettings.value, path: '$.embeddingModel.providerId', setting: SETTINGS_KEYS.KNOWLEDGE_STACK.COMPOSE_DEFAULTS },
]

/** Lets everything that remembers a model of one provider record name another record, into which that one was folded. */
export async function remapProviderReferences({ sourceProviderId, targetProviderId }: ProviderMove): Promise<Result<unknown>> {
  if (sourceProviderId === targetProviderId)
    return Result.ok()
  return Result.from(() => getWorkspaceDb().transaction(async (transaction) => {
    for (const { table, column, path, setting } of places) {
      await transaction.update(table)
        .set({ [column.name]: sql`json_set(${column}, ${path}, ${targetProviderId})` })
        .where(and(setting ? eq(schemaSettings.key, setting) : undefined, sql`json_valid(${column}) and json_extract(${column}, ${path}) = ${sourceProviderId}`))
    }
  }))
}
