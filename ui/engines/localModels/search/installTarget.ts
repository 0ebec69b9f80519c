import type { ComputedRef } from 'vue'
import type { ModelEngine } from '#shared/engines/modelDownload.ts'
import type { InstallJob } from '../../jobs/installJobsStore.ts'
import type { ModelToInstall } from '../../localEngine.ts'
import type { PublicModel } from './publicModels.ts'
import { computed } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { engineLooks } from '../../engineLooks.ts'
import { localEngines } from '../../localEngines.ts'
import { chosenEngine } from '../chosenEngine.ts'
import { useModelInstalls } from '../useModelInstalls.ts'

/** Where a model that was found can go. */
export interface InstallTarget {
  engine: ModelEngine
  /** The formats that the engine can use. */
  formats: PublicModel['format'][]
  /** The text of the button that installs a model there. */
  label: string
  /** The engine runs on another machine, whose memory is unknown. */
  isElsewhere?: boolean
  isInstalled: (reference: string) => boolean
  findJob: (reference: string) => InstallJob | undefined
  /** `source` flies to where the download is followed. */
  install: (model: ModelToInstall, source?: HTMLElement) => unknown
}

/** The engines of this machine, with the chosen one at the end, where the main button stands. */
export function useLocalTargets(): ComputedRef<InstallTarget[]> {
  const { findJob, install } = useModelInstalls()
  return computed(() => localEngines
    .toSorted((a, b) => Number(a === chosenEngine.value) - Number(b === chosenEngine.value))
    .map(engine => ({
      engine: engine.id,
      formats: [engine.hubFormat, ...engine.id === 'localai' ? ['ollama' as const] : []],
      label: t('modelHub.localModels.modelSearch.installWith', { engine: engineLooks[engine.id].label }),
      isInstalled: reference => engine.findInstalled(reference) !== undefined,
      findJob: reference => findJob(engine, reference),
      install: (model, source) => install(engine, model, source),
    })))
}
