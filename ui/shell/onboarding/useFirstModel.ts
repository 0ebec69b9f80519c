import type { LocalEngine } from '#ui/engines/localEngine.ts'
import { computed, ref, shallowRef, watch } from 'vue'
import { useSystemInfoStore } from '#ui/core/system/systemInfoStore.ts'
import { engineLooks } from '#ui/engines/engineLooks.ts'
import { localEngines } from '#ui/engines/localEngines.ts'
import { useLocalModelsCatalogueStore } from '#ui/engines/localModels/catalogue/localModelsCatalogueStore.ts'
import { chosenEngine } from '#ui/engines/localModels/chosenEngine.ts'
import { useModelInstalls } from '#ui/engines/localModels/useModelInstalls.ts'
import { findBestIndex, listOfferedModels } from './offeredModels.ts'

/** Somebody's first model on this machine: what suits it, what is chosen, and how that is on its way. */
export function useFirstModel() {
  const catalogue = useLocalModelsCatalogueStore()
  const system = useSystemInfoStore()
  const { findJob } = useModelInstalls()

  /** None until the machine is examined. */
  const engine = shallowRef<LocalEngine>()
  const models = computed(() => engine.value ? listOfferedModels(engine.value, catalogue.catalog.models, system.systemInfo) : [])
  const index = ref(0)
  const model = computed(() => models.value[index.value])
  const jobOf = (reference?: string) => engine.value && reference ? findJob(engine.value, reference) : undefined
  const job = computed(() => jobOf(model.value?.reference))
  const isRunning = computed(() => job.value !== undefined && job.value.phase !== 'error')
  /** Why a download could not begin. Once it has begun, its job tells of problems. */
  const problem = ref<string>()

  async function examineMachine(): Promise<void> {
    await Promise.all([system.loadSystemInfo(), ...localEngines.map(({ refresh }) => refresh())])
    engine.value = chosenEngine.value
    const installed = models.value.findIndex(({ reference }) => engine.value!.findInstalled(reference))
    index.value = installed >= 0 ? installed : findBestIndex(models.value)
  }

  // Shows a download that was begun before the page or the program was restarted. After that the user chooses.
  watch(() => models.value.findIndex(({ reference }) => jobOf(reference)), begun => (index.value = begun), { flush: 'post', once: true })

  return {
    engine,
    /** The engine and its hardware. */
    engineLabel: computed(() =>
      engine.value
      && [engineLooks[engine.value.id].label, engine.value.id === 'mlx' ? 'Apple Silicon' : system.systemInfo?.gpuInfo.gpuName].filter(Boolean).join(' · '),
    ),
    models,
    index,
    model,
    job,
    isRunning,
    isInstalled: computed(() => Boolean(model.value && engine.value?.isInstalled() && engine.value.findInstalled(model.value.reference))),
    problem,
    examineMachine,
    /** Ends with the download. */
    async download(): Promise<void> {
      problem.value = undefined
      const ended = await engine.value!.install(model.value!)
      if (ended.isErr && !job.value)
        problem.value = ended.error.message
    },
  }
}
