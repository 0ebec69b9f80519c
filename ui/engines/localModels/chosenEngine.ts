import type { ModelEngine } from '#shared/engines/modelDownload.ts'
import type { LocalEngine } from '../localEngine.ts'
import { useLocalStorage } from '@vueuse/core'
import { computed } from 'vue'
import { localEngines } from '../localEngines.ts'

/** What suits most people on this machine. */
export const recommendedEngine: ModelEngine = localEngines.some(({ id }) => id === 'mlx') ? 'mlx' : 'localai'

const stored = useLocalStorage<ModelEngine | ''>('localModels.engine', '')

/** For which engine the catalogue is shown: the one that the user has chosen, else one that is there, else the recommended one. */
export const chosenEngine = computed<LocalEngine>({
  get() {
    const find = (isMeant: (engine: LocalEngine) => boolean | undefined) => localEngines.find(isMeant)
    return find(({ id }) => id === stored.value) ?? find(engine => engine.isInstalled()) ?? find(({ id }) => id === recommendedEngine) ?? localEngines[0]!
  },
  set: ({ id }) => (stored.value = id),
})
