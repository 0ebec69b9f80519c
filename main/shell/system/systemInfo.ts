/*
 * Gathers processor, memory and graphics facts into one answer. Memory is read at each call, while
 * the graphics part comes through `detectGpuInfo`. The list of graphics processors is sorted by
 * memory, and its first entry stands for the whole machine.
 */
import type { Gpu, GpuInfo, SystemInfo } from '#shared/channels/systemInfo.ts'
import { freemem, totalmem } from 'node:os'
import { once } from '#shared/once.ts'

const MIB = 1024 * 1024
const GIB = 1024 * MIB

interface GraphicsController { vendor?: string, model?: string, vram?: number | null, vramDynamic?: boolean }

/** The graphics processors that matter for models: those of the known makers, and any with memory enough. */
export function listGpus(controllers: GraphicsController[]): Gpu[] {
  // Controllers give their memory in MiB. From an unknown maker 1024 is just enough and 512 is
  // not; a known maker passes even with null, which counts as 0.
  return controllers
    .filter(({ vendor = '', model, vram }) => model && (/nvidia|amd|\bati\b/i.test(vendor) || (vram ?? 0) * MIB >= GIB))
    .map(({ vendor, model, vram, vramDynamic }) => ({ name: model!, vendor: vendor || 'Unknown', vram: (vram ?? 0) * MIB, vramDynamic: vramDynamic ?? false }))
    .sort((a, b) => b.vram - a.vram)
}

async function readGpuInfo(): Promise<GpuInfo> {
  if (process.platform === 'darwin' && process.arch === 'arm64') {
    const name = 'Apple Silicon (Unified Memory)'
    return { hasGpu: true, gpuName: name, vramSize: totalmem(), gpus: [{ name, vendor: 'Apple', vram: totalmem(), vramDynamic: true }] }
  }
  const { graphics } = await import('systeminformation')
  // A failing `graphics` call counts as an empty list: `hasGpu` is false, and name and size stay
  // undefined.
  const gpus = await graphics().then(({ controllers }) => listGpus(controllers), () => [])
  return { hasGpu: gpus.length > 0, gpuName: gpus[0]?.name, vramSize: gpus[0]?.vram, gpus }
}

const detectGpuInfo = once(readGpuInfo)

export async function getSystemInfo(): Promise<{ status: number, data: SystemInfo }> {
  return {
    status: 200,
    data: { architecture: process.arch, platform: process.platform, totalMemory: totalmem(), availableMemory: freemem(), gpuInfo: await detectGpuInfo() },
  }
}
