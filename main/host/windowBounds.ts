/*
 * Reads a browser window's place, size and state over the DevTools session, changes that state,
 * and tells listeners when something differs. Polling, `setState`, `toggleFullScreen` and
 * `waitUntil` all go through `read`, which replaces `latest` and compares it with the answer
 * before. Polling starts with the first `onChange` and ends with `stop`; `latest` gives nothing
 * before the first `read`.
 */
import type { CDPSession } from 'puppeteer-core'
import type { Rectangle, WindowState } from './host.ts'
import { setTimeout as wait } from 'node:timers/promises'
import { isDeepStrictEqual as isSame } from 'node:util'

/** The browser tells nobody when its window moves, so it is asked. */
const STATE_POLL_INTERVAL = 1000

type WindowStateName = 'normal' | 'minimized' | 'maximized' | 'fullscreen'

/** Size and state change one after the other, so bounds count as normal only once they have lasted. */
const SETTLE_TIME = 200

export function watchBounds(session: CDPSession, windowId: number) {
  const listeners = new Set<() => void>()
  let timer: NodeJS.Timeout | undefined
  let latest: WindowState | undefined
  let settled: Rectangle | undefined
  let candidate: { bounds: Rectangle, since: number } | undefined
  let wasMaximized = false

  function rememberNormalBounds(bounds: Rectangle) {
    // Other bounds start the count anew. If a window grows to full size while it still calls
    // itself normal, that size is dropped when the state changes within 200 ms, and `settled`
    // keeps the old one.
    if (!candidate || !isSame(candidate.bounds, bounds))
      candidate = { bounds, since: performance.now() }
    // The very first bounds are taken at once, so that there is something to fall back on.
    if (!settled || performance.now() - candidate.since >= SETTLE_TIME)
      settled = bounds
    return bounds
  }

  async function read(): Promise<WindowState> {
    const { bounds: { left = 0, top = 0, width = 0, height = 0, windowState = 'normal' } } = await session.send('Browser.getWindowBounds', { windowId })
    const bounds = { x: left, y: top, width, height }
    const state = {
      normalBounds: windowState === 'normal' ? rememberNormalBounds(bounds) : settled ?? bounds,
      isMaximized: windowState === 'maximized',
      isMinimized: windowState === 'minimized',
      isFullScreen: windowState === 'fullscreen',
    }
    const hasChanged = latest && !isSame(latest, state)
    // Set before the listeners run, so that they find the new state in `latest()`. The first
    // answer calls none of them.
    latest = state
    if (hasChanged)
      listeners.forEach(listener => listener())
    return state
  }

  const request = (windowState: WindowStateName) => session.send('Browser.setWindowBounds', { windowId, bounds: { windowState } })

  async function setState(windowState: WindowStateName) {
    const { isMinimized, isFullScreen } = await read()
    const isOnTheWay = (isMinimized && windowState !== 'minimized') || (isFullScreen && windowState !== 'fullscreen')
    // The browser changes a minimised or full-screen window only to the normal state.
    if (isOnTheWay && windowState !== 'normal') {
      await request('normal')
      await waitUntil(state => !state.isMinimized && !state.isFullScreen)
    }
    await request(windowState)
  }

  // Gives up quietly after 20 attempts, about half a second plus the time of the answers; callers
  // then go on regardless.
  async function waitUntil(isReached: (state: WindowState) => boolean) {
    for (let attempt = 0; attempt < 20 && !isReached(await read()); attempt++)
      await wait(25)
  }

  async function poll() {
    // A window that has just been closed cannot answer.
    await read().catch(() => {})
    // `stop` may have cleared `timer` during the read; then no further round is planned.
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
      // The window may or may not be maximised again by itself.
      if (isFullScreen && wasMaximized) {
        // Without this wait, `setState` could still find full screen and ask for the normal state
        // a second time.
        await waitUntil(state => !state.isFullScreen)
        await setState('maximized')
      }
    },
    onChange(listener: () => void) {
      listeners.add(listener)
      // All listeners share one timer, which does not keep the process alive.
      timer ??= setTimeout(poll, STATE_POLL_INTERVAL).unref()
    },
    stop() {
      clearTimeout(timer)
      timer = undefined
    },
  }
}
