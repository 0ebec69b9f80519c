import { useEventListener } from '@vueuse/core'
import { ref } from 'vue'

/** True while a Shift key is held anywhere in the window. */
export const isShiftHeld = ref(false)

if (typeof window !== 'undefined') {
  const follow = (event: { shiftKey: boolean }) => {
    isShiftHeld.value = event.shiftKey
  }
  useEventListener(window, ['keydown', 'keyup', 'pointerdown'], follow, { capture: true, passive: true })
  // A key released over another window is never reported.
  useEventListener(window, 'blur', () => follow({ shiftKey: false }))
}
