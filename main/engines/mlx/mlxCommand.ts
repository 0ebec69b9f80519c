import type { MLXServiceConfig } from '#shared/engines/mlx.ts'
import { basename, dirname, join, resolve } from 'node:path'
import { allowedOrigins } from '#shared/engines/allowedOrigins.ts'

interface CommandOptions {
  /** Holds the program and the Python that it runs with. */
  folder: string
  /** The cache in which the models lie. */
  hubFolder: string
  inherited?: NodeJS.ProcessEnv
}

/** The program finds its own files by these variables. */
export const bundleVariables = (folder: string) => ({ MLXK_PYTHON: join(folder, 'python/bin/python3'), RESOURCES_PATH: folder })

/** How the server is started. */
export function mlxCommand(
  config: MLXServiceConfig & { port: number, modelsPath: string },
  { folder, hubFolder, inherited = process.env }: CommandOptions,
): { args: string[], env: NodeJS.ProcessEnv } {
  const { port, enableNetworkAccess } = config
  const modelsPath = resolve(config.modelsPath)
  return {
    args: ['server', ...enableNetworkAccess ? ['--host', '0.0.0.0'] : [], '--port', String(port)],
    env: {
      TRANSFORMERS_NO_TORCH: '1',
      TRANSFORMERS_NO_TF: '1',
      TRANSFORMERS_NO_FLAX: '1',
      HF_HUB_DISABLE_TELEMETRY: '1',
      ...inherited,
      MLX_ALLOWED_ORIGINS: allowedOrigins(config),
      MLX_HOST: `${enableNetworkAccess ? '0.0.0.0' : '127.0.0.1'}:${port}`,
      MLX_MODELS_PATH: modelsPath,
      HF_HOME: basename(modelsPath) === 'hub' ? dirname(modelsPath) : modelsPath,
      // A value that the user has set for other programs would lead the server away from its models.
      HF_HUB_CACHE: hubFolder,
      ...bundleVariables(folder),
    },
  }
}
