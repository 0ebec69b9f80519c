import { until } from '@vueuse/core'
import { computed, watch } from 'vue'
import { useStreamingFlag } from '#ui/core/conversations/streamingFlag.ts'
import { useActiveTextConversationSession } from '../session/activeTextConversationSession.ts'
import { cleanupSplitState, useSplitSubmittingFlag } from '../session/splitState.ts'

/** A split does one thing at a time: a caller that wants something from its model holds the split meanwhile. */
export function useSplitTurn(chatSplitId: string) {
  const session = useActiveTextConversationSession()
  const isStreaming = useStreamingFlag(chatSplitId)
  /** A prompt is on its way to the model, or will be as soon as another reply is complete. */
  const isSubmitting = useSplitSubmittingFlag(chatSplitId)
  const isBusy = computed(() => isStreaming.value || isSubmitting.value)

  /** What Stop ends: all that the split has done since it was last free. */
  let stopper = new AbortController()
  function stopSignal(): AbortSignal {
    if (stopper.signal.aborted && !isBusy.value)
      stopper = new AbortController()
    return stopper.signal
  }

  /** Each hold keeps the split from taking a prompt. The function that `hold` answers ends the hold and tells whether it was still on. */
  const holds = new Set<symbol>()
  function hold(): () => boolean {
    // Renews the signal: an earlier Stop must not end this.
    stopSignal()
    const own = Symbol(chatSplitId)
    holds.add(own)
    isSubmitting.value = true
    return () => {
      const wasHeld = holds.delete(own)
      isSubmitting.value = holds.size > 0
      // The user may have left the conversation meanwhile; the split's state was kept until now.
      if (wasHeld && !session.availableSplits.some(({ id }) => id === chatSplitId))
        cleanupSplitState({ chatSplitId })
      return wasHeld
    }
  }

  /** Holds the split until the model answers: then the reply does. */
  function holdUntilStreaming(): () => boolean {
    const release = hold()
    const stopWatching = watch(isStreaming, isOn => isOn && release(), { flush: 'sync' })
    return () => {
      stopWatching()
      return release()
    }
  }

  /** For replies that no prompt asks for. Answers nothing when the split is busy. */
  async function whileFree<T>(work: () => Promise<T>): Promise<T | undefined> {
    if (isBusy.value)
      return undefined
    const release = hold()
    try {
      return await work()
    }
    finally {
      release()
    }
  }

  async function untilFree(): Promise<void> {
    // Another caller may have waited for the same moment.
    while (isBusy.value)
      await until(isBusy).toBe(false)
  }

  return { isStreaming, isBusy, stopSignal, stopStreaming: () => stopper.abort(), hold, holdUntilStreaming, whileFree, untilFree }
}
