/*
 * Finds the chat splits that have an attachment among their media outputs, leads to their
 * conversation, and takes an output out of one. The search looks at stored rows alone, while
 * removal changes the hydrated session in memory, if there is one, or else the row.
 */
import type { AttachmentHolder } from '#ui/data/attachments/attachmentHolders.ts'
import { eq, sql } from 'drizzle-orm'
import { conversationRoute } from '#ui/core/conversations/conversationRoute.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { schemaConversationTexts as conversations, schemaConversationTextChatSplits as splits } from '#ui/data/schema/schema.ts'

/** The outputs of media sessions. The attachments for the next prompt belong to the split, which has a holder of its own. */
export const mediaHolder: AttachmentHolder = {
  id: 'mediaSession',
  label: 'attachments.holders.mediaSession',
  icon: 'tabler:photo-video',
  order: 15,
  async find(attachmentId) {
    // Only the history counts: an id that is merely on the stage or in the context does not match.
    // A split without a history yields no rows here and is left out.
    const isOutput = sql`EXISTS (SELECT 1 FROM json_each(${splits.extras}, '$.imageStudioState.history') WHERE json_extract(value, '$.attachmentId') = ${attachmentId})`
    const fields = { id: splits.id, conversationId: splits.conversationId, title: conversations.title }
    const found = await getWorkspaceDb().select(fields).from(splits).leftJoin(conversations, eq(conversations.id, splits.conversationId)).where(isOutput)
    // The id is that of the split, so the conversation's id travels in the extras, where routeTo
    // reads it.
    return found.map(({ id, conversationId, title }) => ({ id, name: title || t('mediaStudio.untitled'), extras: { conversationId } }))
  },
  routeTo: ({ extras }) => conversationRoute({ cid: extras?.conversationId as string }),
  remove: ({ id }, attachmentId) => Result.from(async () => (await import('./mediaSession.ts')).forgetStoredOutput(id, attachmentId)),
  // Sessions leave out deleted outputs by themselves.
  removeAll: async () => {},
}
