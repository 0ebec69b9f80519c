/*
 * Fades an element after a time without attention, with one timer and one dimmed flag for each
 * element. Mounting starts the first countdown; a changed watchValue, or attention to a dimmed
 * element, starts a new one through the same function. Unmounting cancels the countdown and takes
 * the listeners off.
 */
import type { Directive } from 'vue'

interface DimmableOptions {
  /** Milliseconds without attention before the element dims. */
  delay?: number
  dimOpacity?: number
  /** Called when the pointer brings the dimmed element back. */
  onHover?: () => void
  /** Whenever this changes, the time starts again. */
  watchValue?: unknown
}
type DimmableValue = DimmableOptions | false | undefined

interface DimmableState {
  timer?: ReturnType<typeof setTimeout>
  isDimmed: boolean
  onEnter?: () => void
}
const states = new WeakMap<HTMLElement, DimmableState>()

function start(element: HTMLElement, state: DimmableState, { delay = 3000, dimOpacity = 0.3 }: DimmableOptions): void {
  // Without this, the earlier countdown would go on and dim the element before the new delay is
  // over.
  clearTimeout(state.timer)
  state.isDimmed = false
  element.style.opacity = '1'
  state.timer = setTimeout(() => {
    state.isDimmed = true
    element.style.opacity = String(dimOpacity)
  }, delay)
}

/** `v-dimmable`: an element that is dimmed after a while and returns when pointed at or focused. */
export const vDimmable: Directive<HTMLElement, DimmableValue> = {
  mounted(element, { value = {} }) {
    const state: DimmableState = { isDimmed: false }
    states.set(element, state)
    if (value === false) {
      element.style.opacity = '1'
      return
    }
    element.style.transition = 'opacity 500ms'
    start(element, state, value)
    state.onEnter = () => {
      // Attention to a bright element does not extend the countdown: with the default 3000 ms,
      // pointing at it after 2000 ms still leaves 1000 ms.
      if (!state.isDimmed)
        return
      start(element, state, value)
      value.onHover?.()
    }
    element.addEventListener('pointerenter', state.onEnter)
    element.addEventListener('focus', state.onEnter)
  },
  updated(element, { value = {}, oldValue }) {
    const state = states.get(element)
    if (!state?.onEnter)
      return
    if (value === false) {
      clearTimeout(state.timer)
      element.style.opacity = '1'
    }
    else if (value.watchValue !== (oldValue || undefined)?.watchValue) {
      start(element, state, value)
    }
  },
  beforeUnmount(element) {
    const state = states.get(element)
    clearTimeout(state?.timer)
    if (state?.onEnter) {
      element.removeEventListener('pointerenter', state.onEnter)
      element.removeEventListener('focus', state.onEnter)
    }
  },
}
