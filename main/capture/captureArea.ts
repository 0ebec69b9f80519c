import type { CaptureSource, ScreenCapture } from '#main/host/host.ts'
import type { DesktopArea, RequestHandlers } from '#main/shell/channelRegistry.ts'
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { CaptureDisplay, CaptureRequest, CaptureWindow } from '#shared/channels/capture.ts'
import { handleAll } from '#main/shell/channelRegistry.ts'
import { captureCanceled, getScreenshotCaptureErrorCode, isCaptureCanceledError, ScreenshotCaptureError } from './captureErrors.ts'
import { captureQuickRegion } from './quickRegion.ts'
import { getScreenCapturePermissionErrorCode, requestScreenCaptureSources, shouldOpenScreenCaptureSettings } from './screenPermission.ts'

const SCREEN_CAPTURE_SOURCE_REQUEST_TIMEOUT_MS = 5000

interface CaptureAreaOptions {
  screens: ScreenCapture
  isMac: boolean
  log: Pick<DesktopLogger, 'warn'>
}

/** Pictures of screens and windows, which users attach to chats. */
export function createCaptureArea({ screens, isMac, log }: CaptureAreaOptions): DesktopArea {
  let hasSuccessfulRequest = false
  let isPermissionRecoveryRequired = false
  let regionCapture: Promise<Uint8Array> | undefined

  async function openScreenCaptureSettings() {
    await screens.openAccessSettings().catch(error => log.warn('Failed to open macOS Screen Recording settings', (error as Error).message))
  }

  /** Whatever looks at the screen goes through here. */
  const withPermission = <T>(look: () => Promise<T>): Promise<T> => requestScreenCaptureSources({
    getSources: look,
    getMediaAccessStatus: screens.access,
    isMac,
    hasSuccessfulRequest,
    isPermissionRecoveryRequired,
    onPermissionFailure: () => isPermissionRecoveryRequired = true,
    onSuccessfulRequest() {
      hasSuccessfulRequest = true
      isPermissionRecoveryRequired = false
    },
    openScreenCaptureSettings,
    requestTimeoutMs: SCREEN_CAPTURE_SOURCE_REQUEST_TIMEOUT_MS,
  })

  async function ensureScreenCapturePermission() {
    const permission = { isMac, mediaAccessStatus: await screens.access() }
    const code = getScreenCapturePermissionErrorCode(permission)
    if (!code)
      return
    if (shouldOpenScreenCaptureSettings(permission))
      await openScreenCaptureSettings()
    throw new ScreenshotCaptureError({ code, message: `Screen capture permission is ${permission.mediaAccessStatus}` })
  }

  const getCaptureDisplays = () => withPermission(async (): Promise<CaptureDisplay[]> => {
    const sources = await screens.sources('screen')
    if (sources.length === 0)
      throw noSource('screen')
    // Only a picture tells the size in pixels, and whether there is one to be had.
    const images = await Promise.all(sources.map(source => source.capture()))
    if (images.every(({ width, height }) => !width || !height))
      throw emptyImage('Screen')
    return sources.map(({ id, label, isPrimary }, index) => ({
      id,
      label: label.trim() || `Display ${index + 1}`,
      width: Math.max(1, images[index]!.width),
      height: Math.max(1, images[index]!.height),
      isPrimary,
    }))
  })

  const getCaptureWindows = () => withPermission(async (): Promise<CaptureWindow[]> =>
    (await screens.sources('window')).map(({ id, label }, index) => ({ id, label: label.trim() || `Window ${index + 1}` })))

  const captureDisplay = (displayId?: string) => withPermission(async () => {
    const sources = await screens.sources('screen')
    const source = sources.find(({ id }) => id === displayId) ?? sources.find(({ isPrimary }) => isPrimary) ?? sources[0]
    if (!source)
      throw noSource('screen')
    return captureImage(source, 'Screen')
  })

  const captureWindow = (windowId?: string) => withPermission(async () => {
    const sources = await screens.sources('window')
    const source = windowId ? sources.find(({ id }) => id === windowId) : sources[0]
    if (!source)
      throw windowId ? new Error('Selected window is no longer available') : noSource('window')
    return captureImage(source, 'Window')
  })

  async function captureRegion(displayId?: string): Promise<Uint8Array> {
    const image = await captureDisplay(displayId)
    const region = await screens.chooseRegion(image)
    if (!region)
      throw captureCanceled()
    return (await image.crop(region)).toPng()
  }

  async function capture({ mode, displayId, windowId }: CaptureRequest): Promise<Uint8Array> {
    if (mode === 'quickRegion') {
      await ensureScreenCapturePermission()
      return captureQuickRegion({ isMac })
    }
    if (mode === 'interactive') {
      await ensureScreenCapturePermission()
      return regionCapture ??= captureRegion(displayId).finally(() => regionCapture = undefined)
    }
    return (await (mode === 'window' ? captureWindow(windowId) : captureDisplay(displayId))).toPng()
  }

  function fail(what: string, error: unknown) {
    log.warn(what, (error as Error).message)
    return { success: false, errorCode: getScreenshotCaptureErrorCode(error), error: (error as Error).message } as const
  }

  const handlers: RequestHandlers = {
    'desktop:listCaptureDisplays': () => getCaptureDisplays().then(
      displays => ({ success: true, displays }),
      error => ({ ...fail('Failed to list desktop capture displays', error), displays: [] }),
    ),
    'desktop:listCaptureWindows': () => getCaptureWindows().then(
      windows => ({ success: true, windows }),
      error => ({ ...fail('Failed to list desktop capture windows', error), windows: [] }),
    ),
    'desktop:captureScreenshot': async (request = {}) => {
      try {
        const png = await capture(request)
        if (png.length === 0)
          throw new Error('Failed to capture screenshot')
        return { success: true, dataUrl: `data:image/png;base64,${Buffer.from(png).toString('base64')}` }
      }
      catch (error) {
        const { errorCode, ...failure } = fail('Failed to capture desktop screenshot', error)
        return isCaptureCanceledError(error) ? { ...failure, canceled: true } : { ...failure, canceled: false, errorCode }
      }
    },
  }

  return {
    register: channels => handleAll(channels, handlers),
  }
}

function noSource(kind: 'screen' | 'window') {
  return new ScreenshotCaptureError({ code: 'no-screen-source', message: kind === 'screen' ? 'No screen source available' : 'No window source available' })
}
function emptyImage(kind: 'Screen' | 'Window') {
  return new ScreenshotCaptureError({ code: 'empty-thumbnail', message: `${kind} capture source did not provide an image` })
}

async function captureImage(source: CaptureSource, kind: 'Screen' | 'Window') {
  const image = await source.capture()
  if (!image.width || !image.height)
    throw emptyImage(kind)
  return image
}
