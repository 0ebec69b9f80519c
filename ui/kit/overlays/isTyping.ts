import { useEventListener } from '@vueuse/core'
import { ref } from 'vue'

const isField = (target: EventTarget | null): boolean => target instanceof Element && target.closest('input, textarea, [contenteditable=true]') !== null

/** True from a key that writes, or a shortcut with a letter, until the user presses Enter, Escape or a button. */
export const isTyping = ref(false)

if (typeof window !== 'undefined') {
  useEventListener(window, 'keydown', ({ key, target }) => {
    const isPressing = key === ' ' && !isField(target)
    if (key === 'Enter' || key === 'Escape' || isPressing)
      isTyping.value = false
    // An input method names each key that it uses "Process".
    else if (key.length === 1 || key === 'Process')
      isTyping.value = true
  }, { capture: true, passive: true })
  // What is pasted outside a text field, such as tools, is a wish that may be followed by a question.
  useEventListener(window, 'paste', ({ target }) => isTyping.value &&= isField(target), { capture: true, passive: true })
  // Clicks count, too: screen readers, and keys in a menu such as Delete, press without a pointer.
  useEventListener(window, ['pointerdown', 'click'], () => isTyping.value = false, { capture: true, passive: true })
}
