import type { EffectiveStacksInfo } from './querySettings.ts'
import type { StacksQueryResult } from './queryStacks.ts'
import { sql } from 'drizzle-orm'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { saveConversationTextMessageKnowledgeStackChunks } from '#ui/data/conversations/messageSideRows.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { schemaConversationTextMessageKnowledgeStackChunks as kept, schemaConversationTextMessages as messages, schemaShadowPersonaOutputs as outputs } from '#ui/data/schema/schema.ts'

/** Keeps what a reply was given to read. Answers the record's id, which the reply names; without one the reply comes all the same. */
export async function keepChunks(
  { chunks, totalChunksRetrieved, searchQuery, structuredQueryMetadata, fullContentDocumentReferences }: StacksQueryResult,
  settings: EffectiveStacksInfo,
): Promise<string | undefined> {
  const usedFullContentContext = fullContentDocumentReferences.length > 0
  const saved = await saveConversationTextMessageKnowledgeStackChunks([{
    searchQuery,
    knowledgeStackIds: settings.knowledgeStackIds,
    totalChunksRetrieved,
    chunks: chunks.map(chunk => ({ ...chunk })),
    querySettings: settings,
    extras: {
      ...structuredQueryMetadata && { structuredQueryMetadata },
      usedFullContentContext,
      ...usedFullContentContext && { fullContentDocumentReferences },
    },
  }])
  if (saved.isErr)
    logError('saveKnowledgeStackChunks: Failed to save knowledge stack chunks', saved.error)
  return saved.unwrap(([row]) => row?.id, () => undefined)
}

/** Kept chunks hold texts of the user's sources, and must not outlive the replies that were written from them. */
export async function deleteForgottenChunks(): Promise<void> {
  const deleted = await Result.from(() => getWorkspaceDb().delete(kept).where(sql`
    NOT EXISTS (SELECT 1 FROM ${messages} WHERE ${messages.knowledgeStackChunksId} = ${kept.id})
    AND NOT EXISTS (SELECT 1 FROM ${outputs} WHERE ${outputs.knowledgeStackChunksId} = ${kept.id})`))
  if (deleted.isErr)
    logError('Chunks of deleted replies could not be removed', deleted.error)
}
