import type { DesktopApi } from '#shared/desktopApi.ts'
import { createDesktopNetworkResponseChannels, DESKTOP_NETWORK_CHANNELS } from '#shared/channels/network.ts'

interface DesktopNetworkFetchOptions {
  desktopApi: Pick<DesktopApi, 'on' | 'off' | 'send' | 'sendAndReceive'>
  requestIdPrefix?: string
}

/** A larger message would keep the page busy while it is sent. */
const MAX_MESSAGE = 256 * 1024

const STATUSES_WITHOUT_BODY = [204, 205, 304]

const abortError = ({ reason }: AbortSignal) => reason instanceof Error ? reason : new DOMException('The request was aborted.', 'AbortError')

/** What fits into a message, or else a blob: the browser sends it beside the page, but making it takes longer than a small text does. */
async function readBody(request: Request, text?: string): Promise<string | Uint8Array | Blob> {
  // No character takes more than three bytes.
  if (text !== undefined && text.length * 3 <= MAX_MESSAGE)
    return text
  // To write a long text and to hand it over each hold up the page: in between it can answer.
  if (text !== undefined)
    await new Promise(resolve => setTimeout(resolve))
  const blob = text === undefined ? await request.blob() : new Blob([text])
  return blob.size > MAX_MESSAGE ? blob : new Uint8Array(await blob.arrayBuffer())
}

/** A `fetch` whose requests the desktop process makes: free of the browser's cross-origin rules, with the system's proxy. */
export function createDesktopNetworkFetch({ desktopApi, requestIdPrefix = 'desktop-network' }: DesktopNetworkFetchOptions): typeof fetch {
  async function upload(requestId: string, body: Blob, signal: AbortSignal): Promise<void> {
    const address = await desktopApi.sendAndReceive(DESKTOP_NETWORK_CHANNELS.UPLOAD, { requestId, size: body.size })
    const answer = await fetch(address, { method: 'PUT', body, signal })
    if (!answer.ok)
      throw new Error(await answer.text())
  }

  return async (input, init) => {
    // A `Request` copies its text several times, so the text is passed beside it.
    const text = typeof init?.body === 'string' ? init.body : undefined
    const request = new Request(input, text === undefined ? init : { ...init, body: '' })
    const signal = init?.signal ?? request.signal
    if (signal.aborted)
      throw abortError(signal)

    const requestId = `${requestIdPrefix}-${crypto.randomUUID()}`
    const channels = createDesktopNetworkResponseChannels(requestId)
    let isFinished = false
    let body!: ReadableStreamDefaultController<Uint8Array>

    const onChunk = (_: unknown, { chunk }: { chunk: Uint8Array }) => {
      if (!isFinished)
        body.enqueue(chunk)
    }
    const onDone = () => finish(() => body.close())
    const onError = (_: unknown, payload?: { message?: string }) => finish(() => body.error(new Error(payload?.message || 'Desktop network request failed.')))
    const onConnectionChange = (_: unknown, { isOpen }: { isOpen: boolean }) =>
      isOpen || onError(_, { message: 'The connection to the desktop process was lost' })
    const onAbort = () => finish(() => {
      desktopApi.send(DESKTOP_NETWORK_CHANNELS.ABORT, { requestId })
      body.error(abortError(signal))
    })

    /** The first way to end wins; afterwards nothing listens any more. */
    function finish(end: () => void): void {
      if (isFinished)
        return
      isFinished = true
      desktopApi.off(channels.chunk, onChunk)
      desktopApi.off(channels.done, onDone)
      desktopApi.off(channels.error, onError)
      desktopApi.off('desktopConnectionChanged', onConnectionChange)
      signal.removeEventListener('abort', onAbort)
      end()
    }

    const stream = new ReadableStream<Uint8Array>({
      start(controller) {
        body = controller
        // The first events may come before the answer.
        desktopApi.on(channels.chunk, onChunk)
        desktopApi.on(channels.done, onDone)
        desktopApi.on(channels.error, onError)
        desktopApi.on('desktopConnectionChanged', onConnectionChange)
        signal.addEventListener('abort', onAbort, { once: true })
      },
      cancel: () => finish(() => desktopApi.send(DESKTOP_NETWORK_CHANNELS.ABORT, { requestId })),
    })

    try {
      const requestBody = await readBody(request, text)
      if (requestBody instanceof Blob)
        await upload(requestId, requestBody, signal)
      signal.throwIfAborted()
      const { status, statusText, headers } = await desktopApi.sendAndReceive(DESKTOP_NETWORK_CHANNELS.REQUEST, {
        requestId,
        url: request.url,
        method: request.method,
        headers: Object.fromEntries(request.headers),
        ...(!(requestBody instanceof Blob) && requestBody.length > 0 && { body: requestBody }),
      })
      return new Response(STATUSES_WITHOUT_BODY.includes(status) ? null : stream, { status, statusText, headers })
    }
    catch (error) {
      onError(undefined, error as Error)
      // Fails like the browser's own `fetch`: by this error callers know that no server answered.
      throw signal.aborted ? abortError(signal) : new TypeError('fetch failed', { cause: error })
    }
  }
}
