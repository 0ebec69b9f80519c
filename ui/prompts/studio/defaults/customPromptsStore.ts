import type { BuiltInPromptId } from '#ui/models/prompts/builtInPrompts.ts'
import type { CustomizablePromptEntry } from '#ui/models/prompts/customPrompts.ts'
import { defineStore } from 'pinia'
import { computed, ref, shallowRef } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { useDraft } from '#ui/core/typing/drafts.ts'
import { fetchAllCustomPrompts, resetCustomPrompt, saveCustomPrompt } from '#ui/models/prompts/customPrompts.ts'

const LONGEST_PROMPT = 10_000

/** What is wrong with a text that is to replace a built-in prompt. */
function validatePromptContent(text: string): string | undefined {
  if (!text.trim())
    return t('promptStudio.defaults.empty')
  return text.length > LONGEST_PROMPT ? t('promptStudio.defaults.tooLong') : undefined
}

const draftOf = (id: () => BuiltInPromptId | undefined) => useDraft(() => `built-in-prompt:${id()}`)
const textOf = ({ customPrompt, defaultPrompt }: CustomizablePromptEntry): string => customPrompt || defaultPrompt

/** The program's own instructions to models, and the user's texts in their place. They hold for the whole device. */
export const useCustomPromptsStore = defineStore('customPromptsStore', () => {
  const prompts = shallowRef<readonly CustomizablePromptEntry[]>([])
  const selectedId = ref<BuiltInPromptId>()
  const selected = computed(() => prompts.value.find(({ id }) => id === selectedId.value))
  const draft = draftOf(() => selectedId.value)
  const storedText = computed(() => selected.value ? textOf(selected.value) : '')
  const isSaving = ref(false)
  /** What is not saved is a draft, which outlives a reload. While a new text is being stored, the old one is a draft, too: the user has undone the change. */
  const editedText = computed({
    get: () => draft.value ?? storedText.value,
    set: text => draft.value = text === storedText.value && !isSaving.value ? undefined : text,
  })

  const change = (id: BuiltInPromptId, values: Partial<CustomizablePromptEntry>) =>
    void (prompts.value = prompts.value.map(prompt => prompt.id === id ? { ...prompt, ...values } : prompt))

  /** Drops the draft that is stored now. While that was being done, the user may have typed on or undone the change. */
  function forgetDraft(id: BuiltInPromptId, stored: string): void {
    const own = draftOf(() => id)
    if (own.value === stored)
      own.value = undefined
  }

  async function whileSaving(work: (id: BuiltInPromptId) => Promise<Result<void>>): Promise<Result<void>> {
    if (!selectedId.value)
      return Result.err(new Error('No prompt selected'))
    isSaving.value = true
    const done = await work(selectedId.value)
    isSaving.value = false
    return done
  }

  return {
    prompts,
    selected,
    storedText,
    editedText,
    isSaving,
    hasUnsavedChanges: computed(() => selected.value !== undefined && editedText.value !== storedText.value),
    async load(): Promise<void> {
      const fetched = await fetchAllCustomPrompts()
      fetched.unwrap(
        entries => void (prompts.value = entries.filter(({ allowCustomization }) => allowCustomization)),
        error => logError('Failed to load custom prompts', error),
      )
    },
    select: (id: BuiltInPromptId | undefined) => void (selectedId.value = id),
    discard: () => void (draft.value = undefined),
    /** The program uses the new text from its next request on. */
    save: () => whileSaving(async (promptId) => {
      const customPrompt = editedText.value
      const problem = validatePromptContent(customPrompt)
      if (problem)
        return Result.err(new Error(problem))
      const saved = await saveCustomPrompt({ promptId, customPrompt })
      if (saved.isErr)
        return saved
      change(promptId, { customPrompt, hasCustomVersion: true, isActive: true, lastModified: new Date().toISOString() })
      forgetDraft(promptId, customPrompt)
      return saved
    }),
    resetToDefault: () => whileSaving(async (id) => {
      const reset = await resetCustomPrompt(id)
      if (reset.isOk) {
        const { defaultPrompt } = prompts.value.find(prompt => prompt.id === id)!
        change(id, { customPrompt: undefined, hasCustomVersion: false, lastModified: undefined })
        forgetDraft(id, defaultPrompt)
      }
      return reset
    }),
  }
})
