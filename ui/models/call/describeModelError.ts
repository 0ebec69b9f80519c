import { APICallError } from '@ai-sdk/provider'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatNumber } from '#ui/core/i18n/languageFormats.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { normalizeError } from '#ui/core/log/normalizeError.ts'

/** An error of a model call; what the provider said travels along for those who look at it. */
export interface ModelCallError extends Error {
  statusCode?: number
  responseBody?: string
  data?: unknown
  /** Who is asked wants other credentials. */
  isRefused?: boolean
}

export const looksLikeWebPage = (text: string | undefined) => /^\s*<(?:!doctype|html|head|body)/i.test(text ?? '')

const withFullStop = (text: string) => /[\p{L}\p{N}]$/u.test(text) ? `${text}.` : text

/** `Retry-After` holds seconds or a date. */
export function secondsToWait(header: string | undefined): number | undefined {
  if (!header)
    return undefined
  const seconds = Number(header)
  const wait = Number.isFinite(seconds) ? seconds : (Date.parse(header) - Date.now()) / 1000
  return wait > 0 ? Math.ceil(wait) : undefined
}

/** "30 sec": the sentence that ends with it has a full stop of its own. */
function formatWait(seconds: number): string {
  const [value, unit] = seconds < 120 ? [seconds, 'second'] : seconds < 7200 ? [seconds / 60, 'minute'] : [seconds / 3600, 'hour']
  return formatNumber(Math.ceil(value), { style: 'unit', unit }).replace(/\.$/, '')
}

const isNamed = (error: unknown, ...names: string[]) => error instanceof Error && names.includes(error.name)
const isFormatError = (error: unknown) => isNamed(error, 'AI_JSONParseError', 'AI_TypeValidationError')

const textIn = (value: unknown) => typeof value === 'string' && value.trim() ? value.trim() : undefined

/** Some servers give their reasons as a list, with the place of each. */
function reasonsIn(detail: unknown): string | undefined {
  const reasons = Array.isArray(detail) ? detail.map(({ loc, msg }: { loc?: unknown[], msg?: unknown }) => [loc?.slice(1).join('.'), textIn(msg)].filter(Boolean).join(': ')) : []
  return textIn(reasons.filter(Boolean).join('; '))
}

/** What a provider says about a failure in a form that its adapter does not know. */
export function findExplanation(answer: unknown): string | undefined {
  // One vendor puts its error into a list.
  const body = (Array.isArray(answer) ? answer[0] : answer) as Record<string, any> | null
  if (typeof body !== 'object')
    return undefined
  return [body?.error?.message, body?.error, body?.message, body?.detail, reasonsIn(body?.detail), body?.errors?.[0]?.message].map(textIn).find(text => text !== undefined)
}

/** A short answer in plain words says more than the name of its status. */
const plainTextOf = (body: string | undefined) => body && body.length <= 300 && !/^\s*[<{[]/.test(body) ? textIn(body) : undefined

/** Some servers answer everything that they cannot do in this way. */
const IS_GONE = /not[_ ]found|not exist|no such|no longer|deprecated|decommissioned|retired/i

/** Without a word of the provider the adapters repeat the name of the status. */
const messageIn = ({ responseBody, message, cause }: APICallError) => cause ? message : findExplanation(tryParseJson(responseBody)) ?? plainTextOf(responseBody) ?? message

/** One vendor refuses a wrong key like any mistake. A page may be from a network that blocks the provider. */
const isKeyRefused = (error: APICallError) => error.statusCode === 401 || (error.statusCode === 403 && !looksLikeWebPage(error.responseBody)) || (error.statusCode === 400 && /\bapi key\b/i.test(messageIn(error)))

const holdsPicture = (sent: unknown): boolean => typeof sent === 'string' ? /^(?:data:)?image\//.test(sent) : typeof sent === 'object' && sent !== null && Object.values(sent).some(holdsPicture)

function describeRefusal(error: APICallError): string {
  const { statusCode, responseBody, responseHeaders, cause } = error
  const message = messageIn(error)
  const said = withFullStop(message)
  if (isKeyRefused(error))
    return t('modelCall.refused', { said })
  if (statusCode === 429) {
    const seconds = secondsToWait(responseHeaders?.['retry-after'])
    return seconds ? t('modelCall.busyFor', { said, time: formatWait(seconds) }) : t('modelCall.busy', { said })
  }
  // Some say so of too many tokens.
  if (statusCode === 413 && holdsPicture(error.requestBodyValues) && !/\btokens?\b/i.test(message))
    return t('modelCall.picturesTooLarge')
  if (looksLikeWebPage(responseBody))
    return statusCode && statusCode >= 500 ? t('modelCall.unavailable', { status: statusCode }) : t('modelCall.webPage')
  if (statusCode === 404 && /\bmodel/i.test(message) && IS_GONE.test(`${message} ${responseBody}`))
    return t('modelCall.retired', { said })
  if (statusCode === undefined)
    return t('modelCall.unreachable', { said })
  if (statusCode < 300 && cause)
    return t(isFormatError(cause) ? 'modelCall.unreadable' : 'modelCall.brokenOff')
  return message
}

/** Servers whose context the user can make larger say it in these words. */
const IS_TOO_LONG = /exceeds the (?:available )?context (?:length|size)/i
const withAdvice = (message: string) => IS_TOO_LONG.test(message) ? t('modelCall.tooLong', { said: withFullStop(message), setting: t('modelParams.numCtx') }) : message

/** What the network calls a connection that was lost on the way. */
const IS_LOST = /^(?:other side closed|terminated|socket hang up|network error)$/i

/** All that a browser tells a page about a request that did not come through. */
const IS_HELD_BACK = /^(?:failed to fetch|load failed|networkerror when attempting)/i
export const isHeldBack = (error: unknown): boolean => !isRunningAsApp && error instanceof TypeError && IS_HELD_BACK.test(error.message)

function messageOf(error: unknown): string {
  if (APICallError.isInstance(error))
    return describeRefusal(error)
  if (isHeldBack(error))
    return t('modelList.unreachableFromPage')
  // No text can be as long as a request with hundreds of them.
  if (isNamed(error, 'RangeError') && /invalid string length/i.test((error as Error).message))
    return t('modelCall.picturesTooLarge')
  if (isNamed(error, 'AI_LoadAPIKeyError', 'AI_LoadSettingError'))
    return t('modelCall.notSetUp')
  if (isFormatError(error))
    return findExplanation((error as { value?: unknown }).value) ?? t('modelCall.unreadable')
  if (isNamed(error, 'AI_InvalidResponseDataError', 'AI_NoOutputGeneratedError') || (error instanceof Error && IS_LOST.test(error.message)))
    return t('modelCall.brokenOff')
  return normalizeError({ error, fallbackMessage: t('modelCall.failed') }).message
}

/** Whatever a model call failed with as an error whose message a person understands. */
export function describeModelError(thrown: unknown): ModelCallError {
  const error = isNamed(thrown, 'AI_RetryError') ? (thrown as { lastError?: unknown }).lastError : thrown
  const { statusCode, responseBody, data } = (error ?? {}) as Partial<ModelCallError>
  return Object.assign(new Error(withAdvice(messageOf(error)), { cause: error }), { statusCode, responseBody, data, isRefused: APICallError.isInstance(error) && isKeyRefused(error) })
}
