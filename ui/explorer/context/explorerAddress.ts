/*
 * Carries the explorer's state into the query of a link and back. Reading trims, checks and limits
 * the values and writes them into the state it is given; writing builds a new query. The order of
 * reading matters: the engine is settled before the settings that belong to one engine, and the
 * unified flag before the memory sizes.
 */
import type { LocationQuery, LocationQueryRaw } from 'vue-router'
import type { ContextExplorerState } from './explorerState.ts'
import type { ExplorerMode } from './modes/explorerModes.ts'
import type { EngineId } from './tables/engines.ts'
import { isExplorerMode } from './modes/explorerModes.ts'
import { isEngineId } from './tables/engines.ts'
import { EXPLORER_KV_CACHE_DTYPES, EXPLORER_QUANTIZATIONS, findModel } from './tables/models.ts'

/** Of a repeated key the first value counts. */
const textOf = (query: LocationQuery, key: string): string | undefined => [query[key]].flat()[0]?.trim() || undefined

/**
 * Undefined means missing or not a number, so a caller can keep its old value with ??. A number
 * out of range moves to the nearer limit.
 */
function numberOf(query: LocationQuery, key: string, min: number, max: number): number | undefined {
  // An empty text has already become undefined in textOf; as '' it would turn into 0 and then into
  // the minimum.
  const value = Number(textOf(query, key) ?? Number.NaN)
  return Number.isFinite(value) ? Math.min(max, Math.max(min, value)) : undefined
}

/**
 * The limits passed in are whole numbers, so rounding after limiting cannot leave the range.
 */
function wholeNumberOf(query: LocationQuery, key: string, min: number, max: number): number | undefined {
  const value = numberOf(query, key, min, max)
  return value === undefined ? undefined : Math.round(value)
}

/** Takes over what a link names, and leaves alone what it does not name or names wrongly. */
export function useContextExplorerUrlSync(
  { state, query, forcedEngine }: { state: ContextExplorerState, query: LocationQuery, forcedEngine?: EngineId },
): { hasValidEngineQuery: boolean } {
  const engine = textOf(query, 'engine')
  const hasValidEngineQuery = isEngineId(engine)
  // A forced engine wins over the link, but the returned flag still tells whether the link itself
  // named a valid one.
  state.engine = forcedEngine ?? (hasValidEngineQuery ? engine : state.engine)

  const model = textOf(query, 'model')
  if (model && findModel(model))
    state.model = model
  state.quantization = EXPLORER_QUANTIZATIONS.find(key => key === textOf(query, 'quant')) ?? state.quantization
  const dtype = textOf(query, 'kv')
  // Looks at own keys only, so that an inherited name such as 'toString' is not taken for a cache
  // type.
  if (dtype && Object.hasOwn(EXPLORER_KV_CACHE_DTYPES, dtype))
    state.kvCacheDtype = dtype as typeof state.kvCacheDtype
  state.contextLengthOverride = wholeNumberOf(query, 'ctx', 512, 131072) ?? state.contextLengthOverride

  const { hardware } = state
  const vram = wholeNumberOf(query, 'vram', 4, 192)
  const ram = wholeNumberOf(query, 'ram', 8, 512)
  const unified = textOf(query, 'unified')
  if (unified)
    hardware.isUnifiedMemory = unified === '1'
  // Unified memory is one pool, so both sizes get the same figure: ram first, then vram, then what
  // the state held. A link with unified=1 and vram=48 sets both to 48.
  const pool = hardware.isUnifiedMemory ? ram ?? vram ?? hardware.ramGB : undefined
  hardware.vramGB = pool ?? vram ?? hardware.vramGB
  hardware.ramGB = pool ?? ram ?? hardware.ramGB

  // Tested on the engine settled above, forced or not, so a link's vLLM settings have no effect
  // under another engine.
  if (state.engine === 'vllm') {
    state.concurrentUsers = wholeNumberOf(query, 'users', 1, 20) ?? state.concurrentUsers
    state.gpuMemoryUtilization = numberOf(query, 'gpu_util', 0.1, 1) ?? state.gpuMemoryUtilization
  }
  if (state.engine === 'llamacpp')
    state.parallelSequences = wholeNumberOf(query, 'parallel', 1, 32) ?? state.parallelSequences
  return { hasValidEngineQuery }
}

export function readModeFromUrl(query: LocationQuery): ExplorerMode | undefined {
  const mode = textOf(query, 'mode')
  return isExplorerMode(mode) ? mode : undefined
}

/** What a link to this state holds. Usual values are left out. */
export function toExplorerQuery(state: ContextExplorerState, mode?: ExplorerMode): LocationQueryRaw {
  // Spreading false adds no key, which is how values are left out below. The share of the card is
  // written for vLLM even at its usual value.
  const { engine, model, quantization, kvCacheDtype, hardware, contextLengthOverride, concurrentUsers, gpuMemoryUtilization, parallelSequences } = state
  return {
    engine,
    model,
    quant: quantization,
    ...kvCacheDtype !== 'fp16' && { kv: kvCacheDtype },
    ctx: String(contextLengthOverride),
    vram: String(hardware.vramGB),
    ram: String(hardware.ramGB),
    ...hardware.isUnifiedMemory && { unified: '1' },
    ...engine === 'vllm' && concurrentUsers > 1 && { users: String(concurrentUsers) },
    ...engine === 'vllm' && { gpu_util: String(gpuMemoryUtilization) },
    ...engine === 'llamacpp' && parallelSequences > 1 && { parallel: String(parallelSequences) },
    ...mode && mode !== 'welcome' && { mode },
  }
}
