import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import { defineStore } from 'pinia'
import { ref, watch } from 'vue'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { useModelSquadStore } from '#ui/models/squad/modelSquadStore.ts'
import { DEFAULT_CALL } from './runs/runPrompt.ts'

type ModelChoice = Pick<ModelInfo, 'id' | 'providerId'>

/** Another model keeps the usual parameters; what was set for one model alone goes with it. */
export function changeModel(before: ModelInfo | null | undefined, chosen: ModelChoice): ModelInfo {
  return { id: chosen.id, providerId: chosen.providerId, modelParams: { ...DEFAULT_CALL, ...before?.modelParams } }
}

/** The models of workbench and AI tools. They begin with the one that the user has assigned to the studio, and stay from prompt to prompt. */
export const useStudioModelsStore = defineStore('promptStudioModelsStore', () => {
  const registry = useLanguageModelsRegistryStore()
  const squad = useModelSquadStore()
  /** An empty place waits for a choice. */
  const tried = ref<(ModelInfo | null)[]>([null])
  /** Hides whose replies they are until one is chosen. */
  const isBlind = ref(false)
  const assistant = ref<ModelInfo | null>(null)
  let isAssigned = false

  watch(() => registry.availableLanguageModelInferenceProviders, async (providers) => {
    const assignment = !isAssigned && providers.length ? await squad.findValidModelSquadAssignmentByTask('promptsStudio') : undefined
    if (!assignment || isAssigned)
      return
    isAssigned = true
    const { modelInfo } = assignment
    tried.value[0] ??= { ...modelInfo, modelParams: { ...DEFAULT_CALL, ...modelInfo.modelParams } }
    assistant.value ??= modelInfo
  }, { immediate: true })
  void registry.ensureInferenceProvidersReady()

  return { tried, isBlind, assistant }
})
