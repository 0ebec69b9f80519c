import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import { StorageSerializers, useSessionStorage } from '@vueuse/core'
import { defineStore } from 'pinia'
import { ref, watch } from 'vue'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { useModelSquadStore } from '#ui/models/squad/modelSquadStore.ts'
import { DEFAULT_CALL } from './runs/runPrompt.ts'

type ModelChoice = Pick<ModelInfo, 'id' | 'providerId'>

/** Another model keeps the usual parameters; what was set for one model alone goes with it. */
export function changeModel(before: ModelInfo | null | undefined, chosen: ModelChoice): ModelInfo {
  return { id: chosen.id, providerId: chosen.providerId, modelParams: { ...DEFAULT_CALL, ...before?.modelParams } }
}

/** With what workbench and AI tools ask. They begin with the model that the user has assigned to the studio; what is chosen stays from prompt to prompt, also when the page is loaded anew. */
export const useStudioModelsStore = defineStore('promptStudioModelsStore', () => {
  const registry = useLanguageModelsRegistryStore()
  const squad = useModelSquadStore()
  // Each workspace has models of its own.
  const keyOf = (use: string) => `prompt-studio-${use}:${useWorkspacesStore().activeWorkspace?.id}`
  /** The models to try; `null` where none is chosen yet. */
  const tried = useSessionStorage<(ModelInfo | null)[]>(keyOf('workbench'), [null])
  /** Hides which model wrote which reply, until the best is chosen. */
  const isBlind = ref(false)
  const isSystemPromptOn = useSessionStorage(keyOf('system-prompt-on'), false)
  const systemPrompt = useSessionStorage(keyOf('system-prompt'), '')
  const assistant = useSessionStorage<ModelInfo | null>(keyOf('assistant'), null, { serializer: StorageSerializers.object })
  let isAssigned = false

  // Compares only ids and counts: looking for a model asks silent servers again, which makes a new list each time.
  watch(() => registry.availableLanguageModelInferenceProviders.map(({ id, models }) => `${id} ${models.length}`).join(), async (offered) => {
    const assignment = !isAssigned && offered ? await squad.findValidModelSquadAssignmentByTask('promptsStudio') : undefined
    if (!assignment || isAssigned)
      return
    isAssigned = true
    const { modelInfo } = assignment
    tried.value[0] ??= { ...modelInfo, modelParams: { ...DEFAULT_CALL, ...modelInfo.modelParams } }
    assistant.value ??= modelInfo
  }, { immediate: true })
  void registry.ensureInferenceProvidersReady()

  return { tried, isBlind, isSystemPromptOn, systemPrompt, assistant }
})
