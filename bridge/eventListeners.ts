type Listener = (event: unknown, payload: unknown) => void

/** Listeners by channel, called in the order in which they were last added. */
export function createEventListeners() {
  const channels = new Map<string, Set<Listener>>()
  return {
    add(channel: string, listener: Listener) {
      const listeners = channels.get(channel) ?? new Set()
      channels.set(channel, listeners)
      listeners.delete(listener)
      listeners.add(listener)
    },
    remove(channel: string, listener?: Listener) {
      if (listener)
        channels.get(channel)?.delete(listener)
      else
        channels.delete(channel)
    },
    emit(channel: string, payload: unknown) {
      const event = { channel }
      for (const listener of [...channels.get(channel) ?? []]) {
        try {
          listener(event, payload)
        }
        catch (error) {
          // One listener's fault must not keep the event from the others.
          reportError(error)
        }
      }
    },
  }
}
