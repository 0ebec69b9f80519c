import type { ShallowRef } from 'vue'
import type { CodePiece } from './codePieces.ts'
import { onBeforeUnmount, watch } from 'vue'
import { useAppearanceStore } from '#ui/kit/appearance/appearanceStore.ts'
import { useRendererStore } from '../../render/rendererStore.ts'
import { watchNearness } from '../nearness.ts'
import { codeOf, codePiecesOf, colouredLinesOf } from './codePieces.ts'
import { readHighlightSettings } from './highlightSettings.ts'

const LINE_HEIGHT = 20
const BAR_HEIGHT = 42
/** Longer pieces stay uncoloured: compressed code is a single line. */
const MAX_LENGTH_OF_PIECE = 20_000

interface Block {
  pieces: (CodePiece & { isNear: boolean })[]
  /** The lines of the whole code, since a comment may begin far above. Nothing while the block is far away. */
  coloured?: Promise<string[]>
  stop: () => void
}

/** Only coloured code has `.line` elements. */
const isColoured = (piece: HTMLElement) => piece.querySelector('.line') !== null
const languageOf = (pre: HTMLElement) => /(?:^|\s)language-(\S+)/.exec(pre.querySelector('code')?.className ?? '')?.[1]

/** Gives the code of a rendered text its colours when it comes near the visible part, and takes them back far from it. */
export function useCodeHighlighting(root: Readonly<ShallowRef<HTMLElement | null>>) {
  const renderer = useRendererStore()
  const appearance = useAppearanceStore()
  const settings = readHighlightSettings()
  const blocks = new Map<HTMLElement, Block>()
  /** Very long blocks wait until someone has opened them. */
  const opened = new WeakSet<HTMLElement>()

  async function colourLines(pre: HTMLElement, code: string): Promise<string[]> {
    const { html, isFallback } = await renderer.highlightCodeBlockHtml({ code, lang: languageOf(pre) })
    const coloured = isFallback ? undefined : colouredLinesOf(html)
    if (!coloured)
      return []
    pre.className = coloured.className
    pre.style.color = coloured.color
    return coloured.lines
  }

  async function highlight(pre: HTMLElement, index: number): Promise<void> {
    const block = blocks.get(pre)
    const piece = block?.pieces[index]
    if (!block || !piece?.isNear || isColoured(piece.element))
      return
    const text = piece.element.textContent
    const code = codeOf(pre)?.textContent
    if (!code || text.length > MAX_LENGTH_OF_PIECE || (code.length > settings.maxBlockChars && !opened.has(pre)))
      return
    const coloured = block.coloured ??= colourLines(pre, code)
    const lines = (await coloured).slice(piece.from, piece.to)
    // The text may have been rendered anew, or scrolled away, and the theme may be another one by now.
    if (lines.length === 0 || !piece.isNear || blocks.get(pre) !== block || block.coloured !== coloured || piece.element.textContent !== text)
      return
    piece.element.innerHTML = lines.join('\n') + (index < block.pieces.length - 1 ? '\n' : '')
  }

  const highlightAll = (pre: HTMLElement) => blocks.get(pre)?.pieces.forEach((_, index) => void highlight(pre, index))

  function release(pre: HTMLElement, index: number): void {
    const block = blocks.get(pre)!
    const { element } = block.pieces[index]!
    if (isColoured(element))
      element.replaceChildren(element.textContent)
    if (!block.pieces.some(({ isNear }) => isNear))
      block.coloured = undefined
  }

  function watchBlock(pre: HTMLElement): void {
    const lines = codeOf(pre)?.textContent?.split('\n').length ?? 0
    // The browser does not draw a block that is out of sight, but keeps its place.
    pre.style.contentVisibility = 'auto'
    pre.style.containIntrinsicSize = `auto ${lines * LINE_HEIGHT + BAR_HEIGHT}px`
    const pieces = codePiecesOf(pre).map(piece => ({ ...piece, isNear: false }))
    const stops = pieces.flatMap((piece, index) => {
      const watched = pieces.length > 1 ? piece.element : pre
      const stopNear = watchNearness(watched, settings.rootMargin, (isNear) => {
        piece.isNear = isNear
        void highlight(pre, index)
      })
      const stopFar = settings.releaseMargin && watchNearness(watched, settings.releaseMargin, isInReach => isInReach || release(pre, index))
      return stopFar ? [stopNear, stopFar] : [stopNear]
    })
    blocks.set(pre, { pieces, stop: () => stops.forEach(stop => stop()) })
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
    highlightAll(pre)
  }

  watch(() => appearance.appearance.activeCodeTheme, () => {
    for (const [pre, block] of blocks) {
      block.coloured = undefined
      block.pieces.forEach((_, index) => release(pre, index))
      highlightAll(pre)
    }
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
