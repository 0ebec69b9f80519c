/*
 * Turns away a pattern that isPattern rejects, then gives the search to searchBesidePage, or to
 * findMatch directly where there is no Worker.
 */
import type { PatternSearch } from './patterns.ts'
import { searchBesidePage } from '#ui/core/background/searchBesidePage.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { findMatch, isPattern } from './patterns.ts'

export class SlowPatternError extends Error {}

/** Turnstiles come from others, too, and may bring a pattern that takes too long. */
export async function searchPattern(search: PatternSearch): Promise<ReturnType<typeof findMatch>> {
  const { pattern } = search
  if (!isPattern(pattern)) {
    // The caller gets undefined here, not an exception.
    logWarn(`Invalid regex pattern: ${pattern}`)
    return undefined
  }
  if (typeof Worker === 'undefined')
    return findMatch(search)
  // The error comes as a function, so its text is translated only if it is called.
  return searchBesidePage(search, () => new SlowPatternError(t('turnstile.patternTooSlow', { pattern })))
}
