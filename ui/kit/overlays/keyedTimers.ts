/** Timers of which each key has one: a new request takes the place of the pending one. */
export function createKeyedTimers() {
  const timers = new Map<string, ReturnType<typeof setTimeout>>()

  function debounce(run: () => void, delay = 0, key = 'default'): void {
    clearTimeout(timers.get(key))
    timers.set(key, setTimeout(() => {
      timers.delete(key)
      run()
    }, delay))
  }

  function cancel(key = 'default'): void {
    clearTimeout(timers.get(key))
    timers.delete(key)
  }

  function clear(): void {
    for (const timer of timers.values())
      clearTimeout(timer)
    timers.clear()
  }

  return { debounce, cancel, clear }
}
