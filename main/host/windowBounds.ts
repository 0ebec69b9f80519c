import type { CDPSession } from 'puppeteer-core'
import type { WindowState } from './host.ts'

/** The browser tells nobody when its window moves, so it is asked. */
const STATE_POLL_INTERVAL = 125

type WindowStateName = 'normal' | 'minimized' | 'maximized' | 'fullscreen'

export function watchBounds(session: CDPSession, windowId: number) {
  const listeners = new Set<() => void>()
  let timer: NodeJS.Timeout | undefined
  let latest: WindowState | undefined
  let wasMaximized = false

  async function read(): Promise<WindowState> {
    const { bounds: { left = 0, top = 0, width = 0, height = 0, windowState = 'normal' } } = await session.send('Browser.getWindowBounds', { windowId })
    const current = { x: left, y: top, width, height }
    const state = {
      normalBounds: windowState === 'normal' || !latest ? current : latest.normalBounds,
      isMaximized: windowState === 'maximized',
      isMinimized: windowState === 'minimized',
      isFullScreen: windowState === 'fullscreen',
    }
    const hasChanged = latest && JSON.stringify(latest) !== JSON.stringify(state)
    latest = state
    if (hasChanged)
      listeners.forEach(listener => listener())
    return state
  }

  async function setState(windowState: WindowStateName) {
    const { isMaximized, isMinimized, isFullScreen } = await read()
    // The browser changes from one special state to another only by way of the normal one.
    if (windowState !== 'normal' && (isMaximized || isMinimized || isFullScreen))
      await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } })
    await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState } })
  }

  async function poll() {
    await read().catch(() => {})
    timer &&= setTimeout(poll, STATE_POLL_INTERVAL).unref()
  }

  return {
    read,
    latest: () => latest!,
    setState,
    async toggleFullScreen() {
      const { isFullScreen, isMaximized } = await read()
      if (!isFullScreen)
        wasMaximized = isMaximized
      await setState(isFullScreen ? 'normal' : 'fullscreen')
      if (isFullScreen && wasMaximized)
        await setState('maximized')
    },
    onChange(listener: () => void) {
      listeners.add(listener)
      timer ??= setTimeout(poll, STATE_POLL_INTERVAL).unref()
    },
    stop() {
      clearTimeout(timer)
      timer = undefined
    },
  }
}
