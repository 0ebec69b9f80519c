/**
 * Describes the engines that the explorer offers: how each meets a full context window, what it
 * supports, and which knobs it shows. The table is keyed by engine id, and isEngineId checks
 * unknown values against those keys. Each knob names the state field that it sets, so that engines
 * can share a field under different labels.
 */
export type EngineId = 'ollama' | 'vllm' | 'mlx' | 'llamacpp'
/**
 * No engine below has "prompt-truncation"; the simulation uses it when vLLM trims the prompt.
 * "configurable" is decided like "silent-truncation".
 */
export type OverflowBehavior = 'silent-truncation' | 'prompt-truncation' | 'error-rejection' | 'unbounded-growth' | 'configurable'

/** A knob of an engine, under the name that the engine gives it. */
export interface EngineParameter {
  key: string
  label: string
  type: 'slider' | 'number'
  min: number
  max: number
  step: number
  default: number
  unit?: 'tokens' | 'slots'
  scope: 'per-request' | 'startup'
  /** The field that the parameter sets in the explorer's state. */
  field: 'contextLengthOverride' | 'gpuMemoryUtilization' | 'parallelSequences'
}

export interface ExplorerEngine {
  /**
   * Repeats the key of the entry in the table, so both must change together.
   */
  id: EngineId
  name: string
  icon: string
  /** "model-config" stands for the length that the model was trained with. */
  defaultContextTokens: number | 'model-config'
  /**
   * Looked up at the start of each simulated turn and kept until that turn ends.
   */
  overflowBehavior: OverflowBehavior
  supportsPerRequestOverride: boolean
  /**
   * The guided mode "serve" accepts only engines that have this.
   */
  supportsConcurrency: boolean
  /**
   * Empty if there is no knob to show, as for MLX.
   */
  parameters: EngineParameter[]
}

/**
 * Shared by the engines whose context length can be set; each adds its own key, label and scope.
 * "as const" keeps the literal types, without which "slider" would widen to string and no longer
 * fit EngineParameter. The default of 4096 tokens makes 16 chips in the simulation.
 */
const contextKnob = { type: 'slider', min: 512, max: 131072, step: 512, default: 4096, unit: 'tokens', field: 'contextLengthOverride' } as const

/** In the order of the engine menu. The engines' descriptions are in the locales under `engines` and `knobs`. */
export const EXPLORER_ENGINES: Record<EngineId, ExplorerEngine> = {
  ollama: {
    id: 'ollama',
    name: 'Ollama',
    icon: 'IconOllama',
    defaultContextTokens: 4096,
    overflowBehavior: 'silent-truncation',
    supportsPerRequestOverride: true,
    supportsConcurrency: false,
    parameters: [{ key: 'num_ctx', label: 'num_ctx', scope: 'per-request', ...contextKnob }],
  },
  vllm: {
    id: 'vllm',
    name: 'vLLM',
    icon: 'tabler:letter-v',
    defaultContextTokens: 'model-config',
    overflowBehavior: 'error-rejection',
    supportsPerRequestOverride: false,
    supportsConcurrency: true,
    parameters: [
      { key: 'max_model_len', label: '--max-model-len', scope: 'startup', ...contextKnob },
      {
        key: 'gpu_memory_utilization',
        label: '--gpu-memory-utilization',
        type: 'slider',
        min: 0.1,
        max: 1,
        step: 0.05,
        default: 0.9,
        scope: 'startup',
        field: 'gpuMemoryUtilization',
      },
    ],
  },
  mlx: {
    id: 'mlx',
    name: 'MLX',
    icon: 'IconMLX',
    defaultContextTokens: 'model-config',
    overflowBehavior: 'unbounded-growth',
    supportsPerRequestOverride: false,
    supportsConcurrency: false,
    parameters: [],
  },
  llamacpp: {
    id: 'llamacpp',
    name: 'llama.cpp',
    icon: 'tabler:file-code',
    defaultContextTokens: 4096,
    overflowBehavior: 'configurable',
    supportsPerRequestOverride: false,
    supportsConcurrency: true,
    parameters: [
      { key: 'ctx_size', label: '-c (context size)', scope: 'startup', ...contextKnob },
      {
        key: 'parallel',
        label: '-np (parallel)',
        type: 'number',
        min: 1,
        max: 32,
        step: 1,
        default: 1,
        unit: 'slots',
        scope: 'startup',
        field: 'parallelSequences',
      },
    ],
  },
}

/**
 * Object.hasOwn looks at own keys only, so an inherited name such as "toString" is refused, which
 * the "in" operator would accept.
 */
export const isEngineId = (value: unknown): value is EngineId => typeof value === 'string' && Object.hasOwn(EXPLORER_ENGINES, value)
