/*
 * Joins the shared preset store, a delete confirmation and toast messages into one object for an
 * editor. A deletion runs from the confirmation to the store, then to the caller's callback, and
 * ends with a toast. The preset list is the store's own ref, while the dialog flag is created anew
 * for each caller.
 */
import type { LanguageModelParamsPresetRow } from '#ui/data/schema/schema.ts'
import { storeToRefs } from 'pinia'
import { ref } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { tellError, useAppToast } from '#ui/core/notices/toast.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'
import { useLanguageModelParamsPresetsStore } from './languageModelParamsPresetsStore.ts'

/** What an editor of call settings needs to work with presets. */
export function useLanguageModelParamsPresets({ onPresetDeleted }: { onPresetDeleted?: (preset: LanguageModelParamsPresetRow) => unknown } = {}) {
  const store = useLanguageModelParamsPresetsStore()
  const toast = useAppToast()
  const { confirmDelete } = useConfirmDialogs()
  const isParamsPresetFormDialogVisible = ref(false)

  async function remove(preset: LanguageModelParamsPresetRow): Promise<void> {
    const deleted = await store.deleteLanguageModelParamsPreset(preset.id)
    // A failed deletion ends here, so the callback runs only for presets that the store reports as
    // deleted.
    if (deleted.isErr)
      return tellError(t('modelParams.preset.deleteFailed', { name: preset.name }))
    // Awaited before the toast, so an asynchronous callback finishes first; if it throws, the
    // success message does not appear.
    await onPresetDeleted?.(preset)
    toast.add({ severity: 'info', summary: t('done'), detail: t('modelParams.preset.deleted', { name: preset.name }), life: 3000 })
  }

  return {
    languageModelParamsPresets: storeToRefs(store).languageModelParamsPresets,
    isParamsPresetFormDialogVisible,
    init: store.loadLanguageModelParamsPresets,
    showSavePresetDialog: () => void (isParamsPresetFormDialogVisible.value = true),
    /** With Shift held, the preset is deleted at once. */
    deletePreset: (preset: LanguageModelParamsPresetRow) => confirmDelete({
      header: t('modelParams.preset.deleteTitle'),
      message: t('modelParams.preset.deleteMessage', { name: preset.name }),
      onConfirm: () => remove(preset),
    }),
  }
}
