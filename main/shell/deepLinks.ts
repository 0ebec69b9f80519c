type Listener = (address: string) => void

const SCHEME = 'vorn:'

/** Addresses of the program's own scheme, however the system hands them over. */
export function createDeepLinks() {
  const listeners = new Set<Listener>()
  // A link may have started the program, before anyone listens.
  let waiting: string[] = []

  function open(address: string) {
    if (URL.parse(address)?.protocol !== SCHEME)
      return
    if (listeners.size === 0)
      waiting.push(address)
    for (const listener of listeners)
      listener(address)
  }

  return {
    open,
    /** Windows and Linux start the program anew for each link and pass it as an argument. */
    openFromArguments: (args: string[]) => args.forEach(open),
    onOpen(listener: Listener) {
      listeners.add(listener)
      const missed = waiting
      waiting = []
      missed.forEach(listener)
    },
  }
}

export type DeepLinks = ReturnType<typeof createDeepLinks>
