import { useLocalStorage } from '@vueuse/core'
import { defineStore } from 'pinia'

/** `problem` says why it has ended without its model. It stays until the user tries again or closes it: nobody else deletes what has arrived. */
export type BegunInstall<Request> = Request & { problem?: string }

/**
 * What an engine was asked for and has not ended, by its download's key. A page that is loaded anew needs the same
 * request to join a download, and nobody tells it of one that is paused or has ended meanwhile.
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
      remember: (key: string, request: Request, problem?: string) => void (requests.value = { ...requests.value as Record<string, BegunInstall<Request>>, [key]: { ...request, problem } }),
      forget,
    }
  })
}
