/** An engine does one thing at a time, in the order in which it was asked. The end of the program passes all of it. */
export function createEngineQueue() {
  const end = new AbortController()
  let last: Promise<unknown> = Promise.resolve()

  return {
    run<T>(task: (signal: AbortSignal) => Promise<T>): Promise<T> {
      const result = last.then(() => {
        end.signal.throwIfAborted()
        return task(end.signal)
      })
      last = result.catch(() => {})
      return result
    },
    /** What runs is told to stop, and nothing else begins. */
    close: () => end.abort(new Error('The program is ending')),
  }
}
