import type { MediaSession } from './mediaSession.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'

/** Outputs belong to stored rows: a new session is saved before its first one. False when that fails. */
export async function storeSession({ conversationId }: MediaSession, titleHint: string): Promise<boolean> {
  const { activeConversation, saveActiveConversation } = useActiveTextConversationSession()
  return activeConversation.id !== conversationId || !activeConversation.isTransient || saveActiveConversation({ titleHint })
}
