import type { SystemInfo } from '#shared/channels/systemInfo.ts'
import type { LocalEngine, ModelToInstall } from '#ui/engines/localEngine.ts'
import type { LocalModelFitStatus, ModelFitBadge } from '#ui/engines/localModels/fit/modelFit.ts'
import type { LocalModel } from '#ui/models/localCatalogue/localModelsCatalogue.ts'
import { localModels } from '#registries/localModels.ts'
import { getModelFitBadge, readStorage } from '#ui/engines/localModels/fit/modelFit.ts'

export interface OfferedModel extends ModelToInstall {
  size: number
  summary: string
  icon?: string
  /** Unknown while the machine is. */
  fit?: ModelFitBadge
}

const offeredIds = new Set([
  ...localModels.collections.flatMap(({ id, models }) => id === 'start-here' ? models : []),
  ...localModels.more.general,
  ...localModels.more.small,
])

/** In billions. Files say less: some keep much that hardly counts. */
const parametersOf = ({ specs }: LocalModel): number => Number.parseFloat(specs.params ?? '0')

/** What an engine could run on this machine for somebody's first conversations, from the quickest to the most capable. */
export function listOfferedModels({ findFormat }: Pick<LocalEngine, 'findFormat'>, models: readonly LocalModel[], system: SystemInfo | null): OfferedModel[] {
  return models.toSorted((a, b) => parametersOf(a) - parametersOf(b)).flatMap(({ id, label, summary, avatar, formats }) => {
    const format = offeredIds.has(id) ? findFormat(formats) : undefined
    const size = readStorage(format?.storage)
    const fit = getModelFitBadge(size, system)
    return format && size && fit?.status !== 'too-large' ? [{ ...format, label, summary, icon: avatar, size, fit }] : []
  })
}

/** More would take too long: to come, or to answer where the graphics card cannot hold the model. */
const MOST_BYTES: Record<LocalModelFitStatus, number> = { 'full-gpu': 10e9, 'partial-gpu': 3e9, 'cpu-possible': 3e9, 'too-large': 0 }

/** The most capable one that is still quick. */
export function findBestIndex(models: readonly Pick<OfferedModel, 'size' | 'fit'>[]): number {
  return Math.max(0, models.findLastIndex(({ size, fit }) => size <= MOST_BYTES[fit?.status ?? 'cpu-possible']))
}
