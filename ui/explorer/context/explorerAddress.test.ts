/*
 * Checks that links are read into an explorer state and that a written link opens the same state
 * again.
 */
import type { LocationQuery } from 'vue-router'
import { expect, it } from 'vitest'
import { toExplorerQuery, useContextExplorerUrlSync } from './explorerAddress.ts'
import { createExplorerState } from './explorerState.ts'

/**
 * The reader changes the state in place, so that same object is returned for comparison, beside
 * the reader's own answer.
 */
function open(query: LocationQuery) {
  const state = createExplorerState()
  return { state, ...useContextExplorerUrlSync({ state, query }) }
}

// Values out of range move to the nearer limit and 10.4 rounds to 10. Names that objects inherit,
// such as 'constructor', must not pass as keys, and settings of another engine are ignored.
it.each<[LocationQuery, object]>([
  [{ ctx: '100', vram: '10.4', ram: '999' }, { contextLengthOverride: 512, hardware: { vramGB: 10, ramGB: 512, isUnifiedMemory: false } }],
  [{ ctx: 'many', vram: '', model: 'constructor', quant: 'q3', kv: 'toString' }, {}],
  [{ engine: 'ollama', users: '5', gpu_util: '0.5', parallel: '3' }, {}],
  [{ engine: 'vllm', users: '25', gpu_util: '0.333' }, { engine: 'vllm', concurrentUsers: 20, gpuMemoryUtilization: 0.333 }],
  [{ engine: ['llamacpp', 'vllm'], parallel: ' 3 ' }, { engine: 'llamacpp', parallelSequences: 3 }],
  [{ unified: '1', ram: '32', vram: '8' }, { hardware: { vramGB: 32, ramGB: 32, isUnifiedMemory: true } }],
  [{ unified: '1', vram: '48' }, { hardware: { vramGB: 48, ramGB: 48, isUnifiedMemory: true } }],
  [{ unified: 'yes', vram: '48' }, { hardware: { vramGB: 48, ramGB: 64, isUnifiedMemory: false } }],
])('reads the link %o', (query, expected) => {
  expect(open(query).state).toEqual({ ...createExplorerState(), ...expected })
})

it('knows whether a link names an engine', () => {
  expect(open({ engine: 'vllm' }).hasValidEngineQuery).toBe(true)
  expect(open({ engine: 'toString' })).toMatchObject({ hasValidEngineQuery: false, state: { engine: 'ollama' } })
})

it('opens what it has written', () => {
  // An empty model is still written, while the usual cache type and the welcome mode leave no key.
  expect(Object.keys(toExplorerQuery(createExplorerState(), 'welcome'))).toEqual(['engine', 'model', 'quant', 'ctx', 'vram', 'ram'])
  // Both sizes are 96 because reading a unified link sets them to one figure. The parallel
  // sequences stay at their usual 1, since a vLLM link does not carry them.
  const state = { ...createExplorerState(), engine: 'vllm', model: '70b', kvCacheDtype: 'fp8', concurrentUsers: 7, gpuMemoryUtilization: 0.85, hardware: { vramGB: 96, ramGB: 96, isUnifiedMemory: true } } as const
  expect(open(toExplorerQuery(state) as LocationQuery).state).toEqual(state)
})
