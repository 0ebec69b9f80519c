import type { ShallowRef } from 'vue'
import { onBeforeUnmount, watch } from 'vue'
import { useRendererStore } from '#ui/chat/render/rendererStore.ts'
import { useAppearanceStore } from '#ui/core/appearance/appearanceStore.ts'
import { watchNearness } from '../nearness.ts'
import { readHighlightSettings } from './highlightSettings.ts'

const LINE_HEIGHT = 20
const BAR_HEIGHT = 42
/** Each word of coloured code is an element; more of them at once would hold up the page. */
const MAX_COLOURED = 20_000

const codeOf = (pre: HTMLElement) => pre.querySelector<HTMLElement>('[data-code-content]')
/** Only coloured code is made of lines. */
const isColoured = (pre: HTMLElement) => codeOf(pre)?.querySelector('.line') !== null
const languageOf = (pre: HTMLElement) => /(?:^|\s)language-(\S+)/.exec(pre.querySelector('code')?.className ?? '')?.[1]

/** Gives the code of a rendered text its colours when it comes near the visible part, and takes them back far from it. */
export function useCodeHighlighting(root: Readonly<ShallowRef<HTMLElement | null>>) {
  const renderer = useRendererStore()
  const appearance = useAppearanceStore()
  const settings = readHighlightSettings()
  const blocks = new Map<HTMLElement, { stop: () => void, isNear: boolean }>()
  /** Very long blocks wait until someone has opened them. */
  const opened = new WeakSet<HTMLElement>()

  async function highlight(pre: HTMLElement): Promise<void> {
    const content = codeOf(pre)
    const code = content?.textContent
    if (!content || !code || code.length > MAX_COLOURED || (code.length > settings.maxBlockChars && !opened.has(pre)))
      return
    const { html, isFallback } = await renderer.highlightCodeBlockHtml({ code, lang: languageOf(pre) })
    // The text may have been rendered anew, or scrolled away, in the meantime.
    if (isFallback || !blocks.get(pre)?.isNear || content.textContent !== code || !pre.contains(content))
      return
    const template = document.createElement('template')
    template.innerHTML = html
    const coloured = template.content.querySelector<HTMLElement>('pre')
    const lines = coloured && codeOf(coloured)
    if (!lines)
      return
    pre.className = coloured.className
    pre.style.color = coloured.style.color
    content.replaceChildren(...lines.childNodes)
  }

  function release(pre: HTMLElement): void {
    const content = codeOf(pre)
    if (isColoured(pre))
      content?.replaceChildren(content.textContent)
  }

  function watchBlock(pre: HTMLElement): void {
    const lines = codeOf(pre)?.textContent?.split('\n').length ?? 0
    // Out of sight the browser leaves the block out and keeps its place.
    pre.style.contentVisibility = 'auto'
    pre.style.containIntrinsicSize = `auto ${lines * LINE_HEIGHT + BAR_HEIGHT}px`
    const block = { isNear: false, stop: () => {} }
    blocks.set(pre, block)
    const stopNear = watchNearness(pre, settings.rootMargin, (isNear) => {
      block.isNear = isNear
      if (isNear && !isColoured(pre))
        void highlight(pre)
    })
    const stopFar = settings.releaseMargin && watchNearness(pre, settings.releaseMargin, isInReach => isInReach || release(pre))
    block.stop = () => {
      stopNear()
      if (stopFar)
        stopFar()
    }
  }

  function stopAll(): void {
    blocks.forEach(({ stop }) => stop())
    blocks.clear()
  }

  function onExpanded(event: Event): void {
    const pre = (event.target as Element).querySelector<HTMLElement>('pre')
    if (!pre || !blocks.has(pre))
      return
    opened.add(pre)
    if (blocks.get(pre)?.isNear && !isColoured(pre))
      void highlight(pre)
  }

  watch(() => appearance.appearance.activeCodeTheme, () => {
    for (const pre of blocks.keys())
      release(pre)
    for (const [pre, { isNear }] of blocks)
      isNear && void highlight(pre)
  })
  onBeforeUnmount(stopAll)

  return {
    isLazy: settings.isLazy,
    onExpanded,
    /** Looks for blocks after each render of a finished text. */
    watchCode(): void {
      stopAll()
      if (settings.isLazy)
        root.value?.querySelectorAll<HTMLElement>('.vorn-code-container > pre').forEach(watchBlock)
    },
  }
}
