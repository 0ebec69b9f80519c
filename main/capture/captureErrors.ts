/*
 * Gives capture failures a code that callers can read from an unknown error, and marks a
 * cancelation by its message alone, so a wrapped or reworded error no longer counts as one.
 */
import type { CaptureErrorCode } from '#shared/channels/capture.ts'

export class ScreenshotCaptureError extends Error {
  readonly code: CaptureErrorCode

  constructor({ code, message }: { code: CaptureErrorCode, message: string }) {
    super(message)
    this.name = 'ScreenshotCaptureError'
    this.code = code
  }
}

export const getScreenshotCaptureErrorCode = (error: unknown): CaptureErrorCode => error instanceof ScreenshotCaptureError ? error.code : 'capture-failed'

const CANCELED = 'Screenshot capture canceled'

export const captureCanceled = () => new Error(CANCELED)
export const isCaptureCanceledError = (error: unknown): boolean => (error as Error)?.message === CANCELED
