import type { LlamaCppInstall } from './llamaCppModelsStore.ts'
import { useLocalStorage } from '@vueuse/core'
import { defineStore } from 'pinia'

/**
 * What was asked for and has not ended, by its download's key. A page that is loaded anew needs the same request
 * to join a download, and nobody tells it of one that is paused or has ended meanwhile.
 */
export const useBegunInstallsStore = defineStore('begunLlamaCppInstalls', () => {
  const requests = useLocalStorage<Record<string, LlamaCppInstall>>('llamaCpp.begunInstalls', {})

  function forget(key: string): void {
    const { [key]: _, ...others } = requests.value
    requests.value = others
  }

  return {
    requests,
    remember: (key: string, request: LlamaCppInstall) => void (requests.value = { ...requests.value, [key]: request }),
    forget,
  }
})
