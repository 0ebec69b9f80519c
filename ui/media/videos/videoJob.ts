import { APICallError } from '@ai-sdk/provider'
import { untilAborted } from '#shared/untilAborted.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatSentences } from '#ui/core/i18n/languageFormats.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { getDesktopFetch } from '#ui/core/network/desktopFetch.ts'
import { reasonOfRefusal, waitOf } from '#ui/models/call/refusals/describeModelError.ts'

/** Videos can take an hour. Tests make these times short. */
export const videoTimes = { limit: 2 * 3_600_000, firstPause: 2000, longestPause: 15_000 }

const CREATE_ATTEMPTS = 3
/** A video that is being made is paid for: a connection that is away for some minutes must not lose it. */
const FAILED_POLLS = 20

const pause = (ms: number, signal: AbortSignal) => untilAborted(new Promise<void>(resolve => setTimeout(resolve, ms)), signal)

const isBusy = (error: unknown) => APICallError.isInstance(error) && error.statusCode === 429
/** The service itself has failed, or its answer broke off. */
const hasFailedByItself = ({ statusCode = 500 }: APICallError) => statusCode >= 500 || statusCode < 300
/** Whether a failure is one of the connection or the service, and says nothing about the video. */
export const isPassing = (error: unknown) => isBusy(error) || error instanceof TypeError || (APICallError.isInstance(error) && hasFailedByItself(error))

/** Asks for a video. Only a service that was too busy to take the request is asked again: all else may cost a second time. */
export async function orderVideo<T>(create: () => Promise<T>, { vendor, model, signal }: { vendor: string, model: string, signal: AbortSignal }): Promise<T> {
  for (let attempt = 1; ; attempt++) {
    signal.throwIfAborted()
    try {
      return await create()
    }
    catch (error) {
      if (!isBusy(error) || reasonOfRefusal(error) === 'noCredit')
        throw error
      const seconds = waitOf(error)
      if (attempt === CREATE_ATTEMPTS) {
        throw new Error(
          formatSentences([t('mediaStudio.errors.rateLimit', { vendor, model }), seconds ? t('mediaStudio.errors.retryAfter', { seconds }) : undefined]),
        )
      }
      await pause(seconds ? seconds * 1000 : videoTimes.firstPause * attempt, signal)
    }
  }
}

/** Looks at a job until it has an outcome. Only the pauses count: the computer may have slept for hours, and the network is back a moment after it. */
export async function untilMade<T>(look: () => Promise<T | undefined>, { model, signal }: { model: string, signal: AbortSignal }): Promise<T> {
  let failures = 0
  let waited = 0
  const wait = (ms: number) => {
    waited += ms
    return pause(ms, signal)
  }
  for (let ms = videoTimes.firstPause; waited < videoTimes.limit; ms = Math.min(ms * 1.5, videoTimes.longestPause)) {
    await wait(ms)
    try {
      const outcome = await untilAborted(look(), signal)
      if (outcome !== undefined)
        return outcome
      failures = 0
    }
    catch (error) {
      if (signal.aborted || !isPassing(error) || (!isBusy(error) && ++failures >= FAILED_POLLS))
        throw error
      await wait((waitOf(error) ?? 0) * 1000)
    }
  }
  throw new Error(t('mediaStudio.errors.timedOut', { model }))
}

const FETCH_ATTEMPTS = 20

/** Tries again and again to fetch what is already paid for. */
export async function insist<T>(work: () => Promise<T>, signal: AbortSignal): Promise<T> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await work()
    }
    catch (error) {
      if (signal.aborted || !isPassing(error) || attempt === FETCH_ATTEMPTS)
        throw error
      await pause(Math.min(videoTimes.firstPause * attempt, videoTimes.longestPause), signal)
    }
  }
}

/** The page's own fetch hides how long a busy service wants to be left alone. */
export const fetchOutside: typeof fetch = (...request) => (getDesktopFetch() ?? fetch)(...request)

/** The body of an answer. One that breaks off fails like a server that is not there, whoever fetches. */
export async function untilRead<T>(body: Promise<T>): Promise<T> {
  try {
    return await body
  }
  catch (cause) {
    throw new TypeError('The answer broke off', { cause })
  }
}

/** Answers and stored jobs name addresses. Only the service's own server may get a request, and the key. */
export function ownAddress(address: string | undefined, baseURL: string, model: string): string {
  const found = address ? URL.parse(address, baseURL) : null
  if (found?.origin !== new URL(baseURL).origin)
    throw new Error(t('mediaStudio.errors.videoFailed', { model }))
  return found.href
}

interface JsonRequest { method?: string, headers: Record<string, string>, body?: object, signal?: AbortSignal }

/** A request to a service that the client library does not know. Refusals are thrown in the form that its own have. */
export async function requestJson(address: string, { method = 'GET', headers, body, signal }: JsonRequest): Promise<Record<string, any>> {
  const response = await fetchOutside(address, {
    method,
    headers: { ...headers, ...body && { 'Content-Type': 'application/json' } },
    body: body && JSON.stringify(body),
    signal,
  })
  const responseBody = await untilRead(response.text())
  if (!response.ok) {
    throw new APICallError({
      message: response.statusText || String(response.status),
      url: address,
      requestBodyValues: {},
      statusCode: response.status,
      responseHeaders: Object.fromEntries(response.headers),
      responseBody,
    })
  }
  return (tryParseJson(responseBody) ?? {}) as Record<string, any>
}
