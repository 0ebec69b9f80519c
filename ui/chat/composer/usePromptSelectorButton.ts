import type { InsertablePrompt } from './promptInsertion.ts'
import { computed, nextTick, ref } from 'vue'
import { PROMPT_SHORTCUT, useActivePrompt } from './promptInsertion.ts'
import { useEnterKeyState } from './useEnterKeyState.ts'

interface PromptSelectorOptions {
  /** Element id of the text field that prompts go into. */
  parentRefId: string
  disableSlashKey?: boolean
}

/** Opens a prompt picker for a text field: above its button, or beside the field when "/" is typed into it while it is empty. */
export function usePromptSelectorButton({ parentRefId, disableSlashKey = false }: PromptSelectorOptions) {
  const { activePrompt, setActivePrompt, capturePromptInsertion, insertSelectedPrompt } = useActivePrompt(parentRefId)
  const { bindSolo, activeElementHasText } = useEnterKeyState()
  const popoverVisible = ref(false)
  const isBesideField = ref(false)
  /** The id that the button has to carry. */
  const anchor = `promptSelectorBtn-${parentRefId}`

  if (!disableSlashKey) {
    bindSolo(PROMPT_SHORTCUT, async () => {
      if (document.activeElement?.id !== parentRefId || activeElementHasText())
        return
      capturePromptInsertion({ triggeredByShortcut: true })
      // The sign is typed first, or it would end up in the picker's search field. The prompt replaces it.
      await new Promise(resolve => setTimeout(resolve))
      isBesideField.value = popoverVisible.value = true
    })
  }

  return {
    popoverVisible,
    anchor,
    /** Element id beside which the picker opens now. */
    promptPopoverAnchor: computed(() => isBesideField.value ? parentRefId : anchor),
    promptPopoverPlacement: computed(() => isBesideField.value ? 'right' : 'top'),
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
