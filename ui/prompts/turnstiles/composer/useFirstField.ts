import type { ShallowRef } from 'vue'
import { useEventListener } from '@vueuse/core'
import { onMounted } from 'vue'
import { useReadingTime } from '#ui/kit/overlays/useReadingTime.ts'

/** A question that appears takes the keyboard, unless somebody is writing elsewhere. Enter that comes at once was pressed twice, and answers nothing. */
export function useFirstField(form: Readonly<ShallowRef<HTMLElement | null>>): void {
  const hasBeenShown = useReadingTime()
  useEventListener(form, 'keydown', (event) => {
    if (event.key !== 'Enter' || hasBeenShown())
      return
    event.preventDefault()
    event.stopPropagation()
  }, { capture: true })
  onMounted(() => {
    if (!document.activeElement?.matches('input, textarea, [contenteditable]'))
      form.value?.querySelector<HTMLElement>('textarea, input, [role=combobox]')?.focus()
  })
}
