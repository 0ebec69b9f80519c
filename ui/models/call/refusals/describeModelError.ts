import { APICallError } from '@ai-sdk/provider'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatNumber } from '#ui/core/i18n/languageFormats.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { normalizeError } from '#ui/core/log/normalizeError.ts'
import { isOverContext } from '../../oneShot/modelErrorMessages.ts'

/** An error of a model call; what the provider said travels along for those who look at it. */
export interface ModelCallError extends Error {
  statusCode?: number
  responseBody?: string
  data?: unknown
  reason?: RefusalReason
}

export const looksLikeWebPage = (text: string | undefined) => /^\s*<(?:!doctype|html|head|body)/i.test(text ?? '')

const withFullStop = (text: string) => /[.!?…。！？][^\p{L}\p{N}]*$/u.test(text) ? text : `${text}.`

/** `Retry-After` holds seconds or a date. */
export function secondsToWait(header: string | undefined): number | undefined {
  if (!header)
    return undefined
  const seconds = Number(header)
  const wait = Number.isFinite(seconds) ? seconds : (Date.parse(header) - Date.now()) / 1000
  return wait > 0 ? Math.ceil(wait) : undefined
}

/** When a busy provider wants to be asked again, in seconds. Some say so in a header, others in their answer. */
export function waitOf(error: unknown): number | undefined {
  const { statusCode, responseHeaders, responseBody = '' } = (error ?? {}) as Partial<APICallError>
  // A server that loads its model only guesses, and is often ready before.
  const inWords = statusCode === 429 ? /(?:try again|retry) (?:in|after) ([\d.]+) ?(?:s\b|sec)/i.exec(responseBody) : undefined
  const inAnswer = /"retryDelay": ?"([\d.]+)s"/.exec(responseBody) ?? inWords
  return secondsToWait(responseHeaders?.['retry-after'] ?? inAnswer?.[1])
}

/** Leaves out the full stop of "30 sec.": the sentence that ends with it has its own. */
export function formatWait(seconds: number): string {
  const [value, unit] = seconds < 120 ? [seconds, 'second'] : seconds < 7200 ? [seconds / 60, 'minute'] : [seconds / 3600, 'hour']
  return formatNumber(Math.ceil(value), { style: 'unit', unit }).replace(/\.$/, '')
}

const isNamed = (error: unknown, ...names: string[]) => error instanceof Error && names.includes(error.name)
const isFormatError = (error: unknown) => isNamed(error, 'AI_JSONParseError', 'AI_TypeValidationError')

/** What the network calls a connection that was lost on the way. */
const IS_LOST = /^(?:other side closed|terminated|socket hang up|network error|read ECONNRESET)$/i
function isBrokenOff(error: unknown) {
  return isNamed(error, 'AI_InvalidResponseDataError', 'AI_NoOutputGeneratedError') || (error instanceof Error && IS_LOST.test(error.message))
}

const textIn = (value: unknown) => typeof value === 'string' && value.trim() ? value.trim() : undefined

/** Some servers give their reasons as a list, with the place of each. */
function reasonsIn(detail: unknown): string | undefined {
  const reasons = Array.isArray(detail)
    ? detail.map(({ loc, msg }: { loc?: unknown[], msg?: unknown }) => [loc?.slice(1).join('.'), textIn(msg)].filter(Boolean).join(': '))
    : []
  return textIn(reasons.filter(Boolean).join('; '))
}

/** A short answer in plain words says more than the name of its status. */
const plainTextOf = (body: string | undefined) => body && body.length <= 300 && !/^\s*[<{[]/.test(body) ? textIn(body) : undefined

/** What a provider says about a failure in a form that its adapter does not know. */
export function findExplanation(answer: unknown): string | undefined {
  // One vendor puts its error into a list.
  const body = (Array.isArray(answer) ? answer[0] : answer) as Record<string, any> | null
  if (typeof body !== 'object')
    return undefined
  // A provider that passes requests on has the other one's answer in `raw`; its own message says little.
  const passedOn = body?.error?.metadata?.raw
  const explained = typeof passedOn === 'string' ? findExplanation(tryParseJson(passedOn)) ?? plainTextOf(passedOn) : findExplanation(passedOn)
  if (explained !== undefined)
    return explained
  const messages = [
    body?.error?.message,
    body?.error,
    body?.message,
    body?.detail,
    reasonsIn(body?.detail),
    findExplanation(body?.error?.message ?? body?.message),
    body?.errors?.[0]?.message,
    body?.Message,
  ]
  return messages.map(textIn).find(text => text !== undefined)
}

/** Some servers answer 404 to all that they cannot do, so the text must say that the model is gone. */
const IS_GONE = /not[_ ]found|not exist|no such|no longer|deprecated|decommissioned|retired/i

/** What the network and its client put around the reason that nobody has answered. */
const ABOUT_CONNECTION = /^Cannot connect to API: |; if the root CA is installed locally.*/g

/** Without a word of the provider the adapters repeat the name of the status. */
function messageIn({ responseBody, message, cause }: APICallError) {
  return cause ? message.replace(ABOUT_CONNECTION, '') : findExplanation(tryParseJson(responseBody)) ?? plainTextOf(responseBody) ?? message
}

function holdsPicture(sent: unknown): boolean {
  return typeof sent === 'string' ? /^(?:data:)?image\//.test(sent) : typeof sent === 'object' && sent !== null && Object.values(sent).some(holdsPicture)
}

interface Refusal {
  error: APICallError
  /** Zero where nobody has answered. */
  status: number
  said: string
  /** All that the provider sent; empty if that is a web page. */
  answer: string
  isPage: boolean
}

/** Vendors report missing credit with all kinds of status. */
const HAS_NO_CREDIT = /credit balance is too low|have any credits|all available credits|insufficient balance|balance is insufficient|exceeded_current_quota_error/i

/** One vendor also says "insufficient_quota" when the tokens of a minute are used up. */
const isQuotaOfMinute = ({ error, answer }: Refusal) => error.url.includes('aliyuncs.com') || answer.includes('#token-limit')

/** OpenAI takes no more tools. */
const MOST_TOOLS = 128
/** A fault in one tool's schema also names "tools". */
const IS_ABOUT_NUMBER = /^(?=.*\btools\b).*(?:too (?:long|many)|\bmax|\b128\b)/is

/** Whether too many tools are refused, or tools are most of a request that is too long. */
function hasTooManyTools({ status, said, error }: Refusal): boolean {
  const { tools } = (error.requestBodyValues ?? {}) as { tools?: unknown }
  // "Too many tokens" may also mean those of a minute.
  if (status === 429 || !Array.isArray(tools))
    return false
  return (tools.length > MOST_TOOLS && IS_ABOUT_NUMBER.test(said))
    || (isOverContext(said) && JSON.stringify(tools).length > JSON.stringify(error.requestBodyValues).length / 2)
}

/** Ollama passes on what the program says in which its models run. Of a provider, the same words tell of a fault that may pass. */
const HAS_NO_MEMORY = /insufficient memory|out of memory|failed to allocate|signal: killed/i

/** What helps after a refusal, by the name of its text in `modelCall`. The first that fits holds. */
const REASONS = {
  certificate: ({ status, said }) => !status && /certificate/i.test(said),
  // Many proxies cut a connection on which nothing comes, while the model still thinks.
  timedOut: ({ status, said, error }) => 'isLate' in error && (status ? [408, 504, 524].includes(status) : IS_LOST.test(said)),
  notEncrypted: ({ status, said }) => !status && /wrong version number|packet length too long/i.test(said),
  unreachable: ({ status }) => !status,
  noCredit: refusal =>
    refusal.status === 402 || HAS_NO_CREDIT.test(refusal.answer) || (refusal.answer.includes('insufficient_quota') && !isQuotaOfMinute(refusal)),
  forbidden: ({ status, said }) =>
    status === 403 && /\b(?:country|region|location)\b|request not allowed|flagged|must be verified|has not been used in project/i.test(said),
  // One vendor refuses a wrong key like any mistake. A page may be from a network that blocks the provider.
  refused: ({ status, said, isPage }) => status === 401 || (status === 403 && !isPage) || (status === 400 && /\bapi key\b/i.test(said)),
  tooManyTools: hasTooManyTools,
  // Some servers answer 413 to too many tokens, too.
  picturesTooLarge: ({ status, said, error }) => status === 413 && !/\btokens?\b/i.test(said) && holdsPicture(error.requestBodyValues),
  tooMuchAtOnce: ({ status, said }) => status === 413 || (status === 429 && /request too large/i.test(said)),
  webPage: ({ status, isPage }) => isPage && status < 500 && status !== 429,
  retired: ({ status, said, answer }) => status === 404 && /\bmodel/i.test(said) && IS_GONE.test(`${said} ${answer}`),
  wrongAddress: ({ status, said }) => status === 404 && /^(?:404 page )?not found$/i.test(said),
  tooLittleMemory: ({ said, error }) => /requires more system memory/i.test(said) || (error.url.endsWith('/api/chat') && HAS_NO_MEMORY.test(said)),
  unavailable: ({ status, said, isPage }) =>
    status >= 500
    && (isPage || /^(?:internal server error|bad gateway|service unavailable|gateway time-?out)$|^(?:the server had an error|error code:)/i.test(said)),
  // 501 is for what a server cannot do at all.
  busy: ({ status }) => status === 429 || status > 501,
  unreadable: ({ status, error }) => status < 300 && isFormatError(error.cause),
  brokenOff: ({ status, error }) => status < 300 && Boolean(error.cause),
} satisfies Record<string, (refusal: Refusal) => boolean>

export type RefusalReason = keyof typeof REASONS

/** Why a provider did not answer; nothing where its own words say what helps. */
export function reasonOfRefusal(error: unknown): RefusalReason | undefined {
  if (!APICallError.isInstance(error))
    return isBrokenOff(error) ? 'brokenOff' : undefined
  const { statusCode: status = 0, responseBody = '' } = error
  const isPage = looksLikeWebPage(responseBody)
  const said = messageIn(error)
  const refusal: Refusal = { error, status, said, answer: isPage ? '' : `${said} ${responseBody}`, isPage }
  return (Object.keys(REASONS) as RefusalReason[]).find(reason => REASONS[reason](refusal))
}

function describeRefusal(error: APICallError): string {
  const said = messageIn(error)
  const reason = reasonOfRefusal(error)
  const seconds = reason === 'busy' ? waitOf(error) : undefined
  const about = { said: withFullStop(said), status: error.statusCode, time: seconds && formatWait(seconds), setting: t('modelParams.numCtx') }
  return reason ? t(`modelCall.${seconds ? 'busyFor' : reason}`, about) : said
}

/** How servers whose context the user can make larger refuse a prompt as too long. */
const IS_TOO_LONG = /exceeds the (?:available )?context (?:length|size)/i
function withAdvice(message: string) {
  return IS_TOO_LONG.test(message) ? t('modelCall.tooLong', { said: withFullStop(message), setting: t('modelParams.numCtx') }) : message
}

/** All that a browser tells a page about a request that did not come through. */
const IS_HELD_BACK = /^(?:failed to fetch|load failed|networkerror when attempting)/i
export const isHeldBack = (error: unknown): boolean => !isRunningAsApp && error instanceof TypeError && IS_HELD_BACK.test(error.message)

function messageOf(error: unknown): string {
  if (APICallError.isInstance(error))
    return describeRefusal(error)
  if (isHeldBack(error))
    return t('modelList.unreachableFromPage')
  // With hundreds of pictures a request gets longer than a text can be.
  if (isNamed(error, 'RangeError') && /invalid string length/i.test((error as Error).message))
    return t('modelCall.picturesTooLarge')
  if (isNamed(error, 'AI_LoadAPIKeyError', 'AI_LoadSettingError'))
    return t('modelCall.notSetUp')
  if (isFormatError(error))
    return findExplanation((error as { value?: unknown }).value) ?? t('modelCall.unreadable')
  if (isBrokenOff(error))
    return t('modelCall.brokenOff')
  return normalizeError({ error, fallbackMessage: t('modelCall.failed') }).message
}

/** Brings an error in the middle of a reply into the form of one before it. */
function asRefusal(error: unknown): unknown {
  const { message = '', statusCode, data } = (error ?? {}) as Partial<ModelCallError>
  return isNamed(error, 'AI_StreamProviderError') && statusCode
    ? new APICallError({ message, statusCode, responseBody: JSON.stringify({ error: data }), url: '', requestBodyValues: {} })
    : error
}

/** Whatever a model call failed with as an error whose message a person understands. */
export function describeModelError(thrown: unknown): ModelCallError {
  const error = asRefusal(isNamed(thrown, 'AI_RetryError') ? (thrown as { lastError?: unknown }).lastError : thrown)
  const { statusCode, responseBody, data } = (error ?? {}) as Partial<ModelCallError>
  return Object.assign(new Error(withAdvice(messageOf(error)), { cause: error }), { statusCode, responseBody, data, reason: reasonOfRefusal(error) })
}
