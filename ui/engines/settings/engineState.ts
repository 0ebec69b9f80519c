import type { ModelEngine } from '#shared/engines/modelDownload.ts'

/** What a panel shows of its engine. */
export interface EngineState {
  engine: ModelEngine
  phase: 'notInstalled' | 'installing' | 'stopped' | 'starting' | 'running' | 'updating'
  /** Of an installation or update. */
  percent?: number
  version?: string
  /** The build: for which graphics card. */
  variant?: string
  endpoint?: string
  networkEndpoint?: string
  modelsPath: string
  /** The engine has not yet done what it was told to do. */
  isWorking: boolean
  /** Why the engine does not run, or was not updated. */
  problem?: string
}

export const isInstalled = ({ phase }: EngineState): boolean => phase !== 'notInstalled' && phase !== 'installing'
export const isBusy = ({ phase, isWorking }: EngineState): boolean => isWorking || phase === 'installing' || phase === 'updating' || phase === 'starting'
