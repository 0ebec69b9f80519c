import type { Image } from 'node-screenshots'
import type { CaptureSource, ScreenAccess, ScreenImage } from './host.ts'
import { runCommand, startDetached } from './runCommand.ts'

const ACCESS_SCRIPT = 'ObjC.bindFunction("CGPreflightScreenCaptureAccess", ["bool", []]); $.CGPreflightScreenCaptureAccess()'
const ACCESS_SETTINGS = 'x-apple.systempreferences:com.apple.preference.security?Privacy_ScreenCapture'

function toScreenImage(image: Image): ScreenImage {
  return {
    width: image.width,
    height: image.height,
    toPng: () => image.toPng(),
    toJpeg: () => image.toJpeg(),
    crop: async ({ x, y, width, height }) => toScreenImage(await image.crop(x, y, width, height)),
  }
}

export async function listCaptureSources(kind: 'screen' | 'window'): Promise<CaptureSource[]> {
  const { Monitor, Window } = await import('node-screenshots')
  const capture = (source: { captureImage: () => Promise<Image> }) => async () => toScreenImage(await source.captureImage())
  if (kind === 'window')
    return Window.all().map(window => ({ id: String(window.id()), label: window.title() || window.appName(), isPrimary: false, capture: capture(window) }))
  const screens = Monitor.all()
  const primary = screens.find(screen => screen.isPrimary()) ?? screens[0]
  return screens.map(screen => ({ id: String(screen.id()), label: screen.name(), isPrimary: screen === primary, capture: capture(screen) }))
}

let wasRefused = false

/** macOS says only whether we may; the first refusal can mean that it has not asked the user yet. */
export async function readScreenAccess(): Promise<ScreenAccess | undefined> {
  if (process.platform !== 'darwin')
    return undefined
  const { output } = await runCommand('osascript', ['-l', 'JavaScript', '-e', ACCESS_SCRIPT])
  const answer = output.trim()
  if (answer !== 'false')
    return answer === 'true' ? 'granted' : 'unknown'
  const access = wasRefused ? 'denied' : 'not-determined'
  wasRefused = true
  return access
}

export const openScreenAccessSettings = (): Promise<void> => startDetached('open', [ACCESS_SETTINGS])
