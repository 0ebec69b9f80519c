import type { Caller } from './channelRegistry.ts'

/** Work that the page may call off by the id that it gave. It also ends when the page goes. */
export function createStoppableRequests() {
  const running = new Map<string, AbortController>()

  return {
    async run<T>({ gone }: Caller, requestId: string | undefined, work: (signal: AbortSignal) => Promise<T>): Promise<T> {
      gone.throwIfAborted()
      const id = requestId ?? crypto.randomUUID()
      const controller = new AbortController()
      running.set(id, controller)
      // A signal made of both would stay in memory, with all who ever listened to it, until the page goes.
      const end = () => controller.abort(gone.reason)
      gone.addEventListener('abort', end)
      try {
        return await work(controller.signal)
      }
      finally {
        gone.removeEventListener('abort', end)
        running.delete(id)
      }
    },
    stop: (requestId: string) => running.get(requestId)?.abort(),
    stopAll: () => running.forEach(controller => controller.abort()),
  }
}
