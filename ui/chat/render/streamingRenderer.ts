import type { ComputedRef } from 'vue'
import { promiseTimeout } from '@vueuse/core'
import { computed, onScopeDispose, shallowRef } from 'vue'
import { logWarn } from '#ui/core/log/log.ts'
import { drawFrame, fitsIntoFrame } from './drawFrame.ts'
import { nestFences } from './nestFences.ts'
import { countElements, plainTextHtml } from './plainText.ts'
import { createGrowingSplitter, splitStreamingMarkdown } from './splitStreamingMarkdown.ts'

interface StreamingRendererOptions {
  /** Renders one finished or growing piece of the text. `isStreaming` belongs into the renderer's options. */
  renderFunction: (markdown: string, isStreaming: boolean) => Promise<string>
}

interface StreamingRenderer {
  /** Takes the whole text so far, as often as text comes. */
  processIncrementalUpdate: (markdown: string) => void
  /** Renders the finished text and answers its HTML. */
  finalize: (markdown: string) => Promise<string>
  reset: () => void
  /** The HTML block by block: hand it to `vStreamingHtml`, which touches only what changed. */
  renderedFragments: ComputedRef<readonly string[]>
  renderedHtml: ComputedRef<string>
}

const LENGTH_AT_ONCE = 10_000
const BLOCKS_AT_ONCE = 200
/** Behind so many elements the rest of a text stays as it was written: nobody reads that far, and the page would suffer. */
const MAX_ELEMENTS = 15_000
/** What a model sends in one piece is written over about this time. */
const PACE_MS = 150
const MIN_STEP = 3
/** Longer pieces are shown at once: the reader was away. */
const MAX_PIECE = 1000
const CHEAP_FRAME_MS = 8
const MAX_PAUSE_MS = 70

/** The next part of a growing text: what came in one piece is spread over a few frames. */
function nextStep(shown: string, newest: string, elapsed: number): string {
  const rest = newest.length - shown.length
  if (!shown || rest > MAX_PIECE || !newest.startsWith(shown))
    return newest
  const end = shown.length + Math.max(MIN_STEP, Math.ceil(rest * elapsed / PACE_MS))
  const isInPair = /[\uD800-\uDBFF]/.test(newest[end - 1] ?? '')
  return newest.slice(0, isInPair ? end + 1 : end)
}

function* piecesOf(blocks: readonly string[]): Generator<string[]> {
  let piece: string[] = []
  let length = 0
  for (const block of blocks) {
    piece.push(block)
    length += block.length
    if (length > LENGTH_AT_ONCE || piece.length === BLOCKS_AT_ONCE) {
      yield piece
      piece = []
      length = 0
    }
  }
  yield piece
}

/** Shows a growing text with every frame, as long as that is cheap, and finished blocks only once. */
export function useStreamingRenderer({ renderFunction }: StreamingRendererOptions): StreamingRenderer {
  const fragments = shallowRef<readonly string[]>([])
  let cache = new Map<string, string>()
  let splitGrowing = createGrowingSplitter()
  let generation = 0
  let newest = ''
  let shown = ''
  let shownAt = 0
  let isRunning = false

  async function renderBlock(markdown: string, isStreaming: boolean): Promise<string> {
    try {
      return cache.get(markdown) ?? await renderFunction(markdown, isStreaming)
    }
    catch (error) {
      logWarn('streamingRenderer: a block stays plain text', error)
      return plainTextHtml(markdown)
    }
  }

  /** Answers whether the text was shown; a newer stream or an end overtakes it. */
  async function render(blocks: readonly string[], isStreaming: boolean, own: number): Promise<boolean> {
    const next: string[] = []
    const rendering = new Map<string, string>()
    let elements = 0
    for (const piece of piecesOf(blocks)) {
      if (elements > MAX_ELEMENTS) {
        next.push(plainTextHtml(blocks.slice(next.length).join('')))
        break
      }
      const rendered = await Promise.all(piece.map(block => renderBlock(block, isStreaming)))
      if (own !== generation)
        return false
      for (const [index, html] of rendered.entries()) {
        const size = countElements(html)
        while (html !== fragments.value[next.length] && !fitsIntoFrame(size, html.length)) {
          fragments.value = [...next, ...fragments.value.slice(next.length)]
          await drawFrame()
          if (own !== generation)
            return false
        }
        next.push(html)
        rendering.set(piece[index]!, html)
        elements += size
      }
    }
    cache = rendering
    fragments.value = next
    return true
  }

  async function follow(own: number): Promise<void> {
    isRunning = true
    while (shown !== newest) {
      const now = performance.now()
      const text = nextStep(shown, newest, now - shownAt)
      shownAt = now
      if (!await render(splitGrowing(nestFences(text, true)), true, own))
        return
      shown = text
      const drawing = await drawFrame()
      // Where drawing is slow, fewer frames leave time for everything else.
      if (drawing > CHEAP_FRAME_MS)
        await promiseTimeout(Math.min(drawing, MAX_PAUSE_MS))
      if (own !== generation)
        return
    }
    isRunning = false
  }

  function stop(): void {
    generation++
    isRunning = false
    shown = ''
  }

  function processIncrementalUpdate(markdown: string): void {
    newest = markdown
    if (!isRunning)
      void follow(generation)
  }

  async function finalize(markdown: string): Promise<string> {
    stop()
    // The end result has colours and diagrams, which the cached blocks lack.
    cache = new Map()
    await render(splitStreamingMarkdown(nestFences(markdown, false), false).stableBlocks.map(block => block.markdown), false, generation)
    return fragments.value.join('')
  }

  function reset(): void {
    stop()
    newest = ''
    cache = new Map()
    splitGrowing = createGrowingSplitter()
    fragments.value = []
  }

  onScopeDispose(stop, true)
  return {
    processIncrementalUpdate,
    finalize,
    reset,
    renderedFragments: computed(() => fragments.value),
    renderedHtml: computed(() => fragments.value.join('')),
  }
}
