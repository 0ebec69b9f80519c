import type { HalyxIpcResult } from '#shared/channels/pairing.ts'

/** A failure whose code the page has words for. */
export class HalyxServiceError extends Error {
  override readonly name = 'HalyxServiceError'
  readonly code: string
  /** The status of the server's answer that caused the error. */
  readonly status?: number

  constructor(code: string, message: string, { status, cause }: { status?: number, cause?: unknown } = {}) {
    super(message, { cause })
    this.code = code
    this.status = status
  }
}

/** The page gets the failure's code, which would not come along with what a channel throws. */
export async function asHalyxIpcResult<T>(work: () => T | Promise<T>): Promise<HalyxIpcResult<T>> {
  try {
    return { ok: true, value: await work() }
  }
  catch (error) {
    const { message } = error as Error
    if (!(error instanceof HalyxServiceError))
      return { ok: false, error: { code: 'HALYX_INTERNAL_ERROR', message } }
    const { code, status } = error
    return { ok: false, error: { code, message, ...status === undefined ? {} : { status } } }
  }
}
