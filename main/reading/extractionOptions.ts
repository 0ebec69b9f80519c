import type { WebExtractionOptions } from '#shared/channels/reading.ts'

/** All options as the extractor takes them. */
export type DefuddleFetchOptions = Record<Switch, boolean> & { contentSelector?: string, includeReplies: boolean | 'extractors' }

type Switch = Exclude<keyof WebExtractionOptions, 'contentSelector' | 'includeReplies'>

/** The package removes what is short, closed, or sounds like clutter, for people who can open the page and see the rest. A model gets all of it, unless the user has chosen otherwise. */
const DEFAULT_DEFUDDLE_FETCH_OPTIONS: DefuddleFetchOptions = {
  removeExactSelectors: false,
  removePartialSelectors: false,
  removeHiddenElements: false,
  removeLowScoring: false,
  removeSmallImages: true,
  removeImages: false,
  removeContentPatterns: false,
  standardize: true,
  includeReplies: 'extractors',
}

const words = new Map<unknown, boolean>([[true, true], ['true', true], ['1', true], [false, false], ['false', false], ['0', false]])
const replyWords = new Map<unknown, boolean>([...words, ['all', true], ['none', false]])
const toWord = (value: unknown) => typeof value === 'string' ? value.trim().toLowerCase() : value

/** What is missing or not understood takes its default. */
export function normalizeDefuddleFetchOptions(given: WebExtractionOptions = {}): DefuddleFetchOptions {
  const { contentSelector: _, includeReplies, ...switches } = DEFAULT_DEFUDDLE_FETCH_OPTIONS
  const selector = typeof given.contentSelector === 'string' && given.contentSelector.trim()
  return {
    ...Object.fromEntries(Object.entries(switches).map(([name, usual]) => [name, words.get(toWord(given[name as Switch])) ?? usual])) as Record<
      Switch,
      boolean
    >,
    includeReplies: replyWords.get(toWord(given.includeReplies)) ?? includeReplies,
    ...selector && { contentSelector: selector },
  }
}
