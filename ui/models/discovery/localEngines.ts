import type { ModelPurposes } from '#ui/data/schema/modelInfo.ts'
import { answerOf } from '#ui/core/room.ts'

/** A model that an engine of this machine has installed. */
export interface InstalledModel {
  id: string
  name: string
  purpose?: ModelPurposes
  details?: Record<string, unknown>
}

/** What the local engines tell about their models. */
export interface LocalEngines {
  isLocalAIInstalled: () => Promise<boolean>
  listMlxModels: () => Promise<InstalledModel[]>
  /** Names and aliases of one coding service compare equal afterwards. */
  normalizeZivuServiceName: (name: string) => string
}

declare module '#ui/core/room.ts' {
  interface Answers { localEngines: () => LocalEngines }
}

/** Without their room they list nothing. */
export const localEngines = (): LocalEngines | undefined => answerOf('localEngines')?.()
