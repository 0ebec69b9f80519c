import type { NativeResponseConverter } from './lmStudioStream.ts'
import { hasExtraParameters } from '../providers/vendorFetch.ts'
import { resolveLmStudioModelAlias } from './lmStudioModelAlias.ts'
import { convertNativeStream, isJsonRecord } from './lmStudioStream.ts'

type FetchFunction = typeof globalThis.fetch
type JsonRecord = Record<string, unknown>

interface LmStudioFetchOptions {
  fetchFn: FetchFunction
  convertOpenAICompatibleChatRequestToLmStudioRequest: (body: JsonRecord) => JsonRecord
  convertLmStudioNativeChatResponseToOpenAICompatibleResponse: NativeResponseConverter
  modelAliasCacheTtlMs?: number
  modelAliasLookupTimeoutMs?: number
}

const COMPLETIONS = /\/chat\/completions$/

const parseUrl = (input: RequestInfo | URL) => URL.parse(input instanceof Request ? input.url : String(input))

async function readJsonBody(input: RequestInfo | URL, init: RequestInit | undefined): Promise<JsonRecord | undefined> {
  const text = typeof init?.body === 'string' ? init.body : !init?.body && input instanceof Request ? await input.clone().text() : ''
  try {
    const body: unknown = JSON.parse(text)
    return isJsonRecord(body) ? body : undefined
  }
  catch {
    return undefined
  }
}

const hasImage = ({ content }: JsonRecord) => Array.isArray(content) && content.some(part => isJsonRecord(part) && /image/.test(String(part.type)))

const NATIVE_FIELDS = ['model', 'messages', 'stream', 'stream_options', 'max_tokens', 'max_completion_tokens', 'temperature', 'top_p', 'reasoning_effort']

/** The native endpoint takes neither our tools nor pictures, and refuses a request with a high temperature or with any field that it does not know. */
function needsCompatibleEndpoint({ tools, tool_choice, messages, ...body }: JsonRecord, headers: Headers) {
  return hasExtraParameters(headers)
    || Object.keys(body).some(field => !NATIVE_FIELDS.includes(field))
    || Number(body.temperature) > 1
    || (Array.isArray(tools) && tools.length > 0)
    || (Array.isArray(messages) && messages.filter(isJsonRecord).some(hasImage))
}

function withPath(url: URL, change: (path: string) => string): string {
  const changed = new URL(url)
  changed.pathname = change(url.pathname)
  return changed.href
}

function headersWith(headers: Headers, changes: Record<string, string>): Headers {
  const changed = new Headers(headers)
  // These two describe the body as it was before the change.
  changed.delete('Content-Length')
  changed.delete('Content-Encoding')
  Object.entries(changes).forEach(([name, value]) => changed.set(name, value))
  return changed
}

/** Sends chat requests to LM Studio's own endpoint, which tells reasoning and tool calls apart, and translates both ways. */
export function createLmStudioChatFetch({
  fetchFn,
  convertOpenAICompatibleChatRequestToLmStudioRequest: convertRequest,
  convertLmStudioNativeChatResponseToOpenAICompatibleResponse: convertResponse,
  modelAliasCacheTtlMs = 30_000,
  modelAliasLookupTimeoutMs = 1500,
}: LmStudioFetchOptions): FetchFunction {
  return async (input, init) => {
    const url = parseUrl(input)
    const body = url && COMPLETIONS.test(url.pathname) ? await readJsonBody(input, init) : undefined
    if (!url || !body)
      return fetchFn(input, init)

    const request = input instanceof Request ? input : undefined
    const headers = headersWith(new Headers(init?.headers ?? request?.headers), { 'Content-Type': 'application/json' })
    const modelId = await resolveLmStudioModelAlias({
      requestUrl: url,
      modelId: String(body.model ?? ''),
      headers,
      fetchFn,
      cacheTtlMs: modelAliasCacheTtlMs,
      lookupTimeoutMs: modelAliasLookupTimeoutMs,
    })
    const post = (address: string, content: JsonRecord) =>
      fetchFn(address, { method: 'POST', headers, body: JSON.stringify(content), signal: init?.signal ?? request?.signal })
    const compatibleBody = { ...body, model: modelId }
    const askCompatibleEndpoint = () => post(withPath(url, path => path.replace(/\/api\/v1\/chat\/completions$/, '/v1/chat/completions')), compatibleBody)

    if (needsCompatibleEndpoint(body, headers))
      return askCompatibleEndpoint()
    const nativeBody = convertRequest(compatibleBody)
    const convertAnswer: NativeResponseConverter = answer => convertResponse({ ...answer, maxOutputTokens: nativeBody.max_output_tokens })
    const response = await post(withPath(url, path => path.replace(COMPLETIONS, '/chat')), nativeBody)
    // Older servers, and addresses without "/api", have no native endpoint.
    if (response.status === 404 || response.status === 405)
      return askCompatibleEndpoint()

    const { status, statusText } = response
    if (body.stream === true && response.ok) {
      if (!response.body)
        return response
      const stream = response.body
        .pipeThrough(new TextDecoderStream() as TransformStream<Uint8Array<ArrayBuffer>, string>)
        .pipeThrough(convertNativeStream({ modelId, convertResponse: convertAnswer }))
        .pipeThrough(new TextEncoderStream())
      return new Response(stream, {
        status,
        statusText,
        headers: headersWith(response.headers, { 'Content-Type': 'text/event-stream', 'Cache-Control': 'no-cache', 'Connection': 'keep-alive' }),
      })
    }

    const text = await response.text()
    const asItCame = () => new Response(text, { status, statusText, headers: headersWith(response.headers, {}) })
    if (!response.ok)
      return asItCame()
    let native: unknown
    try {
      native = JSON.parse(text)
    }
    catch {
      return asItCame()
    }
    if (!isJsonRecord(native))
      return asItCame()
    return new Response(JSON.stringify(convertAnswer({ responseBody: native, fallbackModelId: modelId })), {
      status,
      statusText,
      headers: headersWith(response.headers, { 'Content-Type': 'application/json' }),
    })
  }
}
