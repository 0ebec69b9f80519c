import type { SystemInfo } from '#shared/channels/systemInfo.ts'
import type { GGUFModelFacts } from '#shared/engines/llamaCpp.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatByteSize, formatNumber } from '#ui/core/i18n/languageFormats.ts'

export type LocalModelFitStatus = 'full-gpu' | 'partial-gpu' | 'cpu-possible' | 'too-large'

/** Where this machine would keep a model: in the memory that its processor and graphics share, in that of its graphics cards, or in the ordinary one. */
type MachineKind = 'unified' | 'gpu' | 'cpu'

/** Memory is in MiB. */
interface ModelMemoryFit {
  kind: MachineKind
  fitStatus: LocalModelFitStatus
  memoryRequiredMiB: number
  memoryAvailableMiB: number
  ramAvailableMiB: number
}

/** Whether this machine can run a model, in few words and with the figures behind them. */
export interface ModelFitBadge { status: LocalModelFitStatus, verdict: string, tooltip: string }

const MIB = 1024 ** 2
/** Beside its weights a model keeps the conversation in memory. */
const SHARE_OF_WEIGHTS = 1.2
const OVERHEAD_MIB = 512
/** Left to the system and to what else runs. */
const RESERVED_RAM_MIB = 2048

function deriveMachineMemory({ platform, architecture, totalMemory, gpuInfo }: SystemInfo): { kind: MachineKind, memoryMiB: number } {
  if (platform === 'darwin' && architecture === 'arm64')
    return { kind: 'unified', memoryMiB: totalMemory / MIB * 0.7 }
  const vram = gpuInfo.hasGpu ? gpuInfo.gpus.reduce((sum, gpu) => sum + gpu.vram, 0) : 0
  return vram > 0 ? { kind: 'gpu', memoryMiB: vram / MIB } : { kind: 'cpu', memoryMiB: totalMemory / MIB * 0.5 }
}

function statusOf(required: number, kind: MachineKind, memory: number, ram: number): LocalModelFitStatus {
  if (kind !== 'cpu' && required <= memory)
    return 'full-gpu'
  if (kind === 'gpu' && required <= memory * 2)
    return 'partial-gpu'
  return required <= (kind === 'unified' ? ram * 0.85 : ram) ? 'cpu-possible' : 'too-large'
}

/** A rule of thumb by the size of the model's file alone. */
function estimateModelMemoryFit(fileSizeBytes: number | undefined, systemInfo: SystemInfo): ModelMemoryFit | undefined {
  if (!fileSizeBytes || fileSizeBytes < 0)
    return undefined
  const { kind, memoryMiB } = deriveMachineMemory(systemInfo)
  const memoryRequiredMiB = fileSizeBytes / MIB * SHARE_OF_WEIGHTS + OVERHEAD_MIB
  const ramAvailableMiB = Math.max(0, systemInfo.totalMemory / MIB - RESERVED_RAM_MIB)
  return { kind, memoryRequiredMiB, memoryAvailableMiB: memoryMiB, ramAvailableMiB, fitStatus: statusOf(memoryRequiredMiB, kind, memoryMiB, ramAvailableMiB) }
}

/** In tokens, for all chats that a server of llama.cpp answers at the same time. */
const CONTEXT_SIZES = [32_768, 16_384]
const LEAST_CONTEXT_SIZE = 8192
const USABLE_SHARE = 0.85

/**
 * As much context as there is room for beside the model, and no more than it can read. Where the user has set a size, each chat gets that as far as
 * there is room, and all together no less.
 */
export function chooseContextSize(
  model: Pick<GGUFModelFacts, 'fileSize' | 'maxContextSize' | 'bytesPerToken'> | undefined,
  chats: number,
  systemInfo: SystemInfo | null,
  ownSize = 0,
): number {
  if (!model?.bytesPerToken || !systemInfo)
    return ownSize || LEAST_CONTEXT_SIZE
  const { fileSize, maxContextSize, bytesPerToken } = model
  const roomMiB = deriveMachineMemory(systemInfo).memoryMiB * USABLE_SHARE - fileSize / MIB - OVERHEAD_MIB
  const room = Math.floor(roomMiB * MIB / bytesPerToken)
  if (ownSize)
    return Math.max(ownSize, Math.min(ownSize * chats, room, maxContextSize * chats))
  return Math.min(CONTEXT_SIZES.find(size => size <= room) ?? LEAST_CONTEXT_SIZE, maxContextSize * chats)
}

const VERDICTS: Record<MachineKind, Partial<Record<LocalModelFitStatus, string>>> = {
  cpu: { 'cpu-possible': 'onCpu', 'too-large': 'tooLarge' },
  unified: { 'full-gpu': 'fastOnMac', 'cpu-possible': 'slowOnMac', 'too-large': 'tooLargeForMac' },
  gpu: { 'full-gpu': 'fastOnGpu', 'partial-gpu': 'slowOnGpu', 'cpu-possible': 'slowOnCpu', 'too-large': 'tooLarge' },
}
const FIGURES: Record<MachineKind, string> = { cpu: 'ram', unified: 'memory', gpu: 'vram' }

const toGB = (mib: number): string => formatNumber(mib / 1024, { maximumFractionDigits: 1 })

function describeModelMemoryFit({ kind, fitStatus, memoryRequiredMiB, memoryAvailableMiB, ramAvailableMiB }: ModelMemoryFit): Omit<ModelFitBadge, 'status'> {
  const verdict = t(`modelHub.localModels.fit.${VERDICTS[kind][fitStatus]}`)
  const figures = t(`modelHub.localModels.fit.${FIGURES[kind]}`, {
    needed: toGB(memoryRequiredMiB),
    available: toGB(kind === 'cpu' ? ramAvailableMiB : memoryAvailableMiB),
  })
  return { verdict, tooltip: `${verdict} · ${figures}` }
}

const UNITS: Record<string, number> = { MB: 1e6, GB: 1e9, TB: 1e12 }

/** The catalogue writes sizes as text, such as "2.5 GB". */
export function readStorage(storage: string | undefined): number | undefined {
  const [, amount, unit] = /^([\d.]+) ([MGT]B)$/.exec(storage ?? '') ?? []
  return unit ? Number(amount) * UNITS[unit]! : undefined
}

/** "815 MB" and "2.5 GB", in the program's language. */
export const formatModelSize = (bytes: number): string => formatByteSize(bytes, bytes < 1e9 ? 0 : 1)

/** Nothing while the size or the machine is unknown. */
export function getModelFitBadge(size: number | undefined, systemInfo: SystemInfo | null): ModelFitBadge | undefined {
  const fit = systemInfo ? estimateModelMemoryFit(size, systemInfo) : undefined
  return fit && { status: fit.fitStatus, ...describeModelMemoryFit(fit) }
}
