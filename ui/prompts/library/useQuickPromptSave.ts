/*
 * Backs a dialog that saves a given text as a bookmarked prompt. Opening it loads the library and
 * suggests a title; saving writes through the store and reports the outcome. The text is read anew
 * at each step, so it may change while the dialog is open.
 */
import type { MaybeRefOrGetter } from 'vue'
import { computed, ref, toValue } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { makeUniqueName } from '#ui/data/tools/uniqueName.ts'
import { usePromptStudioNotifications } from '../notifications.ts'
import { deriveTitle } from './deriveTitle.ts'
import { usePromptsLibraryStore } from './promptsLibraryStore.ts'

/** Keeps a text as a quick prompt, in place of the one with the same title. */
export function useQuickPromptSave(text: MaybeRefOrGetter<string>) {
  const store = usePromptsLibraryStore()
  const { showError, showSuccess } = usePromptStudioNotifications()
  const dialogVisible = ref(false)
  const title = ref('')
  const isSaving = ref(false)
  const hasText = computed(() => toValue(text).trim() !== '')
  const isDisabled = computed(() => !hasText.value || !title.value.trim() || isSaving.value)

  return {
    dialogVisible,
    title,
    isSaving,
    hasText,
    isDisabled,
    async openDialog(): Promise<void> {
      if (!hasText.value)
        return
      await store.ensureLoaded()
      // Many instructions begin alike; only who writes the title of another prompt means to replace it.
      const others = [...store.prompts.values()].filter(prompt => prompt.text !== toValue(text))
      // Prompts with this very text are left out of the comparison, so saving it again may suggest
      // its old title and replace it, while a different text gets a title of its own.
      title.value = makeUniqueName(deriveTitle(toValue(text)), others.map(prompt => prompt.title))
      dialogVisible.value = true
    },
    async save(): Promise<void> {
      // isSaving is part of isDisabled, so a second call during a save ends here.
      if (isDisabled.value)
        return
      isSaving.value = true
      const saved = await store.upsertPromptByName({ title: title.value.trim(), text: toValue(text), isBookmarked: true })
      isSaving.value = false
      if (saved.isErr)
        return showError(t('promptsLibrary.quickPrompt.saveError'))
      // Not awaited: the success message does not depend on it.
      void store.updatePromptUsage(saved.value.id)
      showSuccess(t('promptsLibrary.quickPrompt.saved'))
      dialogVisible.value = false
    },
  }
}
