import type { InsertablePrompt } from './promptInsertion.ts'
import { useEventListener } from '@vueuse/core'
import { computed, nextTick, ref } from 'vue'
import { PROMPT_SHORTCUT, useActivePrompt } from './promptInsertion.ts'

/** Editors hold their text as a part of the page. */
const textOf = (field: Element) => field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement ? field.value : field.textContent

/** Opens a prompt picker for the text field with this element id: above its button, or beside the field when "/" is typed into it while it is empty. */
export function usePromptSelectorButton(parentRefId: string) {
  const { activePrompt, setActivePrompt, capturePromptInsertion, insertSelectedPrompt } = useActivePrompt(parentRefId)
  const popoverVisible = ref(false)
  const isBesideField = ref(false)
  /** The id that the button has to carry. */
  const anchor = `promptSelectorBtn-${parentRefId}`

  useEventListener(window, 'keydown', ({ key }) => {
    const field = document.activeElement
    if (key !== PROMPT_SHORTCUT || field?.id !== parentRefId || textOf(field).trim())
      return
    capturePromptInsertion({ shortcutAt: 'caret' })
    // The sign is typed first, or it would end up in the picker's search field. The prompt replaces it.
    setTimeout(() => isBesideField.value = popoverVisible.value = true)
  })

  return {
    popoverVisible,
    /** "/" has opened the picker. */
    isBesideField,
    anchor,
    /** Element id beside which the picker opens now. */
    promptPopoverAnchor: computed(() => isBesideField.value ? parentRefId : anchor),
    activePrompt,
    insertSelectedPrompt,
    openPromptPopover(): void {
      if (!popoverVisible.value)
        capturePromptInsertion()
      isBesideField.value = false
      popoverVisible.value = !popoverVisible.value
    },
    async handleSelectedPrompt(prompt: InsertablePrompt): Promise<void> {
      setActivePrompt(prompt)
      await nextTick()
      popoverVisible.value = false
      document.getElementById(parentRefId)?.focus()
    },
  }
}
