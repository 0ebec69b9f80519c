/*
 * Decides where the main window opens, and records where it was for the next start. At the start
 * the stored record is checked field by field: a usable size is kept, a position only if the
 * window could be seen there, and without a record the usual size is fitted to the primary
 * display. From then on each reported change refreshes `latest`, and one shared timer turns a
 * burst of changes into a single write under the key that the next start reads.
 */
import type { Display, HostWindow, Rectangle, WindowState } from '#main/host/host.ts'
import type { ConfigStore } from './configStore.ts'
import type { DesktopLogger } from './log/desktopLogger.ts'

const DEFAULT_MAIN_WINDOW_WIDTH = 1680
const DEFAULT_MAIN_WINDOW_HEIGHT = 1280
export const MIN_MAIN_WINDOW_WIDTH = 600
export const MIN_MAIN_WINDOW_HEIGHT = 600
const WINDOW_STATE_SAVE_DELAY_MS = 250
const MIN_VISIBLE_EXTENT = 100

const STORE_KEY = 'mainWindowState'

interface MainWindowState {
  width: number
  height: number
  x?: number
  y?: number
  isMaximized: boolean
}

export function getInitialMainWindowState(store: ConfigStore, displays: Display[]): MainWindowState {
  const stored = readStoredState(store.get(STORE_KEY))
  if (!stored)
    return firstState(displays.find(({ isPrimary }) => isPrimary)?.workArea)
  const { x, y, ...size } = stored
  // One coordinate alone says nothing, and a display may have been unplugged since; the size and
  // `isMaximized` are still worth keeping.
  if (x === undefined || y === undefined || !isWindowBoundsVisible({ x, y, ...size }, displays))
    return size
  return stored
}

/** Not every desktop makes a window smaller that is larger than its screen. */
function firstState(workArea: Rectangle | undefined): MainWindowState {
  const usual = { width: DEFAULT_MAIN_WINDOW_WIDTH, height: DEFAULT_MAIN_WINDOW_HEIGHT, isMaximized: false }
  // A position is given only when the size had to be fitted: a work area of 1366 x 738 at (0, 30)
  // is filled exactly from that corner.
  if (!workArea || (workArea.width >= usual.width && workArea.height >= usual.height))
    return usual
  return { ...usual, x: workArea.x, y: workArea.y, width: Math.min(usual.width, workArea.width), height: Math.min(usual.height, workArea.height) }
}

function readStoredState(stored: unknown): MainWindowState | undefined {
  if (typeof stored !== 'object' || stored === null)
    return undefined
  const record = stored as Record<string, unknown>
  const width = readFiniteNumber(record.width)
  const height = readFiniteNumber(record.height)
  // Without both sizes the whole record counts as absent, even if its position is sound.
  if (width === undefined || height === undefined)
    return undefined
  return {
    width: Math.max(Math.round(width), MIN_MAIN_WINDOW_WIDTH),
    height: Math.max(Math.round(height), MIN_MAIN_WINDOW_HEIGHT),
    x: readFiniteNumber(record.x),
    y: readFiniteNumber(record.y),
    isMaximized: record.isMaximized === true,
  }
}

function readFiniteNumber(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined
}

/** Enough of the window lies on one display for the user to take hold of it. */
export function isWindowBoundsVisible(bounds: Rectangle, displays: Pick<Display, 'workArea'>[]): boolean {
  return displays.some(({ workArea }) => {
    // The overlap is negative when window and display lie apart, so such a display can never pass.
    const horizontal = Math.min(bounds.x + bounds.width, workArea.x + workArea.width) - Math.max(bounds.x, workArea.x)
    const vertical = Math.min(bounds.y + bounds.height, workArea.y + workArea.height) - Math.max(bounds.y, workArea.y)
    // A window smaller than the limit must lie wholly on the display along that axis.
    return horizontal >= Math.min(MIN_VISIBLE_EXTENT, bounds.width) && vertical >= Math.min(MIN_VISIBLE_EXTENT, bounds.height)
  })
}

interface WatchOptions { window: HostWindow, store: ConfigStore, log: Pick<DesktopLogger, 'warn'> }

/** Saves the window's bounds shortly after they change, and at once when the window closes. */
export function watchMainWindowState({ window, store, log }: WatchOptions) {
  let timer: NodeJS.Timeout | undefined
  // A closed window can no longer be asked, so the last answer is kept.
  let latest: WindowState | undefined

  function save() {
    // On closing, a pending save would otherwise run a second time.
    clearTimeout(timer)
    // The earlier record stays when the window is minimized or fills the screen, or when no state
    // was ever read.
    if (!latest || latest.isMinimized || latest.isFullScreen)
      return
    const { normalBounds: { x, y, width, height }, isMaximized } = latest
    try {
      store.set(STORE_KEY, { x, y, width, height, isMaximized })
    }
    catch (error) {
      log.warn('The window\'s place could not be saved:', error)
    }
  }

  async function read() {
    const state = await window.state().catch(() => undefined)
    // The window may close while the answer is on its way; what was known before then stands, as
    // it does when the question fails.
    if (window.isOpen())
      latest = state ?? latest
  }

  // Without this first read, a window closed before any change would have nothing to save.
  void read()
  window.onStateChange(async () => {
    await read()
    // Cleared after the wait, not before: of several overlapping reads, each cancels the timer set
    // by the one that finished earlier.
    clearTimeout(timer)
    timer = setTimeout(save, WINDOW_STATE_SAVE_DELAY_MS)
  })
  window.onClosed(save)
}
