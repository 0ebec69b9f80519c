import type { ProviderCredentials, ProviderModelEntry } from '#ui/data/schema/modelInfo.ts'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { getDesktopFetch } from '#ui/core/network/desktopFetch.ts'
import { withPermissionHint } from '#ui/core/network/localNetworkPermission.ts'
import { DEFAULT_TIMEOUT_MS } from '#ui/core/network/timeouts.ts'
import { looksLikeWebPage } from '../call/refusals/describeModelError.ts'

export interface ModelListRequest {
  /** The vendor's base address. */
  endpoint: string
  /** An API key or a bearer token. */
  token?: string | null
  headers?: Record<string, string>
  modelsFetchPath?: string
  signal?: AbortSignal
  fetchFn?: typeof fetch
  requiredEndpointFamily?: string
  /** For the vendor whose requests are signed with more than one key. */
  credentials?: ProviderCredentials | null
}

/** Asks a vendor for its models. */
export type ModelsFetchFn = (request: ModelListRequest) => Promise<ProviderModelEntry[]>

export class ModelListError extends Error {
  override name = 'ModelListError'
  readonly code: string
  /** The HTTP status of the answer, when there was one. */
  readonly status?: number

  constructor(message: string, { code = 'MODELS_REQUEST_FAILED', status, cause }: { code?: string, status?: number, cause?: unknown } = {}) {
    super(message, { cause })
    this.code = code
    this.status = status
  }
}

export const invalidModelsResponse = (message: string) => new ModelListError(message, { code: 'INVALID_MODELS_RESPONSE' })

export const bearer = (token: string | null | undefined): Record<string, string> => token?.trim() ? { Authorization: `Bearer ${token.trim()}` } : {}

/** Adds a path to the one of the endpoint. */
export function resolveListAddress(endpoint: string, path: string, query: Record<string, string> = {}): string {
  const url = URL.parse(endpoint.trim())
  if (!url || !/^https?:$/.test(url.protocol))
    throw new ModelListError(t('modelList.badAddress'))
  url.pathname = `${url.pathname.replace(/\/+$/, '')}/${path.replace(/^\/+/, '')}`
  for (const [name, value] of Object.entries(query))
    url.searchParams.set(name, value)
  return url.href
}

function describeStatus(status: number, text: string): string {
  // Such a web page comes from a network that blocks the provider.
  if (status === 403 && looksLikeWebPage(text))
    return t('modelCall.webPage')
  if (status === 401 || status === 403)
    return t('modelList.refused')
  if (status === 404)
    return t('modelList.notFound')
  return status === 429 ? t('modelList.busy') : t('modelList.failed', { status })
}

interface JsonRequest extends Pick<ModelListRequest, 'headers' | 'signal' | 'fetchFn'> {
  timeout?: number
}

/** A header that the user has set replaces ours, however they write its name. */
function withUniqueNames(headers: Record<string, string> = {}) {
  return Object.fromEntries(Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]))
}

/** The parsed answer of a GET. What is no JSON, or no success, is an error that a person understands. */
export async function requestJson(
  address: string,
  { headers, signal, fetchFn = getDesktopFetch() ?? fetch, timeout = DEFAULT_TIMEOUT_MS }: JsonRequest = {},
): Promise<unknown> {
  const limit = AbortSignal.timeout(timeout)
  let response: Response
  let text: string
  try {
    response = await fetchFn(address, { headers: withUniqueNames(headers), signal: signal ? AbortSignal.any([signal, limit]) : limit })
    text = await response.text()
  }
  catch (cause) {
    signal?.throwIfAborted()
    throw new ModelListError(await withPermissionHint(t(isRunningAsApp ? 'modelList.unreachable' : 'modelList.unreachableFromPage'), address), { cause })
  }
  if (!response.ok)
    throw new ModelListError(describeStatus(response.status, text), { status: response.status })
  try {
    return JSON.parse(text)
  }
  catch (cause) {
    throw new ModelListError(t(/^\s*</.test(text) ? 'modelCall.webPage' : 'modelList.unreadable'), {
      code: 'INVALID_MODELS_RESPONSE',
      status: response.status,
      cause,
    })
  }
}
