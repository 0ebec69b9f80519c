import type { LocalAIServiceConfig } from '#shared/engines/localAI.ts'
import { allowedOrigins } from '#shared/engines/allowedOrigins.ts'

interface EnvironmentOptions {
  port: number
  modelsPath: string
  /** An Ollama of the user may keep its models in this folder, too. */
  isShared?: boolean
  inherited?: NodeJS.ProcessEnv
  platform?: string
}

/** All that the engine is told. What the user adds may change how it computes, not where it listens or finds its models. */
export function localAIEnvironment(
  config: LocalAIServiceConfig,
  { port, modelsPath, isShared, inherited = process.env, platform = process.platform }: EnvironmentOptions,
): NodeJS.ProcessEnv {
  const { LD_LIBRARY_PATH: libraries, ...additions } = Object.fromEntries(
    Object.entries(config.advancedServiceConfigs ?? {}).map(([name, value]) => [name.trim(), String(value ?? '')]).filter(([name]) => name),
  )
  const isOnNetwork = config.enableNetworkAccess || config.makeServiceAvailableOnNetwork
  return {
    ...inherited,
    OLLAMA_FLASH_ATTENTION: '1',
    OLLAMA_KV_CACHE_TYPE: 'q8_0',
    OLLAMA_KEEP_ALIVE: `${config.modelConfigs?.keepAliveTimeout ?? 10}m`,
    ...additions,
    ...platform === 'linux' && libraries && { LD_LIBRARY_PATH: [libraries, inherited.LD_LIBRARY_PATH].filter(Boolean).join(':') },
    OLLAMA_NUM_PARALLEL: String(config.maxParallelChats ?? 3),
    OLLAMA_MAX_LOADED_MODELS: String(config.maxLoadedModels ?? 3),
    OLLAMA_ORIGINS: allowedOrigins(config),
    OLLAMA_MODELS: modelsPath,
    // At each start the engine deletes files that no model names, and it does not see the models of a newer Ollama.
    ...isShared && { OLLAMA_NOPRUNE: '1' },
    OLLAMA_HOST: `${isOnNetwork ? '0.0.0.0' : '127.0.0.1'}:${port}`,
  }
}
