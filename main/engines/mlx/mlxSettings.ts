import type { ConfigStore } from '#main/shell/configStore.ts'
import type { MLXServiceConfig } from '#shared/engines/mlx.ts'
import { join } from 'node:path'
import { MLX_DEFAULT_PORT } from '#shared/engines/mlx.ts'
import { isPort } from '../process/freePorts.ts'

const KEY = 'mlxService'

/** The server's stored settings, with defaults for what is missing. Each change reads them anew, so that none undoes another. */
export function createMLXSettings({ store, userDataPath }: { store: ConfigStore, userDataPath: string }) {
  const stored = (): MLXServiceConfig => store.get(KEY, {})

  return {
    read() {
      const config = stored()
      return {
        ...config,
        host: config.host || '127.0.0.1',
        modelsPath: config.modelsPath || join(userDataPath, 'models'),
        port: isPort(config.port) ? config.port : MLX_DEFAULT_PORT,
      }
    },
    update: (changes: MLXServiceConfig) => store.set(KEY, { ...stored(), ...changes }),
    /** Keeps the models' folder, so that the next installation finds the models. */
    remove: () => store.set(KEY, { modelsPath: stored().modelsPath }),
  }
}

export type MLXSettings = ReturnType<typeof createMLXSettings>
