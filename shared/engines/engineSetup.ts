import type { IpcStatusResult } from '../channels/statusResult.ts'

/** Archives that the user chose, to install an engine without a network. */
export interface LocalArchivePaths {
  /** The engine's main archive. */
  primary: string
  /** Libraries for AMD's graphics cards, for Local AI. */
  rocm?: string
  /** Libraries for NVIDIA's, for llama.cpp on Windows. */
  cudart?: string
}

/** How an engine is set up for the first time. */
export interface EngineSetupRequest {
  /** Fetched once the engine runs. */
  modelToPull?: string
  /** Also installs over an existing installation. */
  forceInstall?: boolean
  localArchivePaths?: LocalArchivePaths
}

/** Ends each setup, exactly once: 200 set up, 409 port taken, 499 cancelled, 500 failed. */
export type EngineSetupResult = IpcStatusResult<{
  modelsPath?: string
  modelToPull?: string
  modelFile?: string
  host?: string
  port?: number
  cancelled?: true
}>

export interface EngineServiceAction { action: 'start' | 'stop' | 'restart' }

/** Whether an engine runs on this system, and where its models would lie. */
export interface EngineCompatibility {
  compatible: boolean
  possiblePaths: { default: { location: string, exists: boolean } }
}
