/** An engine does one thing at a time, in the order in which it was asked. The end of the program passes all of it, and so does `runInstead`. */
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
    /** What was asked for before is told to stop: an installation may take an hour. */
    runInstead<T>(task: () => Promise<T>): Promise<T> {
      work.abort(new Error('It was called off'))
      work = new AbortController()
      return run(() => task())
    },
    /** What runs is told to stop, and nothing else begins. */
    close: () => work.abort(new Error('The program is ending')),
  }
}
