const LONGEST_STEP_MS = 60_000

/** Runs something after a time that counts on while the computer sleeps, when timers rest, and also when the clock is set back. Answers how to call it off. */
export function afterTime(ms: number, run: () => void): () => void {
  let timer: ReturnType<typeof setTimeout>
  function wait(left: number): void {
    const step = Math.min(left, LONGEST_STEP_MS)
    const begin = Date.now()
    timer = setTimeout(() => {
      const rest = left - Math.max(step, Date.now() - begin)
      if (rest > 0)
        wait(rest)
      else
        run()
    }, step)
  }
  wait(ms)
  return () => clearTimeout(timer)
}
