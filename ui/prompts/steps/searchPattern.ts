import type { PatternAnswer } from '#workers/patternWorker.ts'
import type { PatternSearch } from './patterns.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { findMatch, isPattern } from './patterns.ts'

const LONGEST_MS = 1000

export class SlowPatternError extends Error {}

/** Turnstiles come from others, too, and some patterns would search for years. So they run in a worker, for a second at most. */
export async function searchPattern(search: PatternSearch): Promise<ReturnType<typeof findMatch>> {
  const { pattern } = search
  if (!isPattern(pattern)) {
    logWarn(`Invalid regex pattern: ${pattern}`)
    return undefined
  }
  if (typeof Worker === 'undefined')
    return findMatch(search)
  const worker = new Worker(new URL('../../../workers/patternWorker.ts', import.meta.url), { type: 'module' })
  const found = Promise.withResolvers<ReturnType<typeof findMatch>>()
  let timer: ReturnType<typeof setTimeout> | undefined
  worker.onerror = ({ message }) => found.reject(new Error(message))
  worker.onmessage = ({ data }: MessageEvent<PatternAnswer>) => {
    if (data !== 'ready')
      return found.resolve(data)
    timer = setTimeout(() => found.reject(new SlowPatternError(t('turnstile.patternTooSlow', { pattern }))), LONGEST_MS)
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
