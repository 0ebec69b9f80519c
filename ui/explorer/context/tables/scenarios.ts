import type { EngineId } from './engines.ts'

/** A setup to start from. Its name and description stand in the texts under `scenarios`. */
export interface ScenarioPreset {
  key: string
  icon: string
  engine: EngineId
  /** A key of the models. */
  model: string
  contextLength: number
  concurrentUsers: number
}

export const EXPLORER_SCENARIOS: ScenarioPreset[] = [
  { key: 'chat', icon: 'tabler:message-circle', engine: 'ollama', model: '4b', contextLength: 4096, concurrentUsers: 1 },
  { key: 'code', icon: 'tabler:code', engine: 'ollama', model: '32b', contextLength: 16384, concurrentUsers: 1 },
  { key: 'report', icon: 'tabler:file-text', engine: 'mlx', model: '14b', contextLength: 65536, concurrentUsers: 1 },
  { key: 'team', icon: 'tabler:users', engine: 'llamacpp', model: '9b', contextLength: 8192, concurrentUsers: 4 },
  { key: 'support', icon: 'tabler:headset', engine: 'vllm', model: '7b', contextLength: 8192, concurrentUsers: 16 },
]

/** Context lengths to pick with one press, in tokens. */
export const EXPLORER_CONTEXT_PRESETS = [4096, 8192, 16384, 32768, 131072]
