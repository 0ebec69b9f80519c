import { watch } from 'vue'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { useSplitPrompt } from '#ui/chat/split/splitState.ts'
import { useDraft } from '#ui/core/drafts.ts'

export const promptDraftKey = (owner: string): string => `prompt:${owner}`

/**
 * Whose drafts those of a split are: its own, or those of the next new conversation, for which waits what belongs to an unsaved one.
 * Nothing of a vapor conversation is kept.
 */
export function draftOwner(splitId: string): string | undefined {
  const session = useActiveTextConversationSession()
  const { id, isTransient, isVapor } = session.activeConversation
  const split = session.availableSplits.find(split => split.id === splitId)
  // While another conversation opens, this one's screen still stands for a moment.
  if (isVapor || split?.conversationId !== id)
    return undefined
  if (!isTransient)
    return splitId
  return split === session.visibleSplits[0] ? 'new' : undefined
}

/** What was typed since stays. Nobody keeps the draft in step while another conversation shows. */
export function forgetSentPrompt(splitId: string, sent: string): void {
  const prompt = useSplitPrompt(splitId)
  const draft = useDraft(() => promptDraftKey(splitId))
  if (prompt.value.startsWith(sent))
    prompt.value = prompt.value.slice(sent.length)
  if (draft.value?.startsWith(sent))
    draft.value = prompt.value || undefined
}

/** Keeps what is written in a split's composer until it is sent, also while another workspace is open. */
export function useStoredPrompt(splitId: string): void {
  const prompt = useSplitPrompt(splitId)

  watch([() => draftOwner(splitId), prompt], ([now, text], [before]) => {
    if (now === undefined)
      return
    const draft = useDraft(() => promptDraftKey(now))
    // The conversation has been saved.
    if (before && before !== now)
      useDraft(() => promptDraftKey(before)).value = undefined
    if (!before && !text)
      prompt.value = draft.value ?? ''
    else
      draft.value = text || undefined
  }, { immediate: true, flush: 'sync' })
}
