/** The first call does the work, and every call gets that answer, also a failure. */
export function once<T>(work: () => Promise<T>): () => Promise<T> {
  let answer: Promise<T> | undefined
  return () => answer ??= work()
}
