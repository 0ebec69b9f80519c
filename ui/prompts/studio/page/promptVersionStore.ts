/*
 * Puts shared state in front of the database calls for prompt versions, so that editors of the
 * same prompt see the same list. The writing methods await the call, change the state only when it
 * succeeded, and hand its Result back: callers have to check that themselves.
 */
import type { NewPromptVersion } from '#ui/data/prompts/promptVersions.ts'
import type { PromptVersionRow } from '#ui/data/schema/schema.ts'
import { defineStore } from 'pinia'
import { onScopeDispose } from 'vue'
import { onDeleted } from '#ui/core/deletions.ts'
import { createPromptVersion, deletePromptVersion, fetchPromptVersions, updatePromptVersion } from '#ui/data/prompts/promptVersions.ts'
import { createVersionsState } from '#ui/data/versions/versionsState.ts'

/** The versions of the prompts that were opened. What could not be written leaves them as they are. */
export const usePromptVersionStore = defineStore('promptVersionStore', () => {
  const state = createVersionsState<PromptVersionRow>()
  // Deleted prompts lose their cached versions. What onDeleted returns is run when the store's
  // scope ends.
  onScopeDispose(onDeleted('prompt', ids => ids.forEach(state.clearVersionsForEntity)))

  return {
    isLoading: state.isLoading,
    getVersionsForPrompt: state.getVersionsForEntity,
    async loadVersions(promptId: string) {
      state.beginLoading()
      const loaded = await fetchPromptVersions(promptId)
      // Comes before the check, so that a failed load ends the loading state, too.
      state.endLoading()
      if (loaded.isOk)
        state.setVersions(promptId, loaded.value)
      return loaded
    },
    async saveVersion(version: NewPromptVersion) {
      // The new row goes to the front: usePromptEditor takes the first version for the newest.
      const saved = await createPromptVersion(version)
      if (saved.isOk)
        state.prependVersion(version.promptId, saved.value)
      return saved
    },
    async updateVersionContent({ versionId, title, text }: { versionId: string, title: string, text: string }) {
      const updated = await updatePromptVersion(versionId, { title, text })
      if (updated.isOk)
        state.replaceVersion(versionId, updated.value)
      return updated
    },
    async removeVersion(versionId: string) {
      const deleted = await deletePromptVersion(versionId)
      if (deleted.isOk)
        state.removeVersion(versionId)
      return deleted
    },
  }
})
