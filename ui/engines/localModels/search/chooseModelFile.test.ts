import type { SystemInfo } from '#shared/channels/systemInfo.ts'
import { expect, it } from 'vitest'
import { chooseModelFile } from './chooseModelFile.ts'

const GIB = 1024 ** 3
const files = [['Q2_K', 3], ['Q4_K_M', 5], ['Q6_K', 7], ['BF16', 40]].map(([label, size]) => ({ path: `m-${label}.gguf`, label: String(label), size: Number(size) * GIB }))
const machine = (memory: number, vram: number) => ({ platform: 'linux', architecture: 'x64', totalMemory: memory * GIB, availableMemory: 0, gpuInfo: { hasGpu: vram > 0, gpus: [{ vram: vram * GIB }] } }) as SystemInfo

it.each([
  ['the largest that runs fast', machine(16, 10), 'Q6_K'],
  ['the usual one where none is fast', machine(16, 0), 'Q4_K_M'],
  ['nothing where that is too large', machine(7, 0), undefined],
  ['the usual one on an unknown machine', null, 'Q4_K_M'],
])('chooses %s', (_, systemInfo, label) => expect(chooseModelFile(files, systemInfo)?.label).toBe(label))
