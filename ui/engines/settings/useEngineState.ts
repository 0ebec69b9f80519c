import type { ComputedRef } from 'vue'
import type { EngineServiceAction } from '#shared/engines/engineSetup.ts'
import type { ModelEngine } from '#shared/engines/modelDownload.ts'
import type { Result } from '#ui/core/result.ts'
import type { EngineState } from './engineState.ts'
import { computed } from 'vue'

/** What a panel needs of an engine's store. */
export interface EngineStore {
  readonly info?: { port: number, modelsPath: string, serviceVersion?: string, isStarting?: true, deviceNetworkHost?: string }
  readonly work?: string
  readonly problem: string
  readonly isInstalled: boolean
  readonly isRunning: boolean
  refresh: () => Promise<Result<unknown>>
  performServiceAction: (action: EngineServiceAction['action']) => Promise<Result<unknown>>
  updateModelsPath: (path: string) => Promise<Result<unknown>>
  removeService: () => Promise<Result<unknown>>
}

/** The engine's archive is being downloaded; without `percent` nothing has arrived yet. */
export interface Installation { isUpdate: boolean, percent?: number }

interface EngineSources {
  engine: ModelEngine
  service: EngineStore
  installation: () => Installation | undefined
  /** The build: for which graphics card. */
  variant?: () => string | undefined
}

/** What the panel shows of an engine; nothing until the desktop process has answered. */
export function useEngineState({ engine, service, installation, variant }: EngineSources): ComputedRef<EngineState | undefined> {
  const phase = computed<EngineState['phase']>(() => {
    const coming = installation()
    if (coming)
      return coming.isUpdate || service.isInstalled ? 'updating' : 'installing'
    // While the program starts it does not know yet what is installed.
    if (service.info?.isStarting)
      return 'starting'
    if (!service.isInstalled)
      return 'notInstalled'
    if (service.work && service.work !== 'stop' && service.work !== 'remove')
      return 'starting'
    return service.isRunning ? 'running' : 'stopped'
  })

  return computed(() => {
    if (!service.info)
      return undefined
    const { port, deviceNetworkHost, serviceVersion, modelsPath } = service.info
    const isRunning = phase.value === 'running'
    return {
      engine,
      phase: phase.value,
      percent: installation()?.percent,
      version: serviceVersion,
      variant: variant?.(),
      endpoint: isRunning ? `http://localhost:${port}` : undefined,
      networkEndpoint: isRunning && deviceNetworkHost ? `http://${deviceNetworkHost}:${port}` : undefined,
      modelsPath,
      isWorking: service.work !== undefined,
      problem: service.problem || undefined,
    }
  })
}
