/*
 * Opens the program's window through the host and keeps hold of it while it lives. `open` makes a
 * window if there is none, `show` and `toggle` act on the present one, and the zoom methods store
 * a percentage and hand it on as a factor. They share `current`, which is set once the host has
 * opened the window and emptied when it closes.
 */
import type { Host, HostWindow } from '#main/host/host.ts'
import type { ConfigStore } from './configStore.ts'
import type { DesktopLogger } from './log/desktopLogger.ts'
import { existsSync } from 'node:fs'
import { shareRun } from '#shared/shareRun.ts'
import { openResponseToPage } from './corsHeaders.ts'
import { windowIconPath } from './windowIcon.ts'
import { getInitialMainWindowState, MIN_MAIN_WINDOW_HEIGHT, MIN_MAIN_WINDOW_WIDTH, watchMainWindowState } from './windowState.ts'

const ZOOM_KEY = 'windowZoomPercent'
const ZOOM_STEP = 10
const LEAST_ZOOM = 50
const MOST_ZOOM = 300

interface MainWindowOptions {
  host: Host
  store: ConfigStore
  log: Pick<DesktopLogger, 'warn' | 'error'>
  address: string
  openLink: (address: string) => Promise<void>
  bridgeScript: () => Promise<string>
  onClosed: () => void
}

/** The program's one window. It can be closed and opened again while the process lives. */
export function createMainWindow({ host, store, log, address, openLink, bridgeScript, onClosed }: MainWindowOptions) {
  let current: HostWindow | undefined

  const keepZoomInRange = (percent: number) => Math.min(MOST_ZOOM, Math.max(LEAST_ZOOM, percent))
  // A stored value outside the range is pulled back on reading too: 20 gives 50.
  const zoomPercent = () => keepZoomInRange(store.get(ZOOM_KEY, 100))

  async function zoomTo(percent: number) {
    // Stored even without a window, so the next one opens with it. At 300 a further step asks for
    // 310 and stores 300 again.
    store.set(ZOOM_KEY, keepZoomInRange(percent))
    await current?.setZoom(zoomPercent() / 100)
  }

  async function create(): Promise<HostWindow> {
    const isWebSecurityDisabled = store.get('webSecurityDisabled', false)
    if (isWebSecurityDisabled)
      log.warn('Web security is disabled. Only disable this if you understand the risks!')
    const [displays, script] = await Promise.all([host.displays(), bridgeScript()])

    const window = await host.openWindow({
      address,
      script,
      ...getInitialMainWindowState(store, displays),
      leastWidth: MIN_MAIN_WINDOW_WIDTH,
      leastHeight: MIN_MAIN_WINDOW_HEIGHT,
      zoom: zoomPercent() / 100,
      isAlwaysOnTop: store.get('windowAlwaysOnTop', false),
      hasWebSecurity: !isWebSecurityDisabled,
      hasSpellCheck: !store.get('spellcheckDisabled', false),
      icon: findIcon(),
      openLink: address => void openLink(address),
      rewriteResponseHeaders: openResponseToPage,
    })
    current = window
    watchMainWindowState({ window, store, log })
    window.onClosed(() => {
      current = undefined
      onClosed()
    })
    if (process.env.DEBUG_PROD === 'true')
      await window.openDeveloperTools()
    return window
  }

  // A missing icon costs a warning, not the window.
  function findIcon(): string | undefined {
    if (!windowIconPath || existsSync(windowIconPath))
      return windowIconPath
    log.warn('Failed to load main window icon', windowIconPath)
    return undefined
  }

  // `current` stays undefined until the host has answered, so calls to `open` during that time
  // come here as well.
  const createOne = shareRun(create)
  async function open(): Promise<void> {
    if (!current)
      await createOne()
  }

  async function show() {
    if (!current)
      return
    if ((await current.state()).isMinimized)
      await current.restore()
    await current.focus()
  }

  return {
    open,
    /** Brings the window before the user; without a window nothing happens. */
    show,
    async toggle() {
      if (!current)
        return open()
      // Without a window one is opened, a minimized one is restored and focused, and any other is
      // minimized, even if it lies behind other programs.
      if ((await current.state()).isMinimized)
        return show()
      await current.minimize()
    },
    zoomIn: () => zoomTo(zoomPercent() + ZOOM_STEP),
    zoomOut: () => zoomTo(zoomPercent() - ZOOM_STEP),
    resetZoom: () => zoomTo(100),
    current: () => current,
  }
}

export type MainWindow = ReturnType<typeof createMainWindow>
