import type { Caller } from './channelRegistry.ts'

/** Work that the page may call off by the id that it gave. It also ends when the page goes. */
export function createStoppableRequests() {
  const running = new Map<string, AbortController>()

  return {
    async run<T>(caller: Caller, requestId: string | undefined, work: (signal: AbortSignal) => Promise<T>): Promise<T> {
      const id = requestId ?? crypto.randomUUID()
      const controller = new AbortController()
      running.set(id, controller)
      try {
        return await work(AbortSignal.any([controller.signal, caller.gone]))
      }
      finally {
        running.delete(id)
      }
    },
    stop: (requestId: string) => running.get(requestId)?.abort(),
    stopAll: () => running.forEach(controller => controller.abort()),
  }
}
