/** Fails as soon as the signal fires, whatever the work is still waiting for. */
export function untilAborted<T>(work: Promise<T>, signal: AbortSignal): Promise<T> {
  let stop = () => {}
  const aborted = new Promise<never>((_, reject) => stop = () => reject(signal.reason))
  signal.aborted ? stop() : signal.addEventListener('abort', stop, { once: true })
  const first = Promise.race([work, aborted])
  // Composing a large stack waits thousands of times with one signal, which would hold all that came of it.
  const forget = () => signal.removeEventListener('abort', stop)
  first.then(forget, forget)
  return first
}
