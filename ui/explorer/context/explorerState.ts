import type { EngineId } from './tables/engines.ts'
import type { ExplorerHardware } from './tables/hardware.ts'
import type { KvCacheDtype, Quantization } from './tables/models.ts'
import { EXPLORER_DEFAULT_CONTEXT_LENGTH } from './tables/models.ts'

/** The machine, the engine and the model that the explorer shows. A shared link holds all of it. */
export interface ContextExplorerState {
  engine: EngineId
  /** A key of the models; empty until one is chosen. */
  model: string
  quantization: Quantization
  kvCacheDtype: KvCacheDtype
  hardware: ExplorerHardware
  contextLengthOverride: number
  /** Requests at once under vLLM. */
  concurrentUsers: number
  gpuMemoryUtilization: number
  /** Requests at once under llama.cpp. */
  parallelSequences: number
}

export function createExplorerState(): ContextExplorerState {
  return {
    engine: 'ollama',
    model: '',
    quantization: 'q4',
    kvCacheDtype: 'fp16',
    hardware: { vramGB: 24, ramGB: 64, isUnifiedMemory: false },
    contextLengthOverride: EXPLORER_DEFAULT_CONTEXT_LENGTH,
    concurrentUsers: 1,
    gpuMemoryUtilization: 0.9,
    parallelSequences: 1,
  }
}
