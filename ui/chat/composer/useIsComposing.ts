import type { Ref } from 'vue'
import { useEventListener } from '@vueuse/core'
import { ref } from 'vue'

/** Whether an input method is putting a word together: what stands in the field is not typed yet. */
export function useIsComposing(): Readonly<Ref<boolean>> {
  const isComposing = ref(false)
  useEventListener(document, 'compositionstart', () => isComposing.value = true)
  useEventListener(document, 'compositionend', () => isComposing.value = false)
  return isComposing
}
