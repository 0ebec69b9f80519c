/*
 * Keeps a persona draft and the composer's pickers in step in both directions. Watchers carry what
 * is picked under the form's id into the draft, and the returned function puts a whole content
 * into the draft and then into the pickers. The dynamic selection has no field of its own and
 * lives inside the draft's extras.
 */
import type { Ref } from 'vue'
import type { SplitChoices } from '#ui/chat/split/splitChoices.ts'
import type { PersonaContent } from '#ui/data/personas/personaVersions.ts'
import type { DynamicAttachmentSelection } from '#ui/data/schema/selections.ts'
import { watch } from 'vue'
import { useSplitChoices } from '#ui/chat/split/splitChoices.ts'
import { useDynamicSelection } from '#ui/context/selector/dynamicSelection.ts'
import { copyRecord } from '#ui/core/json.ts'
import { hasDynamicSelection, normalizeDynamicSelection } from '#ui/data/projects/dynamicSelection.ts'

/** The composer's pickers write their choices under the form's id; the persona keeps them in these fields. */
const CONTEXT = [
  ['attachments', 'partialSelectableAttachments'],
  ['rtdInfo', 'partialRTDInfo'],
  ['toolsetsInfo', 'partialToolsetsInfo'],
  ['knowledgeStacksInfo', 'partialKnowledgeStacksInfo'],
  ['liveContextsInfo', 'partialLiveContextsInfo'],
] as const

/** Lets the pickers change a persona that is edited. Answers what puts a content into it and into them. */
export function usePickedContext<Draft extends PersonaContent>(formId: string, draft: Ref<Draft>): (content: Draft) => void {
  const choices = useSplitChoices(formId)
  const dynamic = useDynamicSelection(formId)

  // The sync flush puts a choice into the draft at once, so a dirty check right after it is
  // correct. A cleared choice becomes null.
  for (const [choice, field] of CONTEXT)
    watch(() => choices.chosen[choice], value => Object.assign(draft.value, { [field]: copyRecord(value) ?? null }), { flush: 'sync' })
  // Other extras are kept. When there is no selection to add or remove, extras stay untouched, so
  // null does not turn into an empty object.
  watch(() => dynamic.selection, (selection) => {
    const { attachmentsStudioDynamicSelection, ...extras } = draft.value.extras ?? {}
    if (hasDynamicSelection(selection))
      draft.value.extras = { ...extras, attachmentsStudioDynamicSelection: copyRecord(selection) }
    else if (attachmentsStudioDynamicSelection)
      draft.value.extras = extras
  })

  return (content) => {
    draft.value = copyRecord(content)
    for (const [choice, field] of CONTEXT)
      void choices.load(choice, copyRecord(content[field]) as SplitChoices[typeof choice])
    void dynamic.choose(normalizeDynamicSelection(content.extras?.attachmentsStudioDynamicSelection as DynamicAttachmentSelection | undefined))
  }
}
