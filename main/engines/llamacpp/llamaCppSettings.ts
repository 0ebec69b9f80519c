import type { ConfigStore } from '#main/shell/configStore.ts'
import type { LlamaCppServiceConfig } from '#shared/engines/llamaCpp.ts'
import { join } from 'node:path'
import { LLAMACPP_DEFAULT_PORT } from '#shared/engines/llamaCpp.ts'
import { isPort } from '../process/freePorts.ts'

const KEY = 'llamacppService'

/** The server's stored settings, with defaults for what is missing. Each change reads them anew, so that none undoes another. */
export function createLlamaCppSettings({ store, userDataPath }: { store: ConfigStore, userDataPath: string }) {
  const stored = (): LlamaCppServiceConfig => store.get(KEY, {})
  const defaultModelsPath = join(userDataPath, 'models')

  function update(changes: LlamaCppServiceConfig): void {
    store.set(KEY, { ...stored(), ...changes })
  }

  function read() {
    const config = stored()
    return {
      enableNetworkAccess: false,
      captureServiceLogs: false,
      host: '127.0.0.1',
      threads: -1,
      parallelSequences: 2,
      keepAliveTimeoutMinutes: 10,
      modelCtxSizes: {} as Record<string, number>,
      ...Object.fromEntries(Object.entries(config).filter(([, value]) => value !== undefined)) as LlamaCppServiceConfig,
      modelsPath: config.modelsPath || defaultModelsPath,
      port: isPort(config.port) ? config.port : LLAMACPP_DEFAULT_PORT,
      embeddingModelIds: Array.isArray(config.embeddingModelIds) ? config.embeddingModelIds.filter(id => typeof id === 'string') : [],
    }
  }

  return {
    defaultModelsPath,
    read,
    update,
    /** Keeps the folder and the port: by these the next installation finds the models, and so do the providers of all workspaces. */
    remove() {
      const { modelsPath, port } = stored()
      store.set(KEY, { modelsPath, port })
    },
    /** For models whose files do not say that they embed texts. `judged` are all that the page has judged; the others stay as they are. */
    setEmbeddingModels(ids: string[], judged: string[]) {
      const others = read().embeddingModelIds.filter(id => !judged.includes(id))
      update({ embeddingModelIds: [...new Set([...others, ...ids])].sort() })
    },
    forgetModel(id: string) {
      const { embeddingModelIds, modelCtxSizes: { [id]: _, ...modelCtxSizes } } = read()
      update({ embeddingModelIds: embeddingModelIds.filter(other => other !== id), modelCtxSizes })
    },
  }
}

export type LlamaCppSettings = ReturnType<typeof createLlamaCppSettings>
