/*
 * Checks the memory calculation on whole explorer states. The first table covers the sums and the
 * number of conversations for different engines, cards and caches; the second covers the borders
 * between the fit statuses.
 */
import type { ContextExplorerState } from './explorerState.ts'
import { expect, it } from 'vitest'
import { computeMemoryFit } from './computeMemoryFit.ts'
import { createExplorerState } from './explorerState.ts'

/**
 * Starts from the usual state with the 7b model, so a case names only what differs; a model given
 * in the case still wins.
 */
const fitOf = (state: Partial<ContextExplorerState>) => computeMemoryFit({ ...createExplorerState(), model: '7b', ...state })
const card = (vramGB: number) => ({ vramGB, ramGB: 64, isUnifiedMemory: false })

// The first row worked out: 24 GB less 4.725 GB for the weights leaves 19.275 GB. A conversation
// takes 0.536870912 × 1.05, about 0.5637 GB, so 34 fit.
it.each<[string, Partial<ContextExplorerState>, { available: number, kvTotal: number, users: number }]>([
  ['one conversation under Ollama, whatever else is set', { concurrentUsers: 4, parallelSequences: 4, gpuMemoryUtilization: 0.1 }, { available: 24, kvTotal: 0.536870912, users: 34 }],
  ['vLLM on its share of the card', { engine: 'vllm', concurrentUsers: 4 }, { available: 21.6, kvTotal: 2.147483648, users: 29 }],
  ['a share that is no share', { engine: 'vllm', gpuMemoryUtilization: 7 }, { available: 24, kvTotal: 0.536870912, users: 34 }],
  ['slots of llama.cpp', { engine: 'llamacpp', parallelSequences: 2 }, { available: 24, kvTotal: 1.073741824, users: 34 }],
  ['unified memory', { hardware: { vramGB: 99, ramGB: 16, isUnifiedMemory: true } }, { available: 16, kvTotal: 0.536870912, users: 20 }],
  ['a smaller cache', { kvCacheDtype: 'q4' }, { available: 24, kvTotal: 0.134217728, users: 136 }],
  ['a card that the weights fill just so', { hardware: card(4.725) }, { available: 4.725, kvTotal: 0.536870912, users: 0 }],
  ['no conversation at all', { contextLengthOverride: 0 }, { available: 24, kvTotal: 0, users: 1 }],
  ['no model', { model: '' }, { available: 24, kvTotal: 0, users: 0 }],
])('computes the memory of %s', (_, state, { available, kvTotal, users }) => {
  const { availableMemoryGB, kvCacheTotalGB, maxConcurrentUsers, memoryBreakdown } = fitOf(state)
  expect(availableMemoryGB).toBeCloseTo(available, 9)
  expect(kvCacheTotalGB).toBeCloseTo(kvTotal, 9)
  expect(maxConcurrentUsers).toBe(users)
  const { modelWeights, kvCache, overhead, free } = memoryBreakdown
  expect(free).toBeCloseTo(Math.max(0, available - modelWeights - kvCache - overhead), 9)
})

// Without a conversation, 4.5 GB of weights need 4.725 GB.
it.each([
  [4.725 / 0.85 + 0.001, 'comfortable'],
  [4.725 / 0.85 - 0.001, 'tight'],
  [4.726, 'tight'],
  [4.724, 'no-fit'],
])('calls the fit on %d GB %s', (size, status) => {
  // At 4.725 / 0.85 GB exactly 85 percent is used, so a thousandth of a gigabyte to either side
  // changes the status. The sizes around 4.725 do the same for 100 percent.
  expect(fitOf({ hardware: card(size), contextLengthOverride: 0 }).fitStatus).toBe(status)
})
