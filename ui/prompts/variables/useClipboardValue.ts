import type { Ref } from 'vue'
import type { PromptVariable, PromptVariableValues } from '../steps/promptVariables.ts'
import { onMounted } from 'vue'

/** Puts what was copied last into the field that asks for it, unless something was typed there. Its default is for an empty clipboard. */
export function useClipboardValue(variables: readonly PromptVariable[], values: Ref<PromptVariableValues>): void {
  onMounted(async () => {
    const asked = variables.find(({ type }) => type === 'clipboard')
    if (!asked)
      return
    const isFree = () => !values.value[asked.name]?.trim() || values.value[asked.name] === asked.defaultValue
    // A refused reading leaves the field to the user.
    const copied = isFree() && await navigator.clipboard.readText().catch(() => '')
    if (copied && isFree())
      values.value[asked.name] = copied
  })
}
