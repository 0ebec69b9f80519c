import type { ModelPurposes } from '#ui/data/schema/modelInfo.ts'

/** A model that an engine of this machine has installed. */
export interface InstalledModel {
  id: string
  name: string
  purpose?: ModelPurposes
  details?: Record<string, unknown>
}

/** What the local engines tell about their models. Their own room fills it in; without it they list nothing. */
export interface LocalEngines {
  isLocalAIInstalled: () => Promise<boolean>
  listMlxModels: () => Promise<InstalledModel[]>
  /** Names and aliases of one coding service compare equal afterwards. */
  normalizeZivuServiceName: (name: string) => string
}

let engines: LocalEngines | undefined

export function provideLocalEngines(provided: LocalEngines | undefined): void {
  engines = provided
}

export const localEngines = (): LocalEngines | undefined => engines
