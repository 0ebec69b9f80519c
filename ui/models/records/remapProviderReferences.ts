import type { SQLiteColumn } from 'drizzle-orm/sqlite-core'
import { sql } from 'drizzle-orm'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import * as tables from '#ui/data/schema/schema.ts'

interface ProviderMove { sourceProviderId: string, targetProviderId: string }

/** Wherever a chosen model is stored, however deep within the column. */
const columns: SQLiteColumn[] = [
  tables.schemaConversationTextChatSplits.modelInfo,
  tables.schemaConversationTextMessages.modelInfo,
  tables.schemaConversationTextProjects.modelInfo,
  tables.schemaShadowPersonaOutputs.modelInfo,
  tables.schemaPersonas.partialModelInfo,
  tables.schemaPersonaVersions.partialModelInfo,
  tables.schemaTurnstiles.entries,
  tables.schemaTurnstiles.fallbackModelInfo,
  tables.schemaSplitPresets.templates,
  // Both have to change: a stack's index counts only while they name the same model.
  tables.schemaKnowledgeStacks.composeSettings,
  tables.schemaKnowledgeStacks.vectorInfo,
  tables.schemaSettings.value,
]

/** Makes every stored model of one provider name the record that this provider was merged into. */
export async function remapProviderReferences({ sourceProviderId, targetProviderId }: ProviderMove): Promise<Result<unknown>> {
  if (sourceProviderId === targetProviderId)
    return Result.ok()
  // The end of "providerId" and of "embeddingProviderId". Within a text the quotes would be escaped.
  const reference = (id: string) => `roviderId":${JSON.stringify(id)}`
  return Result.from(() => getWorkspaceDb().transaction(async (transaction) => {
    for (const column of columns) {
      await transaction.update(column.table)
        .set({ [column.name]: sql`replace(json(${column}), ${reference(sourceProviderId)}, ${reference(targetProviderId)})` })
        .where(sql`case when json_valid(${column}) then instr(json(${column}), ${reference(sourceProviderId)}) end`)
    }
  }))
}
