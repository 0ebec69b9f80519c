import type { ComputedRef } from 'vue'
import { computed, onScopeDispose, shallowRef } from 'vue'
import { escapeHtml } from '#ui/core/escapeHtml.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { splitStreamingMarkdown } from './splitStreamingMarkdown.ts'

export interface StreamingRendererOptions {
  /** Renders one finished or growing piece of the text. `isStreaming` belongs into the renderer's options. */
  renderFunction: (markdown: string, isStreaming: boolean) => Promise<string>
  /** Time from one render of a growing text to the next, in milliseconds. */
  intervalMs?: number
}

export interface StreamingRenderer {
  /** Takes the whole text so far, as often as text comes. */
  processIncrementalUpdate: (markdown: string) => void
  /** Renders the finished text and answers its HTML. */
  finalize: (markdown: string) => Promise<string>
  reset: () => void
  /** The HTML block by block: hand it to `vStreamingHtml`, which touches only what changed. */
  renderedFragments: ComputedRef<readonly string[]>
  renderedHtml: ComputedRef<string>
}

/** Work that takes longer gives way to input and drawing in between. */
const WORK_AT_ONCE_MS = 8
const REFERENCE = /\[[^[\]]+\](?!\()/

const wait = (ms: number) => new Promise<void>(resolve => setTimeout(resolve, ms))

/** Shows a growing text: one render at a time, always of the newest text, finished blocks only once. */
export function useStreamingRenderer({ renderFunction, intervalMs = 100 }: StreamingRendererOptions): StreamingRenderer {
  const fragments = shallowRef<readonly string[]>([])
  let cache = new Map<string, string>()
  let generation = 0
  let newest = ''
  let isRunning = false

  async function renderBlock(markdown: string, isStreaming: boolean): Promise<string> {
    try {
      return await renderFunction(markdown, isStreaming)
    }
    catch (error) {
      logWarn('streamingRenderer: a block stays plain text', error)
      return `<p>${escapeHtml(markdown)}</p>`
    }
  }

  /** Answers whether the text was shown; a newer stream or an end overtakes it. */
  async function render(markdown: string, isStreaming: boolean, own: number): Promise<boolean> {
    const { stableBlocks, activeBlock, definitions } = splitStreamingMarkdown(markdown, isStreaming)
    const kept = new Map<string, string>()
    const next: string[] = []
    const shown = fragments.value
    let workStart = performance.now()
    for (const block of activeBlock ? [...stableBlocks, activeBlock] : stableBlocks) {
      const text = definitions && REFERENCE.test(block.markdown) ? `${block.markdown}\n\n${definitions}` : block.markdown
      let html = kept.get(text) ?? cache.get(text)
      if (html === undefined) {
        html = await renderBlock(text, isStreaming)
        if (own !== generation)
          return false
        if (performance.now() - workStart > WORK_AT_ONCE_MS) {
          // The finished blocks take their places one after another: all at once would hold up the page.
          if (shown.length > next.length)
            fragments.value = [...next, html, ...shown.slice(next.length + 1)]
          await wait(0)
          workStart = performance.now()
          if (own !== generation)
            return false
        }
      }
      kept.set(text, html)
      next.push(html)
    }
    cache = kept
    fragments.value = next
    return true
  }

  async function follow(own: number): Promise<void> {
    isRunning = true
    for (let shown = ''; shown !== newest;) {
      const start = performance.now()
      const text = newest
      if (!await render(text, true, own))
        return
      shown = text
      // A slow render lowers the rate in place of holding up the page.
      const spent = performance.now() - start
      await wait(Math.max(intervalMs - spent, spent))
      if (own !== generation)
        return
    }
    isRunning = false
  }

  function stop(): void {
    generation++
    isRunning = false
  }

  function processIncrementalUpdate(markdown: string): void {
    newest = markdown
    if (!isRunning)
      void follow(generation)
  }

  async function finalize(markdown: string): Promise<string> {
    stop()
    // The end result has colours and diagrams, which the growing text did without.
    cache = new Map()
    await render(markdown, false, generation)
    return fragments.value.join('')
  }

  function reset(): void {
    stop()
    newest = ''
    cache = new Map()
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
