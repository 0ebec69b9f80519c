/*
 * Holds the presets that can be chosen in the active workspace, and reads them again after each
 * successful save or delete. The list is rebuilt as a whole instead of being patched, so
 * overriding by name is settled in one place. A change of workspace causes a reload only if the
 * last load succeeded.
 */
import type { LanguageModelParamsPresetRow } from '#ui/data/schema/schema.ts'
import type { ParamsPresetInput } from './paramsPresets.ts'
import { defineStore } from 'pinia'
import { shallowRef, watch } from 'vue'
import { logError, logInfo } from '#ui/core/log/log.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { buildBuiltInPresets } from './builtInPresets.ts'
import * as presets from './paramsPresets.ts'

/** Named sets of call settings: those that come with the program, then the user's own, which take the place of ready-made ones of the same name. */
export const useLanguageModelParamsPresetsStore = defineStore('languageModelParamsPresetsStore', () => {
  const languageModelParamsPresets = shallowRef<LanguageModelParamsPresetRow[]>([])
  let isLoaded = false

  async function forceLoad(): Promise<void> {
    logInfo('languageModelParamsPresetsStore: forceLoadPresets')
    const stored = await presets.fetchLanguageModelParamsPresets()
    // A failed read clears the flag, so the next loadLanguageModelParamsPresets tries again
    // instead of returning false.
    isLoaded = stored.isOk
    if (stored.isErr)
      return logError('languageModelParamsPresetsStore: forceLoadPresets', stored.error)
    const own = stored.value
    // Names must match exactly for an own preset to hide a ready-made one. A new array is assigned
    // because a shallowRef does not notice changes made inside the old one.
    languageModelParamsPresets.value = [...buildBuiltInPresets().filter(({ name }) => !own.some(preset => preset.name === name)), ...own]
  }

  async function loadLanguageModelParamsPresets(): Promise<false | void> {
    if (isLoaded)
      return false
    await forceLoad()
  }

  /** Every workspace has its own presets. */
  const workspaces = useWorkspacesStore()
  watch(() => workspaces.activeWorkspace?.id, () => {
    if (isLoaded)
      void forceLoad()
  })

  async function saveLanguageModelParamsPreset(preset: ParamsPresetInput) {
    const saved = await presets.saveLanguageModelParamsPreset(preset)
    if (saved.isOk)
      await forceLoad()
    // Handed back even on failure, so the caller can show the error; the list is then left as it
    // was.
    return saved
  }

  async function deleteLanguageModelParamsPreset(id: string) {
    const deleted = await presets.deleteLanguageModelParamsPreset(id)
    if (deleted.isOk)
      await forceLoad()
    return deleted
  }

  return { languageModelParamsPresets, loadLanguageModelParamsPresets, saveLanguageModelParamsPreset, deleteLanguageModelParamsPreset }
})
