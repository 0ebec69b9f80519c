import type { PatternAnswer } from '#workers/patternWorker.ts'

const LONGEST_MS = 1000

/** Runs an expression in a worker, for a second at most: some would search for years, and the page would stand still. */
export async function searchBesidePage<Found>(search: object, tooSlow: () => Error): Promise<Found> {
  const worker = new Worker(new URL('../../../workers/patternWorker.ts', import.meta.url), { type: 'module' })
  const found = Promise.withResolvers<Found>()
  let timer: ReturnType<typeof setTimeout> | undefined
  worker.onerror = ({ message }) => found.reject(new Error(message))
  worker.onmessage = ({ data }: MessageEvent<PatternAnswer>) => {
    if (data !== 'ready')
      return found.resolve(data as Found)
    timer = setTimeout(() => found.reject(tooSlow()), LONGEST_MS)
    worker.postMessage(search)
  }
  try {
    return await found.promise
  }
  finally {
    clearTimeout(timer)
    worker.terminate()
  }
}
