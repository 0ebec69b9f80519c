import { t } from '#ui/core/i18n/i18n.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { getDesktopFetch } from '#ui/core/network/desktopFetch.ts'

const TIMEOUT_MS = 60_000

interface ServiceRequest {
  /** The service's name, for errors that it does not explain itself. */
  service: string
  address: string
  headers?: Record<string, string>
  /** Sent as JSON, or as a form. */
  body?: Record<string, unknown> | URLSearchParams
  signal?: AbortSignal
}

export class ServiceError extends Error {
  status?: number
  answer?: unknown

  constructor(message: string, { status, answer }: { status?: number, answer?: unknown } = {}) {
    super(message)
    this.status = status
    this.answer = answer
  }
}

/** Where the services put their reasons. */
function reasonIn(answer: unknown): string | undefined {
  const { detail, error, message } = (answer ?? {}) as Record<string, any>
  return [detail?.error, error?.message, error, detail, message].find(text => typeof text === 'string' && text !== '')
}

/** Asks a web service for JSON. Its errors tell nothing of the address, which may hold a key. */
export async function requestJson<T>({ service, address, headers, body, signal }: ServiceRequest): Promise<T> {
  const timeout = AbortSignal.timeout(TIMEOUT_MS)
  const isForm = body instanceof URLSearchParams
  try {
    const response = await (getDesktopFetch() ?? fetch)(address, {
      method: body ? 'POST' : 'GET',
      headers: { ...body && !isForm && { 'Content-Type': 'application/json' }, ...headers },
      body: isForm ? body : body && JSON.stringify(body),
      signal: AbortSignal.any([timeout, ...signal ? [signal] : []]),
    })
    const answer = tryParseJson(await response.text())
    if (!response.ok)
      throw new ServiceError(reasonIn(answer) ?? t('rtd.errors.refused', { service, status: response.status }), { status: response.status, answer })
    if (answer === null)
      throw new ServiceError(t('rtd.errors.noJson', { service }), { status: response.status })
    return answer as T
  }
  catch (error) {
    signal?.throwIfAborted()
    if (error instanceof ServiceError)
      throw error
    throw new ServiceError(t(`rtd.errors.${timeout.aborted ? 'timeout' : 'unreachable'}`, { service }))
  }
}
