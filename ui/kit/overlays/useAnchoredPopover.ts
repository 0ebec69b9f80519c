import { shallowRef } from 'vue'
import { logError } from '#ui/core/log/log.ts'

interface AnchoredPopup {
  isOpen: boolean
  show: (target: HTMLElement) => void
  hide: (isForced?: boolean) => void
}

const wait = (time: number): Promise<void> => new Promise(resolve => setTimeout(resolve, time))

/** Resolves when the element has come to rest, whichever container scrolls it. */
async function atRest(element: HTMLElement): Promise<void> {
  let before: string | undefined
  for (let pause = 50; ; pause = 25) {
    await wait(pause)
    const { x, y } = element.getBoundingClientRect()
    if (before === `${x} ${y}`)
      return
    before = `${x} ${y}`
  }
}

/** Opens a pop-up at an element that is found, and scrolled into view, when it is needed. */
export function useAnchoredPopover(anchor: string | HTMLElement) {
  const target = shallowRef<HTMLElement | null>(null)
  let popup: AnchoredPopup | null = null
  let request = 0
  let isReopening = false

  function popupRefFn(instance: unknown): void {
    popup = instance as AnchoredPopup | null
  }

  async function showPopup(): Promise<void> {
    const current = ++request
    target.value = typeof anchor === 'string' ? document.querySelector<HTMLElement>(anchor) : anchor
    if (!target.value)
      return logError('target-not-found', anchor)
    if (popup?.isOpen) {
      // Callers answer the closing with `hidePopup`, which must not cancel this very opening.
      isReopening = true
      popup.hide()
      isReopening = false
    }
    target.value.scrollIntoView({ behavior: 'smooth', block: 'nearest', inline: 'nearest' })
    await atRest(target.value)
    if (current === request && target.value?.isConnected)
      popup?.show(target.value)
  }

  function hidePopup(isForced = false): void {
    if (!isReopening)
      request++
    popup?.hide(isForced)
  }

  return { popupRefFn, target, showPopup, hidePopup }
}
