/** How long the program's end waits for stopped uploads to delete their records. */
const LAST_WORDS_MS = 3000

export type SignalOf = (itemId: string | undefined) => AbortSignal

/** The uploads to the team that are running. Each item can be stopped by its id, without the others. */
export function createRunningUploads() {
  const running = new Map<Map<string | undefined, AbortController>, Promise<unknown>>()

  return {
    async run<T>(itemIds: (string | undefined)[], gone: AbortSignal, work: (signalOf: SignalOf) => Promise<T>): Promise<T> {
      const stops = new Map(itemIds.map(id => [id, new AbortController()]))
      const signals = new Map([...stops].map(([id, stop]) => [id, AbortSignal.any([stop.signal, gone])]))
      const working = work(id => signals.get(id)!)
      running.set(stops, working)
      return working.finally(() => running.delete(stops))
    },
    cancel(itemId: string): void {
      for (const stops of running.keys())
        stops.get(itemId)?.abort()
    },
    async cancelAll(): Promise<void> {
      for (const stops of running.keys()) {
        for (const stop of stops.values())
          stop.abort()
      }
      if (running.size)
        await Promise.race([Promise.allSettled(running.values()), new Promise(resolve => setTimeout(resolve, LAST_WORDS_MS))])
    },
  }
}
