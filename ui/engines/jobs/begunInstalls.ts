import { useLocalStorage } from '@vueuse/core'
import { defineStore } from 'pinia'

/** `problem` says why the installation has ended without its model. It stays until the user tries again or closes it: nobody else deletes what has arrived. */
export type BegunInstall<Request> = Request & { problem?: string }

/**
 * Installations that an engine has begun and not ended, by the key of their download. A reloaded page needs
 * the same request to join a download, and no event tells it of one that was paused or has ended meanwhile.
 */
export function defineBegunInstalls<Request>(engine: string) {
  return defineStore(`begunInstalls.${engine}`, () => {
    const requests = useLocalStorage<Record<string, BegunInstall<Request>>>(`${engine}.begunInstalls`, {})

    function forget(key: string): void {
      const { [key]: _, ...others } = requests.value as Record<string, BegunInstall<Request>>
      requests.value = others
    }

    return {
      requests,
      remember: (key: string, request: Request, problem?: string) =>
        void (requests.value = { ...requests.value as Record<string, BegunInstall<Request>>, [key]: { ...request, problem } }),
      forget,
    }
  })
}
