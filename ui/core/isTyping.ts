import { useEventListener } from '@vueuse/core'
import { ref } from 'vue'

const FIELDS = 'input, textarea, [contenteditable=true]'

/** True from a key that writes, or a shortcut with a letter, until the user presses Enter, Escape or a button. */
export const isTyping = ref(false)

if (typeof window !== 'undefined') {
  useEventListener(window, 'keydown', ({ key, target }) => {
    const isPressing = key === ' ' && !(target instanceof Element && target.closest(FIELDS))
    if (key === 'Enter' || key === 'Escape' || isPressing)
      isTyping.value = false
    // An input method names each key that it uses "Process".
    else if (key.length === 1 || key === 'Process')
      isTyping.value = true
  }, { capture: true, passive: true })
  // Screen readers, and Delete in a menu, press without a pointer.
  useEventListener(window, ['pointerdown', 'click'], () => isTyping.value = false, { capture: true, passive: true })
}
