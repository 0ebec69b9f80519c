/*
 * Fetches the description of the machine from the desktop process and keeps it with its loading
 * state for the screens. A successful load is final, while a failed one leaves isLoaded false, so
 * that a later call asks again. Failures do not reach the caller as exceptions but as text in
 * error.
 */
import type { SystemInfo } from '#shared/channels/systemInfo.ts'
import { defineStore } from 'pinia'
import { ref } from 'vue'
import { SYSTEM_INFO_IPC_CHANNELS } from '#shared/channels/systemInfo.ts'
import { shareRun } from '#shared/shareRun.ts'
import { isRunningAsApp, requireDesktopApi } from '../desktop.ts'

const FAILED = 'Failed to load system info'

/** The machine as the desktop process describes it, asked for once. */
export const useSystemInfoStore = defineStore('systemInfoStore', () => {
  const systemInfo = ref<SystemInfo | null>(null)
  const isLoading = ref(false)
  const isLoaded = ref(false)
  const error = ref<string | null>(null)

  async function load(): Promise<void> {
    if (isLoaded.value)
      return
    if (!isRunningAsApp) {
      error.value = 'System info only available in desktop app'
      return
    }
    isLoading.value = true
    error.value = null
    try {
      const { status, data } = await requireDesktopApi().get(SYSTEM_INFO_IPC_CHANNELS.GET_SYSTEM_INFO)
      // Thrown into the catch below, so that a bad answer and a failed request end the same way.
      if (status !== 200 || !data)
        throw new Error(FAILED)
      systemInfo.value = data
      isLoaded.value = true
    }
    catch (thrown) {
      error.value = thrown instanceof Error ? thrown.message : FAILED
    }
    finally {
      isLoading.value = false
    }
  }

  return { systemInfo, isLoading, isLoaded, error, loadSystemInfo: shareRun(load) }
})
