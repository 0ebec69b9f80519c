/*
 * Checks with the shipped catalogue which models a given machine is offered and which one is
 * proposed.
 */
import type { GpuInfo } from '#shared/channels/systemInfo.ts'
import { expect, it } from 'vitest'
import { localAIEngine } from '#ui/engines/localAI/localAIEngine.ts'
import { shippedLocalModelsCatalogue } from '#ui/models/localCatalogue/localModelsCatalogue.ts'
import { findBestIndex, listOfferedModels } from './offeredModels.ts'

const GIB = 1024 ** 3
const { models } = shippedLocalModelsCatalogue()

/**
 * Both sizes are in GiB; without a second one the machine has no graphics card.
 */
function offer(gib: number, vram = 0) {
  const gpuInfo: GpuInfo = { hasGpu: vram > 0, gpus: vram ? [{ name: 'Card', vendor: '', vram: vram * GIB, vramDynamic: false }] : [] }
  return listOfferedModels(localAIEngine, models, { platform: 'linux', architecture: 'x64', totalMemory: gib * GIB, availableMemory: gib * GIB, gpuInfo })
}

// The large card could hold more, but a model that fits it wholly is proposed only up to 10e9
// bytes. Without a known machine the limit is 3e9, as for a processor alone, and so is the answer.
it.each([
  ['a processor alone', offer(16), 'Qwen3 4B'],
  ['a small graphics card', offer(16, 8), 'Qwen3.5 9B'],
  ['a large graphics card, which could also hold what takes hours to come', offer(64, 48), 'Gemma 4 12B'],
  ['little memory', offer(4), 'Gemma 3 1B'],
  ['a machine that nobody could examine', listOfferedModels(localAIEngine, models, null), 'Qwen3 4B'],
])('for %s there is a model that is quick', (_, offered, best) => {
  expect(offered[findBestIndex(offered)]?.label).toBe(best)
})

it('offers nothing that cannot run', () => {
  expect(offer(16).map(({ label }) => label)).not.toContain('gpt-oss 120B')
  expect(offer(2)).toEqual([])
})
