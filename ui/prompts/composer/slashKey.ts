import { defineComponent } from 'vue'
import { openAddOn } from '#ui/chat/composer/openedAddOn.ts'
import { PROMPT_SHORTCUT, useActivePrompt } from '#ui/chat/composer/promptInsertion.ts'
import { useTypedSign } from '#ui/chat/quickCommands/useTypedSign.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { followText } from './typedVariables.ts'

/** Shows nothing: it waits for "/" in the empty composer, wherever the prompts button lies. */
export default defineComponent({
  props: { splitId: { type: String, required: true } },
  setup({ splitId }) {
    const settings = useSettingsStore()
    const { capturePromptInsertion } = useActivePrompt(splitId)
    // Zen mode has no button that sees to the variables of a chosen prompt.
    followText(splitId)

    useTypedSign(splitId, PROMPT_SHORTCUT, (field, index) => {
      // The user may have chosen "/" for the quick commands.
      if (field.value.trim().length > 1 || settings.quickCommandTriggerSymbol === PROMPT_SHORTCUT)
        return
      capturePromptInsertion({ shortcutAt: index })
      openAddOn(splitId, 'prompt-library', { tab: 'shortcut', anchor: field, isTyped: true })
    })
    return () => null
  },
})
