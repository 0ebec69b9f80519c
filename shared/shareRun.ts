/** Calls at the same time share one run of the work. The next one begins another. */
export function shareRun<T>(work: () => Promise<T>): () => Promise<T> {
  let running: Promise<T> | undefined
  return () => running ??= work().finally(() => running = undefined)
}
