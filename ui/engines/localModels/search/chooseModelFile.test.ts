/*
 * Checks which file is suggested for machines with different memory, by the label of the file or
 * undefined where none fits.
 */
import type { SystemInfo } from '#shared/channels/systemInfo.ts'
import { expect, it } from 'vitest'
import { chooseModelFile } from './chooseModelFile.ts'

const GIB = 1024 ** 3
/**
 * Listed from small to large, as the choice takes the last file that runs fast.
 */
const files = [['Q2_K', 3], ['Q4_K_M', 5], ['Q6_K', 7], ['BF16', 40]].map(([label, size]) => ({ path: `m-${label}.gguf`, label: String(label), size: Number(size) * GIB }))
const machine = (memory: number, vram: number) => ({ platform: 'linux', architecture: 'x64', totalMemory: memory * GIB, availableMemory: 0, gpuInfo: { hasGpu: vram > 0, gpus: [{ vram: vram * GIB }] } }) as SystemInfo

// With 10 GiB of video memory the 7 GiB file still runs fast and the 40 GiB one does not, hence
// Q6_K.
it.each([
  ['the largest that runs fast', machine(16, 10), 'Q6_K'],
  ['the usual one where none is fast', machine(16, 0), 'Q4_K_M'],
  ['nothing where that is too large', machine(7, 0), undefined],
  ['the usual one on an unknown machine', null, 'Q4_K_M'],
  ['the only one there is', machine(16, 0), 'Q6_K', files.slice(2, 3)],
  ['nothing where the only one is too large', machine(16, 0), undefined, files.slice(3)],
] as const)('chooses %s', (_, systemInfo, label, offered = files) => expect(chooseModelFile([...offered], systemInfo)?.label).toBe(label))
