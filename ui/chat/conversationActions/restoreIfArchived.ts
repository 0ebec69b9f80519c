import { t } from '#ui/core/i18n/i18n.ts'
import { fetchConversationTextById } from '#ui/data/conversations/conversationTexts.ts'
import { restoreAndTell } from './restoreAndTell.ts'

/** A new message, or a question of an agent, takes its conversation out of the archive, also when no model answers or the user has opened another chat. */
export async function restoreIfArchived(conversationId: string): Promise<void> {
  const archivedAt = (await fetchConversationTextById(conversationId)).unwrap(row => row?.archivedAt, () => undefined)
  if (archivedAt)
    await restoreAndTell(conversationId, t('conversation.archive.autoUnarchivedToast'))
}
