/*
 * Sends one query to the search service, with the key of the request in a header, and returns the
 * JSON of the answer. The result is typed `unknown`, so its shape is for the caller to check. An
 * answer with a failure status is logged and becomes an error.
 */
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { BraveSearchRequest } from '#shared/channels/webdata.ts'
import { outsideFetch } from '#main/shell/outsideFetch.ts'
import { addressOf } from '#shared/addresses.ts'

const TIME_LIMIT_MS = 30_000

/** Asks the Brave Search API, which refuses requests of pages. */
export async function braveApiRTD(
  { fullQuery, apiKey, count, offset, resultFilter }: BraveSearchRequest,
  { log, signal }: { log: Pick<DesktopLogger, 'info' | 'error'>, signal: AbortSignal },
): Promise<unknown> {
  const address = new URL(`${addressOf('braveSearchApi')}/res/v1/web/search`)
  address.searchParams.set('q', fullQuery)
  if (count !== undefined && count > 0)
    address.searchParams.set('count', String(count))
  // Zero is sent here, as it names the first page, while a count of zero is left out above and the
  // service's own default applies.
  if (offset !== undefined && offset >= 0)
    address.searchParams.set('offset', String(offset))
  if (resultFilter && resultFilter !== 'all')
    address.searchParams.set('result_filter', resultFilter)

  // The log does not tell what the user searches for.
  log.info('RTD[brave]: request', address.origin + address.pathname)
  const response = await outsideFetch(address.href, {
    headers: { 'Accept': 'application/json', 'Accept-Encoding': 'gzip', 'X-Subscription-Token': apiKey },
    signal: AbortSignal.any([signal, AbortSignal.timeout(TIME_LIMIT_MS)]),
  })
  if (!response.ok) {
    // The body of a failure need not be JSON. Then `answer` is undefined and the message ends
    // after the status, as in `Brave API error: 502`, with `trim` removing the space left over.
    const answer = await response.json().catch(() => undefined) as { error?: { detail?: string } } | undefined
    log.error('RTD[brave]: HTTP error', response.status, answer)
    throw new Error(`Brave API error: ${response.status} ${answer?.error?.detail ?? ''}`.trim())
  }
  log.info('RTD[brave]: success')
  return response.json()
}
