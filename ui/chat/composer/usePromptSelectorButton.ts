import type { InsertablePrompt } from './promptInsertion.ts'
import { computed, nextTick, ref } from 'vue'
import { useTypedSign } from '../quickCommands/useTypedSign.ts'
import { PROMPT_SHORTCUT, useActivePrompt } from './promptInsertion.ts'

/** Opens a prompt picker for the text field with this element id: above its button, or beside the field when "/" is typed into it while it is empty. */
export function usePromptSelectorButton(parentRefId: string) {
  const { activePrompt, setActivePrompt, capturePromptInsertion, insertSelectedPrompt } = useActivePrompt(parentRefId)
  const popoverVisible = ref(false)
  const isBesideField = ref(false)
  /** The id that the button has to carry. */
  const anchor = `promptSelectorBtn-${parentRefId}`

  useTypedSign(parentRefId, PROMPT_SHORTCUT, (field, index) => {
    if (field.value.trim().length > 1)
      return
    capturePromptInsertion({ shortcutAt: index })
    isBesideField.value = popoverVisible.value = true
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
