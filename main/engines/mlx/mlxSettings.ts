import type { MLXServiceConfig } from '#shared/engines/mlx.ts'
import type { ConfigStore } from '../../shell/configStore.ts'
import { join } from 'node:path'
import { MLX_DEFAULT_PORT } from '#shared/engines/mlx.ts'
import { isPort } from '../process/freePorts.ts'

const KEY = 'mlxService'

/** What is stored of the server, and what holds where nothing is. Each change reads anew, so that none undoes another. */
export function createMLXSettings({ store, userDataPath }: { store: ConfigStore, userDataPath: string }) {
  const stored = (): MLXServiceConfig => store.get(KEY, {})

  return {
    read() {
      const config = stored()
      return { ...config, host: config.host || '127.0.0.1', modelsPath: config.modelsPath || join(userDataPath, 'models'), port: isPort(config.port) ? config.port : MLX_DEFAULT_PORT }
    },
    update: (changes: MLXServiceConfig) => store.set(KEY, { ...stored(), ...changes }),
    /** The models are found again after the next installation. */
    remove: () => store.set(KEY, { modelsPath: stored().modelsPath }),
  }
}

export type MLXSettings = ReturnType<typeof createMLXSettings>
