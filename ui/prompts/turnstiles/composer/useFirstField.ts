import type { ShallowRef } from 'vue'
import { onMounted } from 'vue'

/** A question that appears takes the keyboard, unless somebody is writing elsewhere. */
export function useFirstField(form: Readonly<ShallowRef<HTMLElement | null>>): void {
  onMounted(() => {
    if (!document.activeElement?.matches('input, textarea, [contenteditable]'))
      form.value?.querySelector<HTMLElement>('textarea, input, [role=combobox]')?.focus()
  })
}
