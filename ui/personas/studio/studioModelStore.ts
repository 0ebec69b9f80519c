import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import { StorageSerializers, useSessionStorage } from '@vueuse/core'
import { defineStore } from 'pinia'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { useModelSquadStore } from '#ui/models/squad/modelSquadStore.ts'

/** The model of AI panel and sandbox: the one that the user has assigned to this studio, else to the prompt studio, until another is chosen. It stays from persona to persona. */
export const useStudioModelStore = defineStore('personaStudioModel', () => {
  // Each workspace has models of its own.
  const model = useSessionStorage<ModelInfo | null>(`persona-studio-model:${useWorkspacesStore().activeWorkspace?.id}`, null, {
    serializer: StorageSerializers.object,
  })

  async function chooseAssigned(): Promise<void> {
    const registry = useLanguageModelsRegistryStore()
    await registry.ensureInferenceProvidersReady()
    const { findValidModelSquadAssignmentByTask, isModelAndProviderValid } = useModelSquadStore()
    // Prompts meant for a server that does not answer now must reach no other.
    const isHeldBack = registry.findUnansweredProviders().some(({ id }) => id === model.value?.providerId)
    if (model.value && (isHeldBack || isModelAndProviderValid(model.value)))
      return
    const gone = model.value
    const assignment = await findValidModelSquadAssignmentByTask('personaStudio') ?? await findValidModelSquadAssignmentByTask('promptsStudio')
    // The user may have chosen a model meanwhile.
    if (model.value === gone)
      model.value = assignment?.modelInfo ?? null
  }
  void chooseAssigned()

  return { model }
})
