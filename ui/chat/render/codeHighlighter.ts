import type { HighlightedCode, HighlightRequest } from '#workers/highlightCode.ts'
import type { HighlightAnswer } from '#workers/highlightWorker.ts'

/** How much code is worth highlighting, and when. A view's settings may say otherwise. */
export const lazyHighlightDefaults = {
  /** Characters of a message. */
  messageCharThreshold: 1000,
  /** Characters of a block. */
  blockCharThreshold: 500,
  rootMargin: '600px 0px',
  /** Longer blocks stay plain. */
  maxBlockCharsHighlight: 100_000,
}

let worker: Worker | undefined
let lastId = 0
const waiting = new Map<number, PromiseWithResolvers<HighlightedCode>>()

function fail(message: string): void {
  for (const { reject } of waiting.values())
    reject(new Error(message))
  waiting.clear()
  worker?.terminate()
  worker = undefined
}

function open(): Worker {
  const opened = new Worker(new URL('../../../workers/highlightWorker.ts', import.meta.url), { type: 'module' })
  opened.addEventListener('message', ({ data: { id, highlighted, error } }: MessageEvent<HighlightAnswer>) => {
    const request = waiting.get(id)
    waiting.delete(id)
    if (highlighted)
      request?.resolve(highlighted)
    else
      request?.reject(new Error(error))
  })
  opened.addEventListener('error', event => fail(event.message || 'The highlighter did not start'))
  return opened
}

/** Highlights beside the page: reading a grammar alone would hold it up for a tenth of a second. */
export async function highlightCode(request: HighlightRequest): Promise<HighlightedCode> {
  if (typeof Worker === 'undefined')
    return (await import('#workers/highlightCode.ts')).highlightCode(request)
  worker ??= open()
  const id = ++lastId
  const answer = Promise.withResolvers<HighlightedCode>()
  waiting.set(id, answer)
  worker.postMessage({ id, request })
  return answer.promise
}

export const releaseHighlighter = (): void => fail('Code highlighting was turned off')
