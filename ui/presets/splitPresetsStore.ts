import type { Result } from '#ui/core/result.ts'
import type { AskAboutVariables } from '#ui/data/environments/foreignVariables.ts'
import type { KnownProviders } from '#ui/data/exchange/withoutForeignModels.ts'
import type { SplitPresetRow, WorkspaceRow } from '#ui/data/schema/schema.ts'
import type { NewSplitPreset } from '#ui/data/splitPresets/splitPresets.ts'
import { defineStore } from 'pinia'
import { onScopeDispose, ref, shallowRef } from 'vue'
import { useRouter } from 'vue-router'
import { shareRun } from '#shared/shareRun.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { conversationRoute } from '#ui/core/conversations/conversationRoute.ts'
import { onDeleted } from '#ui/core/deletions.ts'
import { logError } from '#ui/core/log/log.ts'
import { importSplitPresetsArchive } from '#ui/data/splitPresets/presetArchives.ts'
import { copySplitPresetRow, deleteSplitPresetsByIds, listSplitPresets, saveNewSplitPreset, updateSplitPresetById } from '#ui/data/splitPresets/splitPresets.ts'

/** The saved arrangements of splits of the open workspace. */
export const useSplitPresetsStore = defineStore('splitPresetsStore', () => {
  const router = useRouter()
  const session = useActiveTextConversationSession()
  const splitPresets = shallowRef<readonly SplitPresetRow[]>([])
  const isLoaded = ref(false)

  /** A failed reading keeps the list. */
  async function forceLoadSplitPresets(): Promise<void> {
    const before = splitPresets.value
    const read = await listSplitPresets()
    isLoaded.value = read.isOk
    if (read.isErr)
      return logError('Failed to fetch split presets', read.error)
    // The rows may lack a change that was made meanwhile: read again.
    if (splitPresets.value !== before)
      return forceLoadSplitPresets()
    splitPresets.value = read.value
  }

  async function thenShow<T>(written: Promise<Result<T>>, show: (value: T) => unknown): Promise<Result<T>> {
    const result = await written
    if (result.isOk)
      await show(result.value)
    return result
  }

  onScopeDispose(onDeleted('splitPreset', ids => splitPresets.value = splitPresets.value.filter(({ id }) => !ids.includes(id))))

  const loadOnce = shareRun(forceLoadSplitPresets)

  /** Begins a new conversation with its splits, in the project of the one on screen. The time makes the address another one, or the same preset would open only once. */
  async function openSplitPreset(id: string): Promise<void> {
    const projectId = router.currentRoute.value.path.startsWith('/c/t/') ? session.activeConversation.projectId : undefined
    await router.push(conversationRoute({ projectId, query: { preset: id, at: Date.now() } }))
  }

  return {
    /** In the order in which they were made. */
    splitPresets,
    isLoaded,
    forceLoadSplitPresets,
    /** Reads the presets once; after a failure, the next call tries again. */
    ensureLoaded: async () => isLoaded.value || void await loadOnce(),
    findSplitPreset: (id: string | undefined) => splitPresets.value.find(preset => preset.id === id),
    openSplitPreset,
    saveSplitPreset: (preset: NewSplitPreset) => thenShow(saveNewSplitPreset(preset), row => splitPresets.value = [...splitPresets.value, row]),
    updateSplitPreset: (id: string, preset: NewSplitPreset) =>
      thenShow(updateSplitPresetById(id, preset), row => splitPresets.value = splitPresets.value.map(other => other.id === id ? row : other)),
    deleteSplitPresets: deleteSplitPresetsByIds,
    cloneSplitPreset: (preset: SplitPresetRow) => thenShow(copySplitPresetRow(preset), forceLoadSplitPresets),
    importZippedPresetsFile: (archive: Blob, workspace: Pick<WorkspaceRow, 'slug'>, ask: AskAboutVariables, providers: KnownProviders) =>
      thenShow(importSplitPresetsArchive(archive, workspace, ask, providers), forceLoadSplitPresets),
  }
})
