/*
 * Lists screens or windows as sources that take their picture only when asked, and handles the
 * macOS permission this needs. Listing first reads the permission and stops if it is denied; other
 * systems skip that question. The library's images are wrapped so that callers see only the host's
 * own type.
 */
import type { Image } from 'node-screenshots'
import type { CaptureSource, ScreenAccess, ScreenImage } from './host.ts'
import { runCommand, startDetached } from './runCommand.ts'

/** The second question makes the system ask the user, once. */
const ACCESS_SCRIPT = `
  for (const name of ['CGPreflightScreenCaptureAccess', 'CGRequestScreenCaptureAccess'])
    ObjC.bindFunction(name, ['bool', []])
  $.CGPreflightScreenCaptureAccess() || $.CGRequestScreenCaptureAccess()`
const ACCESS_SETTINGS = 'x-apple.systempreferences:com.apple.preference.security?Privacy_ScreenCapture'

function toScreenImage(image: Image): ScreenImage {
  return {
    width: image.width,
    height: image.height,
    toPng: () => image.toPng(),
    toJpeg: () => image.toJpeg(),
    // The crop is wrapped again, so it offers the same methods as the full picture.
    crop: async ({ x, y, width, height }) => toScreenImage(await image.crop(x, y, width, height)),
  }
}

export async function listCaptureSources(kind: 'screen' | 'window', platform: string = process.platform): Promise<CaptureSource[]> {
  // Without permission macOS gives pictures of the desktop without any window.
  if (await readScreenAccess(platform) === 'denied')
    throw new Error('macOS does not let the program see the screen')
  // Loaded only here, after the permission check: a denied listing never needs the native module.
  const { Monitor, Window } = await import('node-screenshots')
  const capture = (source: { captureImage: () => Promise<Image> }) => async () => toScreenImage(await source.captureImage())
  if (kind === 'window')
    return Window.all().map(window => ({ id: String(window.id()), label: window.title() || window.appName(), isPrimary: false, capture: capture(window) }))
  const screens = Monitor.all()
  // If no screen calls itself primary, the first one takes that role; with no screens the list is
  // simply empty.
  const primary = screens.find(screen => screen.isPrimary()) ?? screens[0]
  return screens.map(screen => ({ id: String(screen.id()), label: screen.name(), isPrimary: screen === primary, capture: capture(screen) }))
}

export async function readScreenAccess(platform: string = process.platform): Promise<ScreenAccess | undefined> {
  if (platform !== 'darwin')
    return undefined
  const { output } = await runCommand('osascript', ['-l', 'JavaScript', '-e', ACCESS_SCRIPT])
  const answers: Record<string, ScreenAccess> = { true: 'granted', false: 'denied' }
  // The output "false\n" gives 'denied'. Anything unexpected, such as the empty output of a failed
  // script, gives 'unknown', which doesn't stop a listing.
  return answers[output.trim()] ?? 'unknown'
}

export const openScreenAccessSettings = (): Promise<void> => startDetached('open', [ACCESS_SETTINGS])
