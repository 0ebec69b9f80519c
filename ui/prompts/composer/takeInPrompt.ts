import { nextTick } from 'vue'
import { openAddOn } from '#ui/chat/composer/openedAddOn.ts'
import { askedPromptVariables } from '../steps/promptVariables.ts'
import { attachNamedFiles } from './attachNamedFiles.ts'
import { useTypedVariables } from './typedVariables.ts'

/** Puts a prompt of the library into the composer, with the files that it names. Then its variables are asked for. */
export async function takeInPrompt(splitId: string, text: string, put: (promptText: string) => void): Promise<void> {
  const promptText = await attachNamedFiles(splitId, text)
  const asked = askedPromptVariables(promptText).map(({ name }) => name)
  put(promptText)
  if (!asked.length)
    return
  // Only now: without a text nothing of it is kept.
  const typed = useTypedVariables(splitId)
  typed.value = { ...typed.value, own: [typed.value?.own, ...asked].filter(Boolean).join(',') }
  // Waits until the caret is back in the field.
  await nextTick()
  await nextTick()
  openAddOn(splitId, 'prompt-variables', { anchor: document.getElementById(splitId) ?? undefined })
}
