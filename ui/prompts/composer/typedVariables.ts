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
  /** An entry for each field of the form, also for an empty one. Missing while nothing is typed. */
  values?: PromptVariableValues
  /** What the form itself has taken from the clipboard. */
  copied?: string
}

/** What was copied may be a password, and is old after a reload. */
function storedForm({ own, values }: TypedVariables): string {
  const { clipboard: _, ...others } = values ?? {}
  return JSON.stringify({ own, values: values && others })
}

/** What was typed last for each text, and how that is stored. A text that comes back in the same page gets all of it. */
const latest = new Map<string, { typed: TypedVariables | null, stored: string }>()

/** What was typed for the variables of a composer's text: kept where that text is kept, and brought back with the text. */
export function useTypedVariables(splitId: string) {
  const owner = () => draftOwner(splitId) ?? ''
  const text = useDraft(() => promptDraftKey(owner()))
  const draft = useDraft(() => variablesDraftKey(owner()))
  const typed = useKeyedState(`prompt-variables-${splitId}`, () => {
    const last = latest.get(owner())
    return last && last.stored === draft.value ? last.typed : tryParseJson(draft.value) as TypedVariables | null
  })
  return computed({
    get: () => typed.value,
    set: (now) => {
      typed.value = now
      // The text of a preset is not kept: the next conversation must not get its values.
      const stored = now && text.value ? storedForm(now) : undefined
      draft.value = stored
      if (stored)
        latest.set(owner(), { typed: now, stored })
      else
        latest.delete(owner())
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
  const { own, values } = useTypedVariables(splitId).value ?? {}
  if (!values)
    return text
  forgetValues(splitId)
  const isOwn = (name: string) => own?.split(',').includes(name) ?? true
  return fillPromptVariables(text, values, isStep ? [] : Object.keys(values).filter(isOwn))
}
