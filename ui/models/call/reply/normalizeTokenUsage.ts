/*
 * Brings the token counts of a model call into one record and adds such records up. Callers
 * normalize the usage of each step first and then reduce the list with the sum, so both work on
 * the same field names.
 */
import type { TokenUsage } from '#ui/data/schema/messageRecords.ts'

type Counts = Record<string, unknown>

/**
 * Zero counts as an answer and ends the search; null, NaN and numbers written as text are passed
 * over.
 */
const firstFinite = (...values: unknown[]) => values.find((value): value is number => Number.isFinite(value))

export function addTokenUsage(one: TokenUsage, other: TokenUsage): TokenUsage {
  const keys = Object.keys({ ...one, ...other }) as (keyof TokenUsage)[]
  // A count that only one side has is kept: 5 cached tokens and none noted give 5.
  return Object.fromEntries(keys.map(key => [key, (one[key] ?? 0) + (other[key] ?? 0)])) as unknown as TokenUsage
}

/** What vendors alone tell, in words of their own. */
interface VendorUsage {
  candidatesTokensDetails?: { modality?: string, tokenCount?: number }[]
  cache_creation?: { ephemeral_1h_input_tokens?: number } | null
}

/** One form for what the client library and the providers report under several names. */
export function normalizeTokenUsage(usage: object | null | undefined): TokenUsage | undefined {
  if (!usage)
    return undefined
  const counts = usage as Counts
  const details = (counts.inputTokenDetails ?? {}) as Counts
  const promptTokens = firstFinite(counts.promptTokens, counts.inputTokens) ?? 0
  const completionTokens = firstFinite(counts.completionTokens, counts.outputTokens) ?? 0
  // Stays undefined when no name holds a number, and the key is then left out below; a reported 0
  // is kept.
  const cacheRead = firstFinite(counts.cachedInputTokens, details.cacheReadTokens, counts.cache_read_input_tokens)
  const cacheCreation = firstFinite(counts.cacheCreationInputTokens, details.cacheWriteTokens, counts.cache_creation_input_tokens)
  const { candidatesTokensDetails, cache_creation } = (counts.raw ?? {}) as VendorUsage
  const pictureTokens = candidatesTokensDetails?.find(({ modality }) => modality === 'IMAGE')?.tokenCount
  // Unlike the cache counts above, a 0 here adds no key, because the spread below takes only
  // truthy values.
  const keptForHourTokens = cache_creation?.ephemeral_1h_input_tokens
  return {
    promptTokens,
    completionTokens,
    totalTokens: firstFinite(counts.totalTokens) ?? promptTokens + completionTokens,
    ...cacheRead === undefined ? {} : { cacheReadInputTokens: cacheRead },
    ...cacheCreation === undefined ? {} : { cacheCreationInputTokens: cacheCreation },
    ...keptForHourTokens && { keptForHourTokens },
    ...pictureTokens && { pictureTokens },
  }
}
