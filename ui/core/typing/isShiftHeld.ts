import { useEventListener } from '@vueuse/core'
import { ref } from 'vue'

/** True while a Shift key is held anywhere in the window. With Ctrl, Cmd or Alt it belongs to a shortcut, and says nothing by itself. */
export const isShiftHeld = ref(false)

if (typeof window !== 'undefined') {
  useEventListener(window, ['keydown', 'keyup'], ({ shiftKey, ctrlKey, metaKey, altKey }) => isShiftHeld.value = shiftKey && !ctrlKey && !metaKey && !altKey, {
    capture: true,
    passive: true,
  })
  useEventListener(window, 'pointerdown', ({ shiftKey }) => isShiftHeld.value = shiftKey, { capture: true, passive: true })
  // A key released over another window is never reported.
  useEventListener(window, 'blur', () => isShiftHeld.value = false)
}
