import type { HighlightedCode, HighlightRequest } from '#workers/highlightCode.ts'
import type { AwaitedTexts, RenderingAnswer, RenderingRequest } from '#workers/renderingWorker.ts'
import type { MarkdownRequest, RenderedMarkdown } from './markdownOptions.ts'
import type { RenderingTexts } from './renderingTexts.ts'

interface Job {
  request: RenderingRequest
  size: number
  answer: PromiseWithResolvers<never>
  /** Is rendered alone, since it was among jobs that took too long. */
  isSuspect?: boolean
}

/** A text that takes a worker longer is shown as it was written. */
const MAX_TEXT_TIME = 3000
const MAX_CODE_TIME = 15_000
/** The first job waits for the worker's code too. */
const START_TIME = 30_000
/** More than all texts of a conversation take. */
const MOST_MEMORY = 2 ** 30
/** Letters sent to a worker at once: fewer would cost more time on the way, more would let urgent work wait. */
const SIZE_AT_ONCE = 8000

/** A worker that takes its jobs in turns and is replaced when one of them holds it up. */
function createRenderingWorker(maxTime: number) {
  let worker: Worker | undefined
  let isStarted = false
  let queue: Job[] = []
  let running: Job[] = []
  let timer: ReturnType<typeof setTimeout> | undefined

  function stop(): void {
    clearTimeout(timer)
    worker?.terminate()
    worker = undefined
    isStarted = false
    running = []
  }

  function onAnswers({ data }: MessageEvent<RenderingAnswer[]>): void {
    clearTimeout(timer)
    isStarted = true
    const done = running
    running = []
    work()
    data.forEach((answer, index) =>
      'error' in answer ? done[index]!.answer.reject(new Error(answer.error)) : done[index]!.answer.resolve(answer.result as never),
    )
  }

  /** Begins anew what was running, each job alone. */
  function restart(): void {
    const late = running
    stop()
    queue.unshift(...late.map(job => ({ ...job, isSuspect: true })))
    work()
  }

  function onTooLong(): void {
    if (running.length === 1)
      running.pop()!.answer.reject(new Error('The text took too long to read'))
    restart()
  }

  function open(): Worker {
    const opened = new Worker(new URL('../../../workers/renderingWorker.ts', import.meta.url), { type: 'module' })
    opened.addEventListener('message', onAnswers)
    opened.addEventListener('error', (event) => {
      const failed = [...running, ...queue.splice(0)]
      stop()
      failed.forEach(({ answer }) => answer.reject(new Error(event.message || 'The renderer did not start')))
    })
    return opened
  }

  function takeJobs(): Job[] {
    let size = 0
    const end = queue.findIndex((job, index) => index > 0 && (job.isSuspect || queue[0]!.isSuspect || (size += job.size) > SIZE_AT_ONCE))
    return queue.splice(0, end < 0 ? queue.length : end)
  }

  function work(): void {
    if (running.length > 0 || queue.length === 0)
      return
    worker ??= open()
    running = takeJobs()
    worker.postMessage(running.map(({ request }) => request))
    timer = setTimeout(onTooLong, isStarted ? maxTime : START_TIME)
  }

  return {
    /** Urgent work goes before all that waits. */
    run<T>(request: RenderingRequest, { size, isUrgent = false }: { size: number, isUrgent?: boolean }): Promise<T> {
      const answer = Promise.withResolvers<never>()
      queue[isUrgent ? 'unshift' : 'push']({ request, size, answer })
      work()
      return answer.promise
    },
    /** The HTML of the texts, for which the page stands still. It ends before a text that takes too long. */
    renderAtOnce(requests: MarkdownRequest[]): string[] {
      if (!worker || !isStarted || !globalThis.crossOriginIsolated)
        return []
      // Else the running jobs would count as late: their answers wait for the page.
      clearTimeout(timer)
      const memory = new SharedArrayBuffer(4, { maxByteLength: MOST_MEMORY })
      const counter = new Int32Array(memory, 0, 1)
      worker.postMessage({ requests, memory } satisfies AwaitedTexts)
      let count = 0
      for (let last = performance.now(); count < requests.length && performance.now() - last < maxTime;) {
        const now = Atomics.load(counter, 0)
        if (now > count)
          [count, last] = [now, performance.now()]
      }
      if (count < requests.length)
        restart()
      else if (running.length > 0)
        timer = setTimeout(onTooLong, maxTime)
      return new TextDecoder().decode(new Uint8Array(memory, 4).slice()).split('\0').slice(0, count)
    },
    release(): void {
      const dropped = [...running, ...queue]
      queue = []
      stop()
      dropped.forEach(({ answer }) => answer.reject(new Error('The renderer was released')))
    },
  }
}

const hasWorkers = typeof Worker !== 'undefined'
const markdownWorker = createRenderingWorker(MAX_TEXT_TIME)
const codeWorker = createRenderingWorker(MAX_CODE_TIME)

/** Renders beside the page, which goes on whatever a text holds. */
export async function renderBesidePage(request: MarkdownRequest): Promise<RenderedMarkdown> {
  if (!hasWorkers)
    return (await import('./renderMarkdown.ts')).renderMarkdown(request)
  return markdownWorker.run({ kind: 'markdown', request }, { size: request.markdown.length, isUrgent: request.isStreaming })
}

/** The same while the page stands still. What took too long is missing at the end. */
export function renderAtOnce(requests: MarkdownRequest[]): string[] {
  const html = markdownWorker.renderAtOnce(requests)
  // The worker may have been ended: the next call needs one that is ready.
  if (html.length < requests.length)
    prepare('*a*')
  return html
}

/** Turns rendered HTML back into markdown. */
export async function writeBesidePage(html: string): Promise<string> {
  if (!hasWorkers)
    return (await import('./htmlToMarkdown.ts')).convertHtmlToMarkdown(html)
  return markdownWorker.run({ kind: 'html', request: html }, { size: html.length })
}

/** Reading a grammar alone would hold up the page for a tenth of a second. */
export async function highlightCode(request: HighlightRequest): Promise<HighlightedCode> {
  if (!hasWorkers)
    return (await import('#workers/highlightCode.ts')).highlightCode(request)
  return codeWorker.run({ kind: 'code', request }, { size: request.code.length })
}

export const releaseHighlighter = codeWorker.release

/** Loads the worker's code for such a text. */
function prepare(markdown: string): void {
  if (hasWorkers)
    renderBesidePage({ markdown, modules: ['gfm', 'mermaid'], isDollarText: false, texts: {} as RenderingTexts, codeTheme: '', sources: [] }).catch(() => {})
}
// While the page opens its database: the first message finds it ready.
prepare('*a*')

let hasDrawn = false
/** While the page stands still, the worker cannot draw its first diagram. */
export function prepareDiagrams(): void {
  if (!hasDrawn)
    prepare('```mermaid\ngraph LR\n  a\n```')
  hasDrawn = true
}
