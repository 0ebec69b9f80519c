import type { MaybeRefOrGetter } from 'vue'
import type { PromptVariableValues } from '../../steps/promptVariables.ts'
import { computed, ref, toValue, watch } from 'vue'
import { fetchPromptVariableValues } from '#ui/data/prompts/promptVariableValues.ts'
import { askedPromptVariables, defaultPromptVariableValues, substitutePromptVariables, validatePromptVariableValues } from '../../steps/promptVariables.ts'
import { rememberValues, writeRememberedValues } from '../../variables/rememberedValues.ts'

/** The values with which a prompt is tried; those that were typed come back the next time. */
export function useVariableValues(promptId: MaybeRefOrGetter<string | undefined>, text: MaybeRefOrGetter<string>) {
  const typed = ref<PromptVariableValues>({})
  const variables = computed(() => askedPromptVariables(toValue(text)))
  /** Defaults lie under what was typed, so that they follow the text while it is written. */
  const values = computed<PromptVariableValues>(() => {
    const defaults = defaultPromptVariableValues(variables.value)
    return Object.fromEntries(variables.value.map(({ name }) => [name, typed.value[name] ?? defaults[name] ?? '']))
  })

  watch(() => toValue(promptId), async (id) => {
    if (!id)
      return
    // Values may have been typed before a new prompt got its id.
    if (Object.keys(typed.value).length)
      rememberValues(id, typed.value, variables.value)
    await writeRememberedValues()
    const remembered = await fetchPromptVariableValues(id)
    if (remembered.isOk && toValue(promptId) === id)
      typed.value = { ...remembered.value, ...typed.value }
  }, { immediate: true })

  return {
    variables,
    values,
    resolvedText: computed(() => substitutePromptVariables(toValue(text), values.value)),
    missing: computed(() => validatePromptVariableValues(variables.value, values.value).missing),
    change(name: string, value: string): void {
      typed.value[name] = value
      const id = toValue(promptId)
      if (id)
        rememberValues(id, { [name]: value }, variables.value)
    },
    /** Shows the values of a saved run, without remembering them. */
    replace: (record: PromptVariableValues): void => void (typed.value = { ...record }),
    /** Fills the clipboard's text into the empty fields that ask for it. */
    async readClipboard(): Promise<void> {
      const asked = variables.value.filter(({ type, name }) => type === 'clipboard' && !typed.value[name]?.trim())
      // A refused reading leaves the field to the user.
      const copied = asked.length ? await navigator.clipboard.readText().catch(() => '') : ''
      for (const { name } of copied ? asked : [])
        typed.value[name] ||= copied
    },
  }
}

export type VariableValues = ReturnType<typeof useVariableValues>
