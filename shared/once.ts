/** Does a piece of work once: every call gets the answer of the first, also a failure. `shareRun` does it again later. */
export function once<T>(work: () => Promise<T>): () => Promise<T> {
  let answer: Promise<T> | undefined
  return () => answer ??= work()
}
