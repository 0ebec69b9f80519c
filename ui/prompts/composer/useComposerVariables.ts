/*
 * Derives from a split's composer text the variables to ask for and their default values, both
 * computed anew when that text changes.
 */
import { computed } from 'vue'
import { useSplitPrompt } from '#ui/chat/session/splitState.ts'
import { askedPromptVariables, defaultPromptVariableValues } from '../steps/promptVariables.ts'

/** What the text in a split's composer asks for. */
export function useComposerVariables(splitId: string) {
  const prompt = useSplitPrompt(splitId)
  const variables = computed(() => askedPromptVariables(prompt.value))
  return { prompt, variables, defaults: computed(() => defaultPromptVariableValues(variables.value)) }
}
