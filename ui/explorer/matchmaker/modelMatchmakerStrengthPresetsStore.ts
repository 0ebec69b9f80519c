/*
 * Keeps the open workspace's weight presets in memory, in step with the database. All reading goes
 * through one function that numbers its runs, so an answer that arrives late can't overwrite a
 * newer one. Saving and deleting write to the database first and then read the whole list again
 * instead of patching it. Once a first reading has been started, a change of workspace empties the
 * list and reads anew.
 */
import type { Result } from '#ui/core/result.ts'
import type { ModelMatchmakerStrengthPresetRow } from '#ui/data/schema/schema.ts'
import type { StrengthPresetInput } from './strengthPresets.ts'
import { defineStore } from 'pinia'
import { ref, shallowRef, watch } from 'vue'
import { logError, logInfo } from '#ui/core/log/log.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import * as presets from './strengthPresets.ts'

/** The named weights of the open workspace. */
export const useModelMatchmakerStrengthPresetsStore = defineStore('modelMatchmakerStrengthPresetsStore', () => {
  const modelMatchmakerStrengthPresets = shallowRef<ModelMatchmakerStrengthPresetRow[]>([])
  const isLoaded = ref(false)
  // Zero also means that nobody has asked for presets yet; the watcher below then has nothing to
  // refresh.
  let readings = 0

  /** A failed reading keeps the list. */
  async function forceLoad(): Promise<void> {
    const reading = ++readings
    logInfo('modelMatchmakerStrengthPresetsStore: forceLoadPresets')
    const stored = await presets.fetchModelMatchmakerStrengthPresets()
    // A newer reading knows more, or belongs to another workspace.
    if (reading !== readings)
      return
    // After a failure this is false, so the next call of the load action tries again.
    isLoaded.value = stored.isOk
    if (stored.isErr)
      return logError('modelMatchmakerStrengthPresetsStore: forceLoadPresets', stored.error)
    modelMatchmakerStrengthPresets.value = stored.value
  }

  const workspaces = useWorkspacesStore()
  watch(() => workspaces.activeWorkspace?.id, () => {
    if (!readings)
      return
    // Emptied before the new reading, so that presets of the workspace just left don't stay
    // visible while it runs.
    modelMatchmakerStrengthPresets.value = []
    void forceLoad()
  })

  async function thenLoad<T>(written: Promise<Result<T>>): Promise<Result<T>> {
    const result = await written
    if (result.isOk)
      await forceLoad()
    // The result is that of the write alone; a failed reading afterwards is only logged.
    return result
  }

  return {
    modelMatchmakerStrengthPresets,
    isLoaded,
    loadModelMatchmakerStrengthPresets: async (): Promise<false | void> => isLoaded.value ? false : forceLoad(),
    saveModelMatchmakerStrengthPreset: (preset: StrengthPresetInput) => thenLoad(presets.saveModelMatchmakerStrengthPreset(preset)),
    deleteModelMatchmakerStrengthPreset: (id: string) => thenLoad(presets.deleteModelMatchmakerStrengthPreset(id)),
  }
})
