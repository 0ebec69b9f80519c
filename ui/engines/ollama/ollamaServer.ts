/*
 * Speaks to the HTTP API of an Ollama server. Address and key are worked out once, when
 * ollamaServerOf is called, so a later change of the provider needs a new call. Requests that have
 * to succeed go through ask, which throws on a bad status, while send leaves the status to its
 * caller. Long tasks answer with one JSON object per line, which linesOf cuts out of the stream
 * while it arrives.
 */
import type { LanguageModelProvider } from '#ui/models/providers/languageModelProvider.ts'
import { withTag } from '#shared/engines/ollamaName.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { getDesktopFetch } from '#ui/core/network/desktopFetch.ts'
import { useEnvironmentsStore } from '#ui/data/environments/environmentsStore.ts'
import { substituteEnvVars } from '#ui/data/environments/substituteEnvVars.ts'
import { splitInferenceEndpoint, withoutOpenAIPath } from '#ui/models/providers/splitInferenceEndpoint.ts'

const LIST_TIMEOUT_MS = 3000

interface OllamaStatus { status?: string, error?: string, digest?: string, total?: number, completed?: number }

const errorIn = (text: string): string | undefined => (tryParseJson(text) as OllamaStatus | null)?.error

async function* linesOf(body: ReadableStream<Uint8Array>): AsyncGenerator<string> {
  // The streaming decoder keeps a character whole when its bytes are spread over two chunks.
  const reader = body.pipeThrough(new TextDecoderStream() as ReadableWritablePair<string, Uint8Array>).getReader()
  let rest = ''
  try {
    for (let piece = await reader.read(); !piece.done; piece = await reader.read()) {
      // Chunks can end anywhere. From 'one\ntw' this yields 'one' and keeps 'tw' to put before the
      // next chunk.
      const lines = (rest + piece.value).split('\n')
      rest = lines.pop()!
      yield* lines
    }
    // The last line may come without a line break. If there was one, this is an empty string,
    // which run skips.
    yield rest
  }
  finally {
    // Also reached when the reader of the lines stops early, as run does when it throws. The
    // failure of the cancel is swallowed so that it does not surface as an unhandled rejection.
    void reader.cancel().catch(() => {})
  }
}

/** Where a provider's Ollama server is, with the key that it wants. */
export function ollamaAddressOf({ metadata: { extras, credentials } }: Pick<LanguageModelProvider, 'metadata'>): { baseURL: string, token?: string } {
  const variables = useEnvironmentsStore().getCombinedEnvVars()
  const { baseURL, token } = splitInferenceEndpoint(substituteEnvVars(String(extras.inferenceEndpoint ?? ''), variables))
  if (!baseURL)
    throw new Error('Inference endpoint not found')
  // A key within the endpoint goes before the stored one. An empty key becomes undefined, so that
  // no Authorization header is sent.
  return { baseURL: withoutOpenAIPath(baseURL), token: token ?? (substituteEnvVars(credentials?.apiKey, variables) || undefined) }
}

/** What the page itself asks an Ollama server for. Each failure says why in the server's words. */
export function ollamaServerOf(provider: Pick<LanguageModelProvider, 'metadata'>) {
  const { baseURL, token } = ollamaAddressOf(provider)

  // Only text bodies are marked as JSON; an upload names its own type. Authorization comes last,
  // so the headers of a caller cannot replace it.
  const send = (path: string, init: RequestInit = {}) => (getDesktopFetch() ?? fetch)(`${baseURL}/api/${path}`, {
    ...init,
    cache: 'no-store',
    headers: { ...typeof init.body === 'string' && { 'Content-Type': 'application/json' }, ...init.headers, ...token && { Authorization: `Bearer ${token}` } },
  })

  async function ask(path: string, init?: RequestInit): Promise<Response> {
    const response = await send(path, init)
    if (response.ok)
      return response
    const text = await response.text()
    // Prefers the error field of a JSON body, then the plain body, then the status text, which can
    // be empty, and last the bare number.
    throw new Error(errorIn(text) || text.trim() || response.statusText || `The server answered with status ${response.status}`)
  }

  return {
    deleteModel: (model: string) => ask('delete', { method: 'DELETE', body: JSON.stringify({ model }) }),

    /** Sends a file, unless the server has it. */
    async upload(file: Blob, digest: string, signal?: AbortSignal): Promise<void> {
      // Uses send because a bad status is no failure here: it leads to the upload, and ask reports
      // what goes wrong there.
      const known = await send(`blobs/${digest}`, { method: 'HEAD', signal })
      if (!known.ok)
        await ask(`blobs/${digest}`, { method: 'POST', headers: { 'Content-Type': 'application/octet-stream' }, body: file, signal })
    },

    /** Runs the server's "create" or "pull", which is done only if its last line says so. */
    async run(
      task: 'create' | 'pull',
      request: object,
      { signal, onStatus }: { signal?: AbortSignal, onStatus?: (status: OllamaStatus) => void } = {},
    ): Promise<void> {
      // A good status only means that the task began. Later failures arrive as lines within the
      // stream.
      const { body } = await ask(task, { method: 'POST', body: JSON.stringify(request), signal })
      let isDone = false
      for await (const line of linesOf(body!)) {
        if (!line.trim())
          continue
        const status = tryParseJson(line) as OllamaStatus | null
        if (!status || status.error)
          throw new Error(status?.error ?? 'The server gave an answer that cannot be read')
        // Set anew by each line, so a "success" counts only if no other status follows it.
        isDone = status.status === 'success'
        onStatus?.(status)
      }
      if (!isDone)
        throw new Error('The server stopped before it was done')
    },

    /** Names the content of a model; undefined if the server does not have the model, null if it does not say. */
    async findDigest(model: string): Promise<string | null | undefined> {
      try {
        const { models } = await (await ask('tags', { signal: AbortSignal.timeout(LIST_TIMEOUT_MS) })).json() as { models: { name: string, digest?: string }[] }
        // Both names go through withTag, so that they are compared in the same form.
        const found = models.find(({ name }) => withTag(name) === withTag(model))
        return found && (found.digest ?? null)
      }
      catch {
        // A failed, late or unreadable answer is no error for the caller, only an unknown digest.
        return null
      }
    },
  }
}
