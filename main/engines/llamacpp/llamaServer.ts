const HEALTH_TIMEOUT_MS = 2000
/** The server gives a model ten seconds to end. */
const RELOAD_TIMEOUT_MS = 30_000

/** What the program asks the running server for; it is on this machine. */
export function llamaServer(port: number) {
  const ask = (path: string, timeoutMs: number, init: RequestInit = {}) =>
    fetch(`http://127.0.0.1:${port}${path}`, { ...init, signal: AbortSignal.timeout(timeoutMs) })

  async function askFor<T>(path: string): Promise<T | undefined> {
    const response = await ask(path, HEALTH_TIMEOUT_MS)
    return response.ok ? await response.json() as T : undefined
  }

  async function isWell({ ifSilent }: { ifSilent: boolean }): Promise<boolean> {
    try {
      const response = await ask('/health', HEALTH_TIMEOUT_MS)
      await response.body?.cancel()
      return response.ok
    }
    catch (error) {
      return ifSilent && (error as Error).name === 'TimeoutError'
    }
  }

  return {
    isHealthy: () => isWell({ ifSilent: false }),
    /** For a server that has started: it may be too busy to answer in time. */
    isThere: () => isWell({ ifSilent: true }),

    /**
     * Which of these models are at work. Only loaded ones are asked: a question would load or wake the
     * others. A server that does not answer is reading a long prompt, and counts as busy.
     */
    async findBusyModels(ids: string[]): Promise<Set<string>> {
      const listed = await askFor<{ data: { id: string, status?: { value: string } }[] }>('/v1/models').catch(() => undefined)
      if (!listed)
        return new Set(ids)
      const busy = await Promise.all(listed.data.filter(({ id }) => ids.includes(id)).map(async ({ id, status }) => {
        if (status?.value !== 'loaded')
          return status?.value === 'loading' ? [id] : []
        const slots = await askFor<{ is_processing: boolean }[]>(`/slots?model=${encodeURIComponent(id)}&autoload=false`).catch(() => [{ is_processing: true }])
        return slots?.some(slot => slot.is_processing) ? [id] : []
      }))
      return new Set(busy.flat())
    },

    /** Makes the server read its preset again. Unchanged models go on. */
    async reload(): Promise<void> {
      const response = await ask('/models?reload=1', RELOAD_TIMEOUT_MS)
      const text = await response.text()
      if (!response.ok)
        throw new Error(`LLaMA.cpp could not read its models again: ${text}`)
    },

    /** Unloads a model, so that its next use reads the changed files. Refused when the model is not loaded. */
    async unload(model: string): Promise<void> {
      const response = await ask('/models/unload', RELOAD_TIMEOUT_MS, { method: 'POST', body: JSON.stringify({ model }) })
      await response.body?.cancel()
    },
  }
}
