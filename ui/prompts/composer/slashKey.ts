import { useEventListener } from '@vueuse/core'
import { defineComponent } from 'vue'
import { openAddOn } from '#ui/chat/composer/openedAddOn.ts'
import { PROMPT_SHORTCUT, useActivePrompt } from '#ui/chat/composer/promptInsertion.ts'
import { useSplitPrompt } from '#ui/chat/split/splitState.ts'
import { useSettingsStore } from '#ui/core/settings/settingsStore.ts'

/** Shows nothing: it listens for "/" in the empty composer, wherever the prompts button lies. */
export default defineComponent({
  props: { splitId: { type: String, required: true } },
  setup({ splitId }) {
    const settings = useSettingsStore()
    const prompt = useSplitPrompt(splitId)
    const { capturePromptInsertion } = useActivePrompt(splitId)

    useEventListener(window, 'keydown', (event) => {
      const field = event.target
      if (event.key !== PROMPT_SHORTCUT || event.isComposing || !(field instanceof HTMLTextAreaElement) || field.id !== splitId || prompt.value.trim())
        return
      // Who has chosen this sign for the quick commands gets those.
      if (settings.quickCommandTriggerSymbol === PROMPT_SHORTCUT)
        return
      capturePromptInsertion({ triggeredByShortcut: true })
      // The sign is typed first, or it would end up in the search field.
      setTimeout(() => openAddOn(splitId, 'prompt-library', { tab: 'shortcut', anchor: field, isTyped: true }))
    })
    return () => null
  },
})
