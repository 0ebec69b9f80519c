/*
 * Estimates the memory a model takes on the described machine and judges whether it fits. The
 * weights and the cache of one conversation come from the model tables; the cache is multiplied by
 * the conversations the engine keeps, and a share for overhead is added. Percentage, status and
 * the greatest number of users follow from these sums. Nothing is stored or changed, so the result
 * depends on the given state and the tables alone.
 */
import type { ContextExplorerState } from './explorerState.ts'
import type { ModelSizePreset, Quantization } from './tables/models.ts'
import { EXPLORER_ENGINES } from './tables/engines.ts'
import { EXPLORER_DEFAULT_CONTEXT_LENGTH, EXPLORER_KV_CACHE_DTYPES, findModel } from './tables/models.ts'

export type FitStatus = 'no-model' | 'comfortable' | 'tight' | 'no-fit'

/** Sizes are gigabytes of 10^9 bytes. */
export interface MemoryFitResult {
  /**
   * The chosen length as it is, not capped at the trained one.
   */
  effectiveContextLength: number
  trainedContextLength: number
  modelWeightGB: number
  kvCachePerUserGB: number
  kvCacheTotalGB: number
  totalMemoryGB: number
  availableMemoryGB: number
  /** Over 100 when it does not fit. */
  memoryUtilizationPercent: number
  /**
   * What the memory would hold, whatever number of users is set; 0 without a model or when the
   * weights leave no room.
   */
  maxConcurrentUsers: number
  fitStatus: FitStatus
  memoryBreakdown: { modelWeights: number, kvCache: number, overhead: number, free: number }
}

/** What an engine needs for itself, as a share of weights and conversations. */
const EXPLORER_OVERHEAD_RATIO = 0.05
const TIGHT_FROM_PERCENT = 85

/**
 * An unknown key gives the default length here, while computeMemoryFit reports 0 for it.
 */
export const getTrainedContextLength = (modelKey: string): number => findModel(modelKey)?.trainedContextLength ?? EXPLORER_DEFAULT_CONTEXT_LENGTH

/**
 * A model without a size for this quantization counts with its fp16 size; an unknown key weighs 0.
 */
export function getModelWeightGB(modelKey: string, quantization: Quantization): number {
  const weights = findModel(modelKey)?.weightGB
  return weights?.[quantization] ?? weights?.fp16 ?? 0
}

/** System memory never counts beside a graphics card of its own. */
function getAvailableMemoryGB({ engine, hardware, gpuMemoryUtilization }: ContextExplorerState): number {
  const pool = Math.max(0, hardware.isUnifiedMemory ? hardware.ramGB : hardware.vramGB)
  // The share is held between 0.1 and 1: 24 GB at 0.9 gives 21.6 GB, and a share of 7 counts as 1.
  return engine === 'vllm' ? pool * Math.min(1, Math.max(0.1, gpuMemoryUtilization)) : pool
}

/** How many conversations the engine keeps in memory at once. */
function getConcurrencyFactor({ engine, concurrentUsers, parallelSequences }: ContextExplorerState): number {
  if (!EXPLORER_ENGINES[engine].supportsConcurrency)
    return 1
  return Math.max(1, engine === 'vllm' ? concurrentUsers : parallelSequences)
}

/** Keys and values of every token, in every layer. */
function computeKvCachePerUserGB(
  { numLayers, numKVHeads, hiddenSize, numAttentionHeads }: ModelSizePreset,
  { contextLengthOverride, kvCacheDtype }: ContextExplorerState,
): number {
  // The division gives the width of one attention head. The cache grows in proportion to the
  // context length, so half the length takes half the memory.
  return 2 * numLayers * numKVHeads * (hiddenSize / numAttentionHeads) * EXPLORER_KV_CACHE_DTYPES[kvCacheDtype] * contextLengthOverride / 1e9
}

/** Whether the model fits the machine, and how many conversations fit beside it. */
export function computeMemoryFit(state: ContextExplorerState): MemoryFitResult {
  const available = getAvailableMemoryGB(state)
  const model = findModel(state.model)
  const weights = getModelWeightGB(state.model, state.quantization)
  const perUser = model ? computeKvCachePerUserGB(model, state) : 0
  const kvCache = perUser * getConcurrencyFactor(state)
  const overhead = (weights + kvCache) * EXPLORER_OVERHEAD_RATIO
  const total = weights + kvCache + overhead
  const percent = available > 0 ? 100 * total / available : 0

  // Overhead applies to weights and conversations alike, so both carry the factor 1.05. With 21.6
  // GB available and 4.5 GB of weights, 16.875 GB are left; at about 0.5637 GB for each
  // conversation, 29 fit.
  const leftForUsers = available - weights * (1 + EXPLORER_OVERHEAD_RATIO)
  // A context length of 0 makes a conversation cost nothing; the 1 avoids dividing by zero.
  const maxUsers = perUser > 0 ? Math.floor(leftForUsers / (perUser * (1 + EXPLORER_OVERHEAD_RATIO))) : 1
  return {
    effectiveContextLength: state.contextLengthOverride,
    trainedContextLength: model?.trainedContextLength ?? 0,
    modelWeightGB: weights,
    kvCachePerUserGB: perUser,
    kvCacheTotalGB: kvCache,
    totalMemoryGB: total,
    availableMemoryGB: available,
    memoryUtilizationPercent: percent,
    maxConcurrentUsers: model && leftForUsers > 0 ? maxUsers : 0,
    fitStatus: !model ? 'no-model' : percent > 100 ? 'no-fit' : percent > TIGHT_FROM_PERCENT ? 'tight' : 'comfortable',
    memoryBreakdown: { modelWeights: weights, kvCache, overhead, free: Math.max(0, available - total) },
  }
}
