/** An engine does one thing at a time, in the order in which it was asked. Only the end of the program and `runInstead` stop earlier tasks. */
export function createEngineQueue() {
  let work = new AbortController()
  let last: Promise<unknown> = Promise.resolve()

  function run<T>(task: (signal: AbortSignal) => Promise<T>): Promise<T> {
    const { signal } = work
    const result = last.then(() => {
      signal.throwIfAborted()
      return task(signal)
    })
    last = result.catch(() => {})
    return result
  }

  return {
    run,
    /** Stops all earlier tasks first: an installation may take an hour. */
    runInstead<T>(task: () => Promise<T>): Promise<T> {
      work.abort(new Error('It was called off'))
      work = new AbortController()
      return run(() => task())
    },
    /** Stops the running task, and begins no other. */
    close: () => work.abort(new Error('The program is ending')),
  }
}
