import type { ConfigStore } from '#main/shell/configStore.ts'
import type { LocalAIServiceConfig } from '#shared/engines/localAI.ts'
import { join } from 'node:path'
import { LOCAL_AI_DEFAULT_PORT } from '#shared/engines/localAI.ts'
import { isPort } from '../process/freePorts.ts'

const KEY = 'localAIService'

/** The engine's stored settings, with defaults for what is missing. Each change reads them anew, so that none undoes another. */
export function createLocalAISettings({ store, userDataPath }: { store: ConfigStore, userDataPath: string }) {
  const stored = (): LocalAIServiceConfig => store.get(KEY, {})
  const defaultModelsPath = join(userDataPath, 'models')

  return {
    defaultModelsPath,
    read() {
      const config = stored()
      return { ...config, modelsPath: config.modelsPath || defaultModelsPath, port: isPort(config.port) ? config.port : LOCAL_AI_DEFAULT_PORT }
    },
    update: (changes: LocalAIServiceConfig) => store.set(KEY, { ...stored(), ...changes }),
    /** Keeps the models' folder, so that the next installation finds the models. */
    remove: () => store.set(KEY, { modelsPath: stored().modelsPath }),
  }
}

export type LocalAISettings = ReturnType<typeof createLocalAISettings>
