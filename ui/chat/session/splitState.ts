import { useStreamingFlag } from '#ui/core/conversations/streamingFlag.ts'
import { clearKeyedStatesOf, useKeyedState } from '#ui/core/keyedState.ts'
import { answerOf } from '#ui/core/room.ts'

/** States that stay when all else that is kept for a split goes: what was typed, and whether a model answers. */
const LASTING_STATES = ['text-chat-user-prompt', 'prompt-variables', 'is-streaming-message']

/** The composer's text. It outlasts the split's state: what was typed and not sent waits for its conversation to be opened again. */
export const useSplitPrompt = (splitId: string) => useKeyedState(`text-chat-user-prompt-${splitId}`, () => '')

/** Fills the composer's text right before it is sent or becomes a step, and answers it. */
export function fillPrompt(splitId: string, isStep?: boolean): string {
  const prompt = useSplitPrompt(splitId)
  return prompt.value = answerOf('fillVariables')?.(splitId, prompt.value, isStep) ?? prompt.value
}

/** Something of the split is on its way to a model. */
export const useSplitSubmittingFlag = (splitId: string) => useKeyedState(`is-submitting-message-${splitId}`, () => false)

/** A model answers in the split, or something else holds it, such as the summary of a context shield. It takes nothing new meanwhile. */
export const isSplitBusy = (splitId: string): boolean => useStreamingFlag(splitId).value || useSplitSubmittingFlag(splitId).value

const disposers = new Map<string, Set<() => void>>()

/** Runs when the split's state is torn down. */
export function onSplitCleanup(splitId: string, dispose: () => void): void {
  disposers.set(splitId, (disposers.get(splitId) ?? new Set()).add(dispose))
}

const keepers = new Map<string, Set<symbol>>()

/** Keeps a split's state until the function that it answers is called. The last one who lets go tears the state down. */
export function keepSplit(splitId: string): () => void {
  const own = Symbol(splitId)
  keepers.set(splitId, (keepers.get(splitId) ?? new Set()).add(own))
  return () => {
    const others = keepers.get(splitId)
    if (!others?.delete(own) || others.size > 0)
      return
    keepers.delete(splitId)
    cleanupSplitState({ chatSplitId: splitId })
  }
}

/** Whether something was made for a split after the last one had let go of it: nobody would ever end that. */
export const hasLostStores = (splitId: string): boolean => disposers.has(splitId) && !keepers.has(splitId)

/** Tears down everything that was kept for a split, so that it starts anew when it is shown again. Only forms, which nobody keeps, call this themselves. */
export function cleanupSplitState({ chatSplitId }: { chatSplitId: string }): void {
  disposers.get(chatSplitId)?.forEach(dispose => dispose())
  disposers.delete(chatSplitId)
  clearKeyedStatesOf(chatSplitId, LASTING_STATES)
}
