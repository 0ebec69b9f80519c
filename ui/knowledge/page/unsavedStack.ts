import type { KnowledgeStackForm } from '../store/stacksState.ts'
import { watch } from 'vue'
import { z } from 'zod'
import { generateId } from '#ui/core/generateId.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { useDraft } from '#ui/core/typing/drafts.ts'
import { ITEM_LISTS } from '../records/knowledgeStacks.ts'
import { useKnowledgeStackV2Store } from '../store/knowledgeStacksStore.ts'
import { noteDraftKey } from '../store/stackEditing.ts'

const storedForm = z.looseObject({ title: z.string(), newId: z.string().default(generateId) })

/** Whether something would be lost with a new stack. */
export function isBegun(form: KnowledgeStackForm | null): form is KnowledgeStackForm {
  return Boolean(form && (form.title || form.text || ITEM_LISTS.some(list => form[list]?.length) || useDraft(() => noteDraftKey(form.newId!)).value))
}

const unsavedStack = () => useDraft(() => 'knowledge-stack')

/** Call this once the stack is saved, even when its page was left before. */
export const forgetUnsavedStack = (): void => void (unsavedStack().value = undefined)

/** Keeps a new stack that is not saved beyond a reload. What waits from before is there again. */
export function keepUnsavedStack(): void {
  const store = useKnowledgeStackV2Store()
  const unsaved = unsavedStack()
  const { data: kept } = storedForm.safeParse(tryParseJson(unsaved.value))
  if (kept && !store.isNewDraft) {
    store.currentForm = kept as unknown as KnowledgeStackForm
    store.isNewDraft = true
  }
  watch(() => store.isNewDraft && isBegun(store.currentForm) ? JSON.stringify(store.currentForm) : undefined, text => unsaved.value = text)
}
