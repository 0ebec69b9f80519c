import type { WebExtractionOptions } from '#shared/channels/reading.ts'

/** All options as the extractor takes them. */
export type DefuddleFetchOptions = Record<Switch, boolean> & { contentSelector?: string, includeReplies: boolean | 'extractors' }

type Switch = Exclude<keyof WebExtractionOptions, 'contentSelector' | 'includeReplies'>

const DEFAULT_DEFUDDLE_FETCH_OPTIONS: DefuddleFetchOptions = {
  removeExactSelectors: true,
  removePartialSelectors: true,
  removeHiddenElements: true,
  removeLowScoring: true,
  removeSmallImages: true,
  removeImages: false,
  removeContentPatterns: true,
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
