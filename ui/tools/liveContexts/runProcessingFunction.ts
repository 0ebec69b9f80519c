import { generateId } from '#ui/core/generateId.ts'
import { copyRecord } from '#ui/core/json.ts'

const TIME_LIMIT_MS = 30_000

/** What the function gets by the names `data` and `placeholders`. */
interface Given { data: unknown, placeholders: Record<string, unknown> }

/**
 * Runs the body of a function that a user or a registry wrote. It can reach nothing of the program, and the
 * removal of its frame ends it, endless loops included.
 */
export async function runProcessingFunction(body: string, given: Given, signal?: AbortSignal): Promise<unknown> {
  // Workers have no parser of their own for HTML and XML.
  const parser = body.includes('DOMParser') ? (await import('linkedom/worker?raw')).default : undefined
  signal?.throwIfAborted()
  const argument = copyRecord(given)
  const id = generateId()
  const frame = document.createElement('iframe')
  frame.sandbox.add('allow-scripts')
  frame.hidden = true
  const { promise, resolve, reject } = Promise.withResolvers<unknown>()

  function listen({ source, data }: MessageEvent<{ isReady?: boolean, id?: string, error?: string, result?: unknown } | undefined>) {
    if (source !== frame.contentWindow || !data)
      return
    if (data.isReady)
      frame.contentWindow!.postMessage({ id, body, given: argument, parser }, '*')
    else if (data.id === id)
      data.error === undefined ? resolve(data.result) : reject(new Error(data.error))
  }
  const stop = () => reject(signal!.reason)
  const timer = setTimeout(() => reject(new Error('Plugin execution timed out')), TIME_LIMIT_MS)
  window.addEventListener('message', listen)
  signal?.addEventListener('abort', stop, { once: true })
  frame.src = '/sandbox.html'
  document.body.append(frame)

  return promise.finally(() => {
    clearTimeout(timer)
    window.removeEventListener('message', listen)
    signal?.removeEventListener('abort', stop)
    frame.remove()
  })
}
