/*
 * Searches with Exa in a single request that brings the text of the pages along, so that the text
 * serves as the snippet. It needs a key from findCredentials and fails before any request without
 * one.
 */
import type { SearchService } from './searchService.ts'
import { addressOf } from '#shared/addresses.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { resultCount } from '../searchInfo.ts'
import { findCredentials } from './credentials.ts'
import { requestJson } from './requestJson.ts'
import { listOf, normaliseRTDResults } from './searchService.ts'

/** For each page: whole ones would overflow most models. */
const MAX_CHARACTERS = 10_000

export const searchExa: SearchService = async (query, { exaParams, maxResults }, signal) => {
  const { apiKey, options } = await findCredentials('exa')
  if (!apiKey)
    throw new Error(t('rtd.errors.keyMissing', { service: 'Exa' }))
  // The team's number goes before the split's Exa setting, and that before the general one. A 0
  // counts as given and is raised to 1.
  const count = resultCount(options.maxResults ?? exaParams?.maxResults ?? maxResults)
  const { results } = await requestJson<{ results?: unknown }>({
    service: 'Exa',
    address: `${addressOf('exaApi')}/search`,
    headers: { 'x-api-key': apiKey },
    body: { query, numResults: count, type: 'auto', contents: { text: { maxCharacters: MAX_CHARACTERS } } },
    signal,
  })
  return normaliseRTDResults(listOf(results).map(({ title, url, text }) => ({ title, url, snippet: text })), count)
}
