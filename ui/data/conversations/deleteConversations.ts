/*
 * Deletes the conversations that match a condition and then tells listeners which splits and
 * conversations are gone. The splits are read first, because afterwards nothing would link them to
 * the condition. `announceDeletedConversations` can also be called by code that deletes in its own
 * way, with splits from `selectSplitsOf`.
 */
import type { SQL } from 'drizzle-orm'
import type { ConversationTextRow } from '../schema/schema.ts'
import { eq } from 'drizzle-orm'
import { announceDeletion } from '#ui/core/deletions.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { schemaConversationTextChatSplits as chatSplits, schemaConversationTexts as conversations } from '../schema/schema.ts'
import { flushAgentSessionCleanup, queueAgentSessionCleanup } from './agentSessionCleanup.ts'

/** The splits that are deleted with these conversations. Read them before. */
export function selectSplitsOf(condition: SQL | undefined) {
  return getWorkspaceDb()
    .select({ id: chatSplits.id, agentSessionId: chatSplits.agentSessionId })
    .from(chatSplits)
    .innerJoin(conversations, eq(chatSplits.conversationId, conversations.id))
    .where(condition)
}

/** Also announces the splits, since some listeners know only these. */
export async function announceDeletedConversations(
  deleted: readonly { id: string }[],
  splits: readonly { id: string, agentSessionId: string | null }[],
): Promise<void> {
  // All sessions are queued before the one flush, which is not awaited, so deletion doesn't wait
  // for that cleanup.
  splits.forEach(({ agentSessionId }) => queueAgentSessionCleanup(agentSessionId))
  void flushAgentSessionCleanup()
  await announceDeletion('split', splits.map(({ id }) => id))
  await announceDeletion('conversation', deleted.map(({ id }) => id))
}

export async function deleteConversations(condition: SQL | undefined): Promise<ConversationTextRow[]> {
  const db = getWorkspaceDb()
  // The order within the batch matters: after the delete, the join would find no splits.
  const [splits, deleted] = await db.batch([selectSplitsOf(condition), db.delete(conversations).where(condition).returning()])
  await announceDeletedConversations(deleted, splits)
  return deleted
}
