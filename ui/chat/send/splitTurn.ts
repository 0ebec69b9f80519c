import { until } from '@vueuse/core'
import { computed, watch } from 'vue'
import { useStreamingFlag } from '#ui/core/conversations/streamingFlag.ts'
import { isSplitBusy, keepSplit, useSplitSubmittingFlag } from '../session/splitState.ts'

/** A split does one thing at a time: a caller that wants something from its model holds the split meanwhile. */
export function useSplitTurn(chatSplitId: string) {
  const isStreaming = useStreamingFlag(chatSplitId)
  /** A prompt is on its way to the model, or will be as soon as another reply is complete. */
  const isSubmitting = useSplitSubmittingFlag(chatSplitId)
  const isBusy = computed(() => isSplitBusy(chatSplitId))

  /** What Stop ends: all that the split has done since it was last free. */
  let stopper = new AbortController()
  function stopSignal(): AbortSignal {
    if (stopper.signal.aborted && !isBusy.value)
      stopper = new AbortController()
    return stopper.signal
  }

  /** Each hold keeps the split from taking a prompt, and the split's state, until the function that `hold` answers is called. */
  const holds = new Set<symbol>()
  function hold(): () => void {
    const letGo = keepSplit(chatSplitId)
    // Renews the signal: an earlier Stop must not end this.
    stopSignal()
    const own = Symbol(chatSplitId)
    holds.add(own)
    isSubmitting.value = true
    return () => {
      holds.delete(own)
      isSubmitting.value = holds.size > 0
      letGo()
    }
  }

  /** Holds the split until the model answers: then the reply does. The split's state is kept until the caller is done. */
  function holdUntilStreaming(): () => void {
    const letGo = keepSplit(chatSplitId)
    const release = hold()
    const stopWatching = watch(isStreaming, isOn => isOn && release(), { flush: 'sync' })
    return () => {
      stopWatching()
      release()
      letGo()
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
