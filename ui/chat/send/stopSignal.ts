/** What Stop ends: all that a split has done since it was last free. */
export function createStopSignal(isFree: () => boolean) {
  let stopper = new AbortController()
  return {
    current(): AbortSignal {
      if (stopper.signal.aborted && isFree())
        stopper = new AbortController()
      return stopper.signal
    },
    stop: () => stopper.abort(),
  }
}
