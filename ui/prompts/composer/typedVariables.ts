import type { PromptVariableValues } from '../steps/promptVariables.ts'
import { computed, watch } from 'vue'
import { draftOwner, promptDraftKey, variablesDraftKey } from '#ui/chat/split/useStoredPrompt.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { useKeyedState } from '#ui/core/keyedState.ts'
import { useDraft } from '#ui/core/typing/drafts.ts'
import { fillPromptVariables } from '../steps/promptVariables.ts'
import { useComposerVariables } from './useComposerVariables.ts'

interface TypedVariables {
  /** The names of the prompt's own variables, where the text around it may have such placeholders for another program. */
  own?: string
  /** An entry for each field of the form, also for an empty one; for the clipboard's only once the user has typed there. Missing while nothing is typed. */
  values?: PromptVariableValues
  /** What the form itself shows in the clipboard's field. It may be a password, and is old after a reload: never stored. */
  copied?: PromptVariableValues
}

/** What was copied for each text. One that comes back in the same page gets it again. */
const copiedFor = new Map<string, PromptVariableValues | undefined>()

/** What was typed for the variables of a composer's text: kept where that text is kept, and brought back with the text. */
export function useTypedVariables(splitId: string) {
  const owner = () => draftOwner(splitId) ?? ''
  const text = useDraft(() => promptDraftKey(owner()))
  const draft = useDraft(() => variablesDraftKey(owner()))
  const typed = useKeyedState<TypedVariables | null>(`prompt-variables-${splitId}`, () => {
    const stored = tryParseJson(draft.value) as TypedVariables | null
    return stored && { ...stored, copied: copiedFor.get(owner()) }
  })
  return computed({
    get: () => typed.value,
    set: (now) => {
      typed.value = now
      // The text of a preset is not kept: the next conversation must not get its values.
      draft.value = now && text.value ? JSON.stringify({ own: now.own, values: now.values }) : undefined
      copiedFor.set(owner(), now?.copied)
    },
  })
}

/** Drops what was typed, but not which variables are the prompt's own. */
export function forgetValues(splitId: string): void {
  const typed = useTypedVariables(splitId)
  typed.value = typed.value?.own ? { own: typed.value.own } : null
}

/** Lets what was typed go with its text: no other text may get that, though it may have variables of the same names. */
export function followText(splitId: string): void {
  const typed = useTypedVariables(splitId)
  const { variables } = useComposerVariables(splitId)
  watch(() => typed.value !== null && variables.value.length === 0, isOver => isOver && (typed.value = null), { immediate: true })
  // Once a new conversation is saved, its texts are kept under other names. Setting the values again stores them there, too.
  watch(() => draftOwner(splitId), (owner, before) => {
    if (!owner)
      return
    if (before)
      useDraft(() => variablesDraftKey(before)).value = undefined
    typed.value = typed.value && { ...typed.value }
  })
}

/** Who typed nothing, or has cancelled, means the placeholders as they stand. */
export function fillVariables(splitId: string, text: string, isStep = false): string {
  const { own, values, copied } = useTypedVariables(splitId).value ?? {}
  if (!values)
    return text
  forgetValues(splitId)
  const shown = { ...copied, ...values }
  const isOwn = (name: string) => own?.split(',').includes(name) ?? true
  return fillPromptVariables(text, shown, isStep ? [] : Object.keys(shown).filter(isOwn))
}
