import { sql } from 'drizzle-orm'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { schemaConversationTextMessages as messages, schemaShadowPersonaOutputs as outputs, schemaConversationTextMessageRTD as searches } from '#ui/data/schema/schema.ts'

/** A reply names only its last search: the ones before would stay with their queries when the conversation is gone. */
export async function deleteForgottenSearches(): Promise<void> {
  const deleted = await Result.from(() => getWorkspaceDb().delete(searches).where(sql`
    NOT EXISTS (SELECT 1 FROM ${messages} WHERE ${messages.rtdId} = ${searches.id})
    AND NOT EXISTS (SELECT 1 FROM ${outputs} WHERE ${outputs.rtdId} = ${searches.id})`))
  if (deleted.isErr)
    logError('Web searches that nothing names could not be removed', deleted.error)
}
