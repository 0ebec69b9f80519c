import type { ComputedRef } from 'vue'
import type { InstalledModel } from '../../installedModel.ts'
import type { LocalEngine } from '../../localEngine.ts'
import { computed } from 'vue'
import { localEngines } from '../../localEngines.ts'

/** The same file may be there for two engines. */
interface InstalledRow { key: string, engine: LocalEngine, model: InstalledModel }

export const rowKeyOf = ({ id }: LocalEngine, modelId: string): string => `${id}:${modelId}`

/** The installed models of all engines. */
export function useInstalledModels(): ComputedRef<InstalledRow[]> {
  return computed(() =>
    localEngines.flatMap(engine => engine.listInstalled().map(model => ({ key: rowKeyOf(engine, model.id), engine, model }))))
}
