import type { ItemStatusUpdate } from './stackRun.ts'

export interface RunProgress {
  /** From 0 to 1. */
  progress: number
  /** Missing while the speed of the run is not known yet. */
  msLeft?: number
  /** Names the source that is being read. */
  detail?: string
}

/** Earlier, the speed of a run is chance. */
const KNOWN_AFTER = { ms: 5000, progress: 0.02 }

/** How far a run over so many items has come, and how long it will still take. */
export function createRunMeter(itemCount: number) {
  const parts = new Map<string, number>()
  let done = 0
  /** A resumed folder is half done before anything was read. */
  let first: { done: number, at: number } | undefined

  return ({ itemId, status, progress: percent, message: detail }: ItemStatusUpdate): RunProgress => {
    const part = status === 'completed' || status === 'error' ? 1 : percent / 100
    done += part - (parts.get(itemId) ?? 0)
    parts.set(itemId, part)
    first ??= { done, at: performance.now() }
    const progress = done / itemCount
    const ms = performance.now() - first.at
    const isKnown = ms >= KNOWN_AFTER.ms && (done - first.done) / itemCount >= KNOWN_AFTER.progress
    return { progress, detail, msLeft: isKnown ? (itemCount - done) * ms / (done - first.done) : undefined }
  }
}
