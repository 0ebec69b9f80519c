import type { useToast } from '@nuxt/ui/composables'
import { watch } from 'vue'
import { findControls, firstFreePlace } from './freePlace.ts'

const MAX_WIDTH = 560
/** Width of icon, button and edges. */
const EXTRA_WIDTH = 72
const CHARACTER = 7
const LINE = 20
const STEP = 8
/** The height of the title bar, behind which messages have been scrolled away. */
const TITLE_BAR = 40

/** The messages of chats. */
function findTexts() {
  return [...document.querySelectorAll('article')].map(element => element.getBoundingClientRect()).map(({ left, right, top, bottom }) => ({
    left,
    right,
    top: Math.max(top, TITLE_BAR),
    bottom,
  }))
}

/** Lets messages appear in the middle, as high up as they cover no control and, where there is room, no reply. They are placed before they are drawn, so their size is estimated. */
export function useToastPlace({ toasts }: Pick<ReturnType<typeof useToast>, 'toasts'>): void {
  watch(() => toasts.value.at(-1), (toast) => {
    if (!toast)
      return
    const screen = document.documentElement.clientWidth
    const limit = Math.min(MAX_WIDTH, screen - 32)
    const length = EXTRA_WIDTH + `${toast.title ?? ''} ${toast.description ?? ''}`.length * CHARACTER
    const width = Math.min(length, limit)
    const height = 16 + LINE * Math.ceil(length / limit)
    const places = Array.from({ length: Math.max(1, Math.floor((window.innerHeight - height) / STEP)) }, (_, index) => {
      const top = 4 + index * STEP
      return { left: (screen - width) / 2 - STEP, right: (screen + width) / 2 + STEP, top, bottom: top + height }
    })
    document.documentElement.style.setProperty('--toast-top', `${firstFreePlace(places, findControls('[data-slot="viewport"]'), findTexts())!.top}px`)
  }, { flush: 'sync' })
}
