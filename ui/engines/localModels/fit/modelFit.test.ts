/*
 * Checks the verdicts and context sizes at values close to their limits, so a changed factor or
 * reserve shows up as a failing row. Machines are built from a few figures in GiB, and file sizes
 * are calculated back from the memory they should need.
 */
import type { SystemInfo } from '#shared/channels/systemInfo.ts'
import { expect, it } from 'vitest'
import { chooseContextSize, getModelFitBadge, readStorage } from './modelFit.ts'

const GIB = 1024 ** 3
/** A file that needs so much memory. */
const needing = (gib: number) => (gib * 1024 - 512) / 1.2 * 1024 ** 2

/**
 * The default 16 GiB leave 14 for a model in ordinary memory, after the 2 GiB reserved for the
 * system. `availableMemory` stays at 1 GiB throughout and does not affect the results.
 */
function machine({ memory = 16, vram = [] as number[], platform = 'linux', architecture = 'x64' }): SystemInfo {
  const gpus = vram.map(size => ({ name: '', vendor: '', vram: size * GIB, vramDynamic: false }))
  return { platform, architecture, totalMemory: memory * GIB, availableMemory: GIB, gpuInfo: { hasGpu: gpus.length > 0, gpus } }
}
/**
 * Of 16 GiB shared memory 70 % count as fast, which is 11.2. The slow range ends at 85 % of 14,
 * which is 11.9, so 11.8 still passes and 12 does not.
 */
const mac = machine({ platform: 'darwin', architecture: 'arm64', vram: [16] })

it.each([
  ['both graphics cards together', machine({ vram: [8, 8] }), 15.9, 'full-gpu', 'Should run fast on your GPU · ~15.9 GB VRAM needed, 16 GB available'],
  ['up to twice their memory', machine({ vram: [4] }), 7.9, 'partial-gpu', 'May run on your GPU with reduced speed · ~7.9 GB VRAM needed, 4 GB available'],
  ['more than that in ordinary memory', machine({ vram: [4] }), 13, 'cpu-possible', 'May run on CPU with slower speed · ~13 GB VRAM needed, 4 GB available'],
  ['a card that tells no memory', machine({ vram: [0] }), 13.9, 'cpu-possible', 'Will run on CPU · ~13.9 GB RAM needed, 14 GB available'],
  ['more than the machine has', machine({}), 14.1, 'too-large', 'Likely too large for this machine · ~14.1 GB RAM needed, 14 GB available'],
  ['shared memory', mac, 11.1, 'full-gpu', 'Should run fast on this Mac · ~11.1 GB memory needed, 11.2 GB available'],
  ['most of the shared memory', mac, 11.8, 'cpu-possible', 'May run slowly on this Mac · ~11.8 GB memory needed, 11.2 GB available'],
  ['more than there is to share', mac, 12, 'too-large', 'Likely too large for this Mac · ~12 GB memory needed, 11.2 GB available'],
])('judges %s', (_, systemInfo, gib, status, tooltip) => {
  // `needing` undoes the estimate: for 15.9 GiB it takes 16281.6 MiB, subtracts 512 and divides by
  // 1.2, which gives a file of about 13141 MiB.
  expect(getModelFitBadge(needing(gib), systemInfo)).toMatchObject({ status, tooltip })
})

/**
 * With 16 GiB of ordinary memory, half is 8192 MiB and 85 % of that 6963. Less about 2384 for the
 * file and 512 on top, some 4067 MiB remain, or 28920 tokens at 147456 bytes each. That is the
 * figure expected where two chats of 20000 tokens do not both fit.
 */
const qwen4B = { fileSize: 2.5e9, bytesPerToken: 147_456, maxContextSize: 40_960 }
it.each([
  ['half of the ordinary memory', qwen4B, machine({ memory: 32 }), 32_768],
  ['less memory', qwen4B, machine({ memory: 14 }), 16_384],
  ['too little memory', qwen4B, machine({ memory: 8 }), 8192],
  ['a large card', qwen4B, machine({ memory: 8, vram: [24] }), 32_768],
  ['a model that reads little', { ...qwen4B, maxContextSize: 2048 }, machine({ memory: 32 }), 4096],
  ['a file that says nothing', { ...qwen4B, bytesPerToken: undefined }, machine({ memory: 32 }), 8192],
  ['a machine that nobody knows', qwen4B, null, 8192],
  ['a size of their own and room for a part of the second', qwen4B, machine({ memory: 16 }), 28_920, 20_000],
  ['a size of their own and no room for it', qwen4B, machine({ memory: 8 }), 20_000, 20_000],
])('gives two chats with %s the context that fits', (_, model, systemInfo, expected, ownSize?: number) => {
  // Rows without a fifth value pass undefined, which the default turns into 0: no size of the
  // user's own.
  expect(chooseContextSize(model, 2, systemInfo, ownSize)).toBe(expected)
})

it('says nothing of what it does not know', () => {
  expect([undefined, 0, -1].map(size => getModelFitBadge(size, mac))).toEqual([undefined, undefined, undefined])
  expect(getModelFitBadge(1, null)).toBeUndefined()
  // Sizes in the catalogue are decimal, so "2.5 GB" is 2.5e9 bytes, while the memory figures above
  // count in steps of 1024.
  expect(['2.5 GB', '815 MB', '', undefined].map(readStorage)).toEqual([2.5e9, 815e6, undefined, undefined])
})
