/*
 * Builds the file name of a screenshot from its target and time, and turns the data URL of the
 * picture into a `File` of that name.
 */
import type { CaptureDisplay, CaptureRequest, CaptureWindow } from '#shared/channels/capture.ts'

interface CaptureTargets { displays: readonly CaptureDisplay[], windows: readonly CaptureWindow[] }

function labelOfTarget({ mode, displayId, windowId }: CaptureRequest, { displays, windows }: CaptureTargets): string {
  // A screen that is no longer listed falls back to the primary one, then to the first, then to a
  // fixed word.
  if (mode === 'display')
    return (displays.find(({ id }) => id === displayId) ?? displays.find(({ isPrimary }) => isPrimary) ?? displays[0])?.label ?? 'Display'
  if (mode === 'window')
    return (windows.find(({ id }) => id === windowId) ?? windows[0])?.label ?? 'Window'
  return ''
}

/** Names what is on the picture, and when it was taken. */
export function screenshotFileName(request: CaptureRequest, targets: CaptureTargets, now = new Date()): string {
  const label = labelOfTarget(request, targets).replace(/[^\p{L}\p{N}._-]+/gu, '-').replace(/^[-.]+|[-.]+$/g, '').slice(0, 80)
  // An empty label also drops its dash. Colons and dots of the ISO time become dashes, so the only
  // dot after the label is that of `.png`.
  return `${label && `${label}-`}Screenshot-${now.toISOString().replace(/[:.]/g, '-')}.png`
}

export async function readDataUrl(dataUrl: string, name: string): Promise<File> {
  const picture = await (await fetch(dataUrl)).blob()
  return new File([picture], name, { type: picture.type })
}
