/** A dead line must not hold for long what waits for it. */
const SILENCE_LIMIT_MS = 60_000

interface Transfer {
  signal: AbortSignal
  onProgress?: (percent: number) => void
}

/** Runs a transfer, and ends it when nothing comes any more. */
export async function whileHeard({ signal, onProgress }: Transfer, transfer: (heard: Required<Transfer>) => Promise<void>): Promise<void> {
  const silence = new AbortController()
  const timer = setTimeout(() => silence.abort(new DOMException('Nothing comes any more', 'TimeoutError')), SILENCE_LIMIT_MS)
  try {
    await transfer({
      signal: AbortSignal.any([signal, silence.signal]),
      onProgress(percent) {
        timer.refresh()
        onProgress?.(percent)
      },
    })
  }
  catch (error) {
    throw silence.signal.aborted ? silence.signal.reason : error
  }
  finally {
    clearTimeout(timer)
  }
}
