/** Where the time of a compose went; all but the last are stages, by the names that a stack's figures have. */
export const noTimings = () => ({ fileReadingMs: 0, splittingChunksMs: 0, embeddingChunksMs: 0, databaseWriteMs: 0, processingMs: 0 })

export type ComposeTimings = ReturnType<typeof noTimings>

export async function timed<T>(timings: ComposeTimings, stage: keyof ComposeTimings, work: () => Promise<T>): Promise<T> {
  const begin = performance.now()
  return work().finally(() => timings[stage] += performance.now() - begin)
}

/** Counts only the time spent waiting for pieces. */
export async function* timedPieces<T>(timings: ComposeTimings, stage: keyof ComposeTimings, pieces: AsyncIterable<T>): AsyncGenerator<T> {
  let begin = performance.now()
  for await (const piece of pieces) {
    timings[stage] += performance.now() - begin
    yield piece
    begin = performance.now()
  }
  timings[stage] += performance.now() - begin
}

export function addTimings(sum: ComposeTimings, added: ComposeTimings): void {
  for (const stage of Object.keys(sum) as (keyof ComposeTimings)[])
    sum[stage] += added[stage]
}
