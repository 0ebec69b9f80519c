import { watch } from 'vue'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { useSplitPrompt } from '#ui/chat/split/splitState.ts'
import { useDraft } from '#ui/core/drafts.ts'

/**
 * Keeps what is written in a split's composer until it is sent, also while another workspace is open.
 * What belongs to an unsaved conversation waits for the next new one. Nothing of a vapor conversation is kept.
 */
export function useStoredPrompt(splitId: string): void {
  const session = useActiveTextConversationSession()
  const prompt = useSplitPrompt(splitId)

  function key(): string | undefined {
    const { id, isTransient, isVapor } = session.activeConversation
    const split = session.availableSplits.find(split => split.id === splitId)
    // While another conversation opens, this one's composer still stands for a moment.
    if (isVapor || split?.conversationId !== id)
      return undefined
    if (!isTransient)
      return `prompt:${splitId}`
    return split === session.visibleSplits[0] ? 'prompt:new' : undefined
  }

  watch([key, prompt], ([now, text], [before]) => {
    if (now === undefined)
      return
    const draft = useDraft(() => now)
    // The conversation has been saved.
    if (before && before !== now)
      useDraft(() => before).value = undefined
    if (!before && !text)
      prompt.value = draft.value ?? ''
    else
      draft.value = text || undefined
  }, { immediate: true, flush: 'sync' })
}
