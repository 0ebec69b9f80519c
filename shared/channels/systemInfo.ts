/*
 * Declares the requests that report the machine's hardware and memory, along with those for the
 * log file and a message that shows a path in the file manager.
 */
import type { IpcStatusResult } from './statusResult.ts'

export const SYSTEM_INFO_IPC_CHANNELS = {
  GET_SYSTEM_INFO: 'systemInfo:getSystemInfo',
  GET_AVAILABLE_MEMORY: 'systemInfo:getAvailableMemory',
} as const

/** Sizes are in bytes. */
export interface Gpu { name: string, vendor: string, vram: number, vramDynamic: boolean }

export interface GpuInfo {
  hasGpu: boolean
  /** The graphics card with the most memory. */
  gpuName?: string
  /**
   * Optional like `gpuName`, whereas `gpus` is always present, so a machine without a card needs
   * an empty list.
   */
  vramSize?: number
  gpus: Gpu[]
}

export interface SystemInfo {
  architecture: string
  platform: string
  totalMemory: number
  availableMemory: number
  gpuInfo: GpuInfo
}

export interface SystemRequests {
  [SYSTEM_INFO_IPC_CHANNELS.GET_SYSTEM_INFO]: () => IpcStatusResult<SystemInfo>
  /**
   * Gives just the one figure, without the rest of SystemInfo.
   */
  [SYSTEM_INFO_IPC_CHANNELS.GET_AVAILABLE_MEMORY]: () => IpcStatusResult<{ availableMemory: number }>
  readLogFile: () => { success: boolean, content?: string, error?: string }
  clearLogFile: () => { success: boolean, error?: string }
}

export interface SystemMessages {
  showInNativeFileManager: (path: string) => void
}
