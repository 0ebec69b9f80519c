import { t } from '#ui/core/i18n/i18n.ts'
import { getDesktopFetch } from '#ui/core/network/desktopFetch.ts'
import { withPermissionHint } from '#ui/core/network/localNetworkPermission.ts'
import { isHeldBack } from '../call/refusals/describeModelError.ts'
import { endReplyAtLastWord } from './endReplyAtLastWord.ts'

const ERROR_BODY = /^\s*\{\s*"error"\s*:\s*["{]/

/** Some servers report what they cannot do with a success, and a wrong address often leads to a web page. */
async function withTrueStatus(response: Response): Promise<Response> {
  const { status, headers, body } = response
  const type = headers.get('Content-Type') ?? ''
  if (status === 200 && /^text\/html\b/i.test(type))
    return new Response(body, { status: 404, headers })
  if (status !== 200 || !body || !/^application\/json\b/i.test(type))
    return response
  // Only the beginning: behind a proxy this may be a stream.
  const reader = body.getReader()
  const beginning = await reader.read()
  const hasFailed = ERROR_BODY.test(new TextDecoder().decode(beginning.value?.subarray(0, 4096)))
  let next: typeof beginning | undefined = beginning
  const whole = new ReadableStream<Uint8Array<ArrayBuffer>>({
    async pull(controller) {
      const { done, value } = next ?? await reader.read()
      next = undefined
      if (done)
        controller.close()
      else
        controller.enqueue(value)
    },
    cancel: reason => reader.cancel(reason),
  })
  return new Response(whole, { status: hasFailed ? 404 : 200, headers })
}

/** Some gateways write the reason of a refusal as an event of a stream, where the adapters do not find it. */
function withPlainRefusal(response: Response): Response {
  if (response.ok || !response.body || !response.headers.get('Content-Type')?.startsWith('text/event-stream'))
    return response
  const refusal = new ReadableStream<Uint8Array<ArrayBuffer>>({
    async pull(controller) {
      const text = await response.text()
      controller.enqueue(new TextEncoder().encode(/^data: ?(\{.*\})\s*$/m.exec(text)?.[1] ?? text))
      controller.close()
    },
  })
  return new Response(refusal, response)
}

/** Carries parameters past the adapters, which know only their own; it never leaves the program. */
const EXTRA_PARAMETERS = 'x-extra-parameters'

/** What a call has to send along as a header for the vendor to get these parameters as they are. */
export function extraParameterHeaders(parameters: Record<string, unknown>): Record<string, string> {
  return {
    [EXTRA_PARAMETERS]: encodeURIComponent(JSON.stringify(parameters)),
  }
}

export const hasExtraParameters = (headers: Headers) => headers.has(EXTRA_PARAMETERS)

function unpackExtraParameters(init: RequestInit | undefined): RequestInit | undefined {
  const headers = new Headers(init?.headers)
  const packed = headers.get(EXTRA_PARAMETERS)
  if (!packed)
    return init
  headers.delete(EXTRA_PARAMETERS)
  const body = typeof init?.body === 'string' ? JSON.stringify({ ...JSON.parse(init.body), ...JSON.parse(decodeURIComponent(packed)) }) : init?.body
  return { ...init, headers, body }
}

/** Long texts are cut to fit, at times in the middle of an emoji. Strict servers refuse a request with half a one. */
function withoutHalfCharacters(body: string): string {
  return body.includes('\\ud') ? body.replace(/\\(?:ud[89a-f][\da-f]{2}|.)/g, escape => escape.startsWith('\\ud') ? '\uFFFD' : escape) : body
}

/** Firefox would ask the server to permit this header, which few do; other browsers drop it themselves. */
function withoutUserAgent(init: RequestInit | undefined): RequestInit | undefined {
  if (!init?.headers)
    return init
  const headers = new Headers(init.headers)
  headers.delete('user-agent')
  return { ...init, headers }
}

/** Explains a request that the browser may have blocked: only here its address is known. */
async function fetchFromPage(...[input, init]: Parameters<typeof fetch>): Promise<Response> {
  try {
    return await fetch(input, withoutUserAgent(init))
  }
  catch (error) {
    throw isHeldBack(error)
      ? new Error(await withPermissionHint(t('modelList.unreachableFromPage'), input instanceof Request ? input.url : String(input)), { cause: error })
      : error
  }
}

/** The `fetch` of one provider. What follows the "?" of its endpoint is sent with every request. */
export function createVendorFetch(endpointQuery?: URLSearchParams): typeof fetch {
  const fetchFn = getDesktopFetch() ?? fetchFromPage
  return async (input, init) => {
    const url = new URL(input instanceof Request ? input.url : input)
    endpointQuery?.forEach((value, name) => url.searchParams.set(name, value))
    const request = unpackExtraParameters(init)
    const body = typeof request?.body === 'string' ? withoutHalfCharacters(request.body) : request?.body
    const isStreamed = typeof body === 'string' && /"stream": ?true/.test(body)
    const response = await fetchFn(input instanceof Request ? new Request(url, input) : url.href, request && { ...request, body })
    return endReplyAtLastWord(withPlainRefusal(await withTrueStatus(response)), url.pathname, isStreamed)
  }
}
