/** Calls at the same time share one run of the work. A later call does the work again, unlike with `once`. */
export function shareRun<T>(work: () => Promise<T>): () => Promise<T> {
  let running: Promise<T> | undefined
  return () => running ??= work().finally(() => running = undefined)
}
