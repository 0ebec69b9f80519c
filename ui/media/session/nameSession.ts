/*
 * Carries the title of a session's first output over to its conversation: first to the stored row,
 * then to the copies on screen.
 */
import type { MediaSession } from './mediaSession.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { fetchConversationTextById, updateConversationText } from '#ui/data/conversations/conversationTexts.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { deriveOutputTitle } from '../outputs/outputTitle.ts'

/** The conversation bears the title of its first output, as long as it has none that the user has given it. */
export async function refreshSessionTitle({ conversationId, state }: MediaSession, formerTitle?: string): Promise<void> {
  // Undefined with an empty history, and empty for a blank name; both end the function below.
  const title = state.history[0]?.displayName.trim()
  const current = (await fetchConversationTextById(conversationId)).unwrap(row => row?.title, () => undefined)
  // Any other title is taken for the user's own and kept. Titles derived from earlier prompts
  // count as replaceable, too.
  const ownTitles = [formerTitle, t('conversation.newConversation'), ...state.promptHistory.map(({ prompt }) => deriveOutputTitle(prompt))]
  if (!title || current === undefined || current === title || !ownTitles.includes(current))
    return
  if ((await updateConversationText(conversationId, { title })).isErr)
    return
  // Reached only once the row is written, so a failed update leaves the project tree and the open
  // conversation with the old title.
  useConversationTextProjectsStore().updateConversationTextNodeTitle(conversationId, title)
  const { activeConversation } = useActiveTextConversationSession()
  if (activeConversation.id === conversationId)
    activeConversation.title = title
}
