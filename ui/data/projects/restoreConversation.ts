import type { ConversationTextRow } from '../schema/schema.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { Result } from '#ui/core/result.ts'
import { announceConversation, unarchiveConversationTexts } from '../conversations/conversationTexts.ts'
import { useConversationTextProjectsStore } from './conversationTextProjectsStore.ts'

/** Takes a conversation out of the archive: back into its project, or into "Misc" when that is gone. */
export function restoreConversation(id: string): Promise<Result<ConversationTextRow>> {
  return Result.from(async () => {
    const projects = useConversationTextProjectsStore()
    const [row] = (await unarchiveConversationTexts([id])).unwrap()
    if (!row)
      throw new Error(t('studio3.conversation.feedback.conversationGone'))
    await projects.insertConversationTextInProjectTree(row)
    projects.archivedConversations = projects.archivedConversations.filter(other => other.id !== id)
    announceConversation(row)
    return row
  })
}
