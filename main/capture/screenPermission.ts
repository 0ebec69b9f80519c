/*
 * Decides whether a failed or hanging request for screen sources is a matter of permission, and
 * turns such cases into one coded error. The request first reads the permission status, then
 * either refuses at once or races the sources against a timer. The caller keeps the state between
 * requests: it passes in two flags and learns of changes through the two callbacks.
 */
import type { CaptureErrorCode } from '#shared/channels/capture.ts'
import { getScreenshotCaptureErrorCode, ScreenshotCaptureError } from './captureErrors.ts'

/** macOS knows "granted", "denied", "restricted" and "not-determined"; other systems give no status. */
interface ScreenPermission { isMac: boolean, mediaAccessStatus?: string }

interface SourceRequest<T> {
  getSources: () => Promise<T>
  getMediaAccessStatus: () => Promise<string | undefined>
  isMac: boolean
  hasSuccessfulRequest: boolean
  isPermissionRecoveryRequired: boolean
  onPermissionFailure: () => void
  onSuccessfulRequest: () => void
  openScreenCaptureSettings: () => Promise<void>
  requestTimeoutMs: number
}

const RESTART = 'Screen capture permission change requires an app restart'

const denied = (message: string) => new ScreenshotCaptureError({ code: 'permission-denied', message })

/**
 * An undefined status becomes an empty string, which matches nothing, so an unknown status never
 * blocks a request beforehand.
 */
export function getScreenCapturePermissionErrorCode({ isMac, mediaAccessStatus }: ScreenPermission): CaptureErrorCode | undefined {
  return isMac && ['denied', 'restricted'].includes(mediaAccessStatus ?? '') ? 'permission-denied' : undefined
}

export const shouldOpenScreenCaptureSettings = ({ isMac, mediaAccessStatus }: ScreenPermission): boolean => isMac && mediaAccessStatus === 'denied'

/**
 * Only the general code is reinterpreted; a more specific one stays. On macOS a plain Error with
 * status "not-determined" becomes "permission-denied", while with "granted" it remains
 * "capture-failed".
 */
function getScreenCaptureSourceErrorCode(error: unknown, permission: ScreenPermission): CaptureErrorCode {
  const code = getScreenshotCaptureErrorCode(error)
  const mayLackPermission = permission.isMac && ['not-determined', 'denied', 'restricted'].includes(permission.mediaAccessStatus ?? '')
  return code === 'capture-failed' && mayLackPermission ? 'permission-denied' : code
}

/**
 * Asks the system for pictures of screens. A right that the user grants or withdraws counts only after
 * a restart of the program, so after a first refusal nothing is asked any more.
 */
export async function requestScreenCaptureSources<T>(request: SourceRequest<T>): Promise<T> {
  const { isMac, hasSuccessfulRequest, isPermissionRecoveryRequired, openScreenCaptureSettings } = request
  const mediaAccessStatus = await request.getMediaAccessStatus()
  const permission = { isMac, mediaAccessStatus }
  // A refused status stops the request early only after an earlier success. Without one, the
  // sources are still asked for.
  if (isPermissionRecoveryRequired || (hasSuccessfulRequest && getScreenCapturePermissionErrorCode(permission))) {
    request.onPermissionFailure()
    if (shouldOpenScreenCaptureSettings(permission) || (isMac && isPermissionRecoveryRequired))
      await openScreenCaptureSettings()
    throw denied(isPermissionRecoveryRequired ? RESTART : `Screen capture permission is ${mediaAccessStatus}`)
  }

  let timer: NodeJS.Timeout | undefined
  let hasTimedOut = false
  // Without the timer this promise stays pending forever, so the race then depends on the sources
  // alone.
  const timeOut = new Promise<never>((_, reject) => {
    // After a change of the permission macOS hangs instead of refusing.
    if (isMac && hasSuccessfulRequest) {
      timer = setTimeout(() => {
        hasTimedOut = true
        reject(denied(RESTART))
      }, request.requestTimeoutMs)
    }
  })
  try {
    const sources = await Promise.race([request.getSources(), timeOut])
    request.onSuccessfulRequest()
    return sources
  }
  catch (error) {
    if (getScreenCaptureSourceErrorCode(error, permission) !== 'permission-denied')
      throw error
    request.onPermissionFailure()
    // The status is read again because it may have changed while the request ran.
    if (hasTimedOut || shouldOpenScreenCaptureSettings({ isMac, mediaAccessStatus: await request.getMediaAccessStatus() }))
      await openScreenCaptureSettings()
    throw denied('Screen capture permission is required')
  }
  finally {
    clearTimeout(timer)
  }
}
