import { computed, ref } from 'vue'

/** The pause between two steps, one at a time. */
export function useTurnstileDelay() {
  const delayRemaining = ref(0)
  let timer: ReturnType<typeof setTimeout> | undefined
  let ticker: ReturnType<typeof setInterval> | undefined
  let complete: (() => void) | undefined

  function skipDelay(): void {
    clearTimeout(timer)
    clearInterval(ticker)
    delayRemaining.value = 0
    complete?.()
    complete = undefined
  }

  return {
    /** Whole seconds. */
    delayRemaining,
    isDelaying: computed(() => delayRemaining.value > 0),
    /** Resolves when the time is over or was skipped. */
    executeDelay(seconds: number): Promise<void> {
      return new Promise((resolve) => {
        complete = resolve
        delayRemaining.value = Math.ceil(seconds)
        ticker = setInterval(() => (delayRemaining.value = Math.max(0, delayRemaining.value - 1)), 1000)
        timer = setTimeout(skipDelay, seconds * 1000)
      })
    },
    skipDelay,
  }
}
