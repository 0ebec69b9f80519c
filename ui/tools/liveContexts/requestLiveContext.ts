import type { LiveContextPayload } from '#ui/data/schema/schema.ts'
import { decodePage } from '#shared/web/decodePage.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { getDesktopFetch } from '#ui/core/network/desktopFetch.ts'
import { useEnvironmentsStore } from '#ui/data/environments/environmentsStore.ts'
import { describeMissingVariables } from '#ui/data/environments/foreignVariables.ts'
import { withoutHiddenReferences } from '#ui/data/environments/withoutEnvReferences.ts'
import { fillTextPlaceholders, withoutPlaceholders } from './placeholders.ts'
import { runProcessingFunction } from './runProcessingFunction.ts'

/** Limited, since a prompt waits for the answer. */
const ANSWER_LIMIT_MS = 60_000

interface LiveContextRequest {
  payload: LiveContextPayload
  /** The values of the placeholders, by name. */
  values?: Record<string, unknown>
  /** Puts the variables of the environment into a text. */
  substitute?: (text: string) => string
  signal?: AbortSignal
}

interface SentRequest { url: string, method: 'get' | 'post', headers?: Record<string, string>, body?: string }

/** Scheme and host, as far as they are written. */
const BEFORE_PATH = /^(?:[a-z][a-z\d+.-]*:\/\/)?[^/?#]*$/i

/**
 * A value stays within its place: a model writes it, and the request may carry a key. Only one that makes up the
 * whole beginning may name the server.
 */
function fillAddress(url: string, values: Record<string, unknown>): string {
  const filled = fillTextPlaceholders(url.trim(), values, (value, before, after) => {
    if (before === '' && /^(?:$|[/?#])/.test(after))
      return value
    const written = withoutPlaceholders(before)
    if (BEFORE_PATH.test(written) || written.includes('?'))
      return encodeURIComponent(value)
    return value.split('/').filter(segment => !/^\.{0,2}$/.test(segment)).map(encodeURIComponent).join('/')
  })
  const address = filled.trim()
  return new URL(/^[a-z][a-z\d+.-]*:\/\//i.test(address) ? address : `https://${address}`).href
}

/** Fills the texts within a JSON body, so that quotes in a value cannot break it; any other body is filled as it is. */
function fillBody(body: string, fill: (text: string) => string): string {
  const json = tryParseJson(body)
  if (typeof json !== 'object' || json === null || fill(body) === body)
    return fill(body)
  return JSON.stringify(json, (_, value: unknown) => typeof value === 'string' ? fill(withoutHiddenReferences(value, [body])) : value)
}

export function prepareLiveContextRequest({ payload, values = {}, substitute = text => text }: LiveContextRequest): SentRequest {
  const fill = (text: string) => fillTextPlaceholders(substitute(text), values)
  const method = payload.method === 'post' ? 'post' : 'get'
  const written = [payload.url, ...Object.values(payload.headers ?? {}), method === 'post' && payload.body]
  const missing = describeMissingVariables(written.map(text => substitute(String(text))))
  if (missing)
    throw new Error(missing)
  const headers = Object.entries(payload.headers ?? {}).map(([name, value]) => [name, fill(String(value)).trim()] as const).filter(([, value]) => value)
  return {
    url: fillAddress(substitute(payload.url), values),
    method,
    ...(headers.length > 0 && { headers: Object.fromEntries(headers) }),
    ...(method === 'post' && payload.body && { body: fillBody(payload.body, fill) }),
  }
}

async function send({ url, method, headers, body }: SentRequest, signal?: AbortSignal): Promise<string> {
  const isJson = body !== undefined && tryParseJson(body) !== null && !Object.keys(headers ?? {}).some(name => name.toLowerCase() === 'content-type')
  const { host } = new URL(url)
  const limit = AbortSignal.timeout(ANSWER_LIMIT_MS)
  try {
    const response = await (getDesktopFetch() ?? fetch)(url, {
      method: method.toUpperCase(),
      headers: { ...(isJson && { 'Content-Type': 'application/json' }), ...headers },
      body,
      signal: AbortSignal.any([limit, ...signal ? [signal] : []]),
    })
    const text = await decodePage(new Uint8Array(await response.arrayBuffer()), response.headers.get('content-type') ?? '')
    if (!response.ok)
      throw new Error(`${host} answered ${response.status} ${response.statusText}`.trim())
    return text
  }
  catch (error) {
    signal?.throwIfAborted()
    if (limit.aborted)
      throw new Error(`${host} did not answer in time`)
    throw (error as Error).message === 'fetch failed' ? new Error(`${host} cannot be reached`, { cause: error }) : error
  }
}

/** Whole numbers beyond what JavaScript can hold, as those of parcels and posts, stay whole as texts. */
function keepDigits(_: string, value: unknown, context?: { source?: string }) {
  return typeof value === 'number' && !Number.isSafeInteger(value) && /^-?\d+$/.test(context?.source ?? '') ? context!.source : value
}

function readAnswer(text: string): unknown {
  try {
    return JSON.parse(text, keepDigits) ?? text
  }
  catch {
    return text
  }
}

/** Sends what was prepared and answers what the processing function makes of it, else the answer itself. */
export async function sendLiveContextRequest(
  request: SentRequest,
  { payload, values = {}, substitute = text => text, signal }: LiveContextRequest,
): Promise<unknown> {
  const text = await send(request, signal)
  const data = readAnswer(text)
  const processing = payload.processingFunction?.trim()
  return processing ? runProcessingFunction(substitute(processing), { data, placeholders: values }, signal) : data
}

/** With the variables of the active environment, unless the request brings others. */
export async function requestLiveContext(request: LiveContextRequest): Promise<unknown> {
  const environments = useEnvironmentsStore()
  await environments.ensureLoaded()
  const substitute = request.substitute ?? environments.substituteEnvVars
  return sendLiveContextRequest(prepareLiveContextRequest({ ...request, substitute }), { ...request, substitute })
}
