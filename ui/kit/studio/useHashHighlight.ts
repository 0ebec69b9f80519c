import type { Ref } from 'vue'
import { onScopeDispose, watch } from 'vue'
import { beginningOfPage } from '#ui/core/page/keptFocus.ts'
import { glide } from '#ui/core/page/motion.ts'

const HIGHLIGHT_TIME = 1800
/** The section that holds the element may still be loading. */
const PATIENCE = 3000
const ACTIVE = 'data-settings-search-active'

function decode(hash: string): string {
  try {
    return decodeURIComponent(hash.replace(/^#/, ''))
  }
  catch {
    return '' // The program has not written this address: it names no element.
  }
}

/** Brings the settings element that the address names into view, and rings it for a moment. */
export function useHashHighlight(region: Ref<HTMLElement | undefined | null>, hash: () => string): void {
  let frame = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  let marked: HTMLElement | undefined

  function end(): void {
    cancelAnimationFrame(frame)
    clearTimeout(timer)
    marked?.removeAttribute(ACTIVE)
    marked = undefined
  }

  watch(hash, (value) => {
    end()
    const id = decode(value)
    if (!id)
      return
    const deadline = performance.now() + PATIENCE
    frame = requestAnimationFrame(function look() {
      marked = region.value?.querySelector<HTMLElement>(`[data-settings-search-id="${CSS.escape(id)}"]`) ?? undefined
      if (!marked) {
        frame = performance.now() < deadline ? requestAnimationFrame(look) : 0
        return
      }
      // Of an element that is higher than the page, the beginning is shown.
      marked.scrollIntoView({ behavior: glide(), block: marked.offsetHeight > region.value!.clientHeight ? 'start' : 'center' })
      marked.setAttribute(ACTIVE, 'true')
      // The page may have got the focus before the setting was there.
      if (document.activeElement?.matches('main h1'))
        beginningOfPage()?.focus({ preventScroll: true })
      timer = setTimeout(end, HIGHLIGHT_TIME)
    })
  }, { immediate: true, flush: 'post' })
  onScopeDispose(end)
}
