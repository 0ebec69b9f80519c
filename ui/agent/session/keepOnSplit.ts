import type { SplitAttributes } from '#ui/chat/session/chatSplit.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { logError } from '#ui/core/log/log.ts'
import { updateConversationTextChatSplit } from '#ui/data/conversations/chatSplits.ts'

/** Remembers something on a split: in the open conversation, and in the row once there is one. `extras` are laid over the others. */
export async function keepOnSplit(splitId: string, { extras, ...columns }: SplitAttributes): Promise<void> {
  const split = useActiveTextConversationSession().availableSplits.find(({ id }) => id === splitId)
  if (split)
    Object.assign(split, columns, extras && { extras: { ...split.extras, ...extras } })
  if (split?.renderingProps.isTransient)
    return
  const stored = await updateConversationTextChatSplit(splitId, { ...columns, ...extras && { extras } })
  if (stored.isErr)
    logError('[agentMode] Failed to save what a split remembers', stored.error)
}
