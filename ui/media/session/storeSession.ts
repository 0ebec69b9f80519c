import type { MediaSession } from './mediaSession.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { updateConversationText } from '#ui/data/conversations/conversationTexts.ts'
import { toDatabaseTimestamp } from '#ui/data/timestamps.ts'

/** Outputs belong to stored rows: a new session is saved before its first one. False when that fails. */
export async function storeSession({ conversationId }: MediaSession, titleHint: string): Promise<boolean> {
  const { activeConversation, saveActiveConversation } = useActiveTextConversationSession()
  if (activeConversation.id === conversationId && activeConversation.isTransient)
    return saveActiveConversation({ titleHint })
  // Only messages renew this time by themselves, and a session in use must not be archived.
  await updateConversationText(conversationId, { lastActivityAt: toDatabaseTimestamp(new Date()) })
  return true
}
