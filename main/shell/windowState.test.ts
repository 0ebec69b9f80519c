/*
 * Checks both halves of the window's memory: which bounds a start derives from the stored record
 * and the displays, and what the watcher writes back later. The first half calls pure functions
 * with plain data. The second drives the watcher through a fake window whose listeners the tests
 * call themselves, with fake timers in place of the real delay.
 */
import type { HostWindow, WindowState } from '#main/host/host.ts'
import type { ConfigStore } from './configStore.ts'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { getInitialMainWindowState, isWindowBoundsVisible, watchMainWindowState } from './windowState.ts'

/**
 * The primary display is 1400 high, so the usual 1680 x 1280 fits on it and the expected first
 * state has no position.
 */
const displays = [
  { workArea: { x: 0, y: 0, width: 1920, height: 1400 }, isPrimary: true },
  { workArea: { x: 1920, y: 0, width: 1920, height: 1080 }, isPrimary: false },
]

describe('where the window opens', () => {
  // Sizes are rounded before the minimum applies: 599.4 becomes 599 and then 600, while 700.5
  // becomes 701. A position that is incomplete or off the displays is dropped, but size and
  // `isMaximized` stay.
  it.each([
    ['nothing stored', undefined, { width: 1680, height: 1280, isMaximized: false }],
    ['a width that is text', { x: 10, y: 10, width: '800', height: 700 }, { width: 1680, height: 1280, isMaximized: false }],
    ['less than the smallest size', { x: 10, y: 20, width: 599.4, height: 700.5 }, { x: 10, y: 20, width: 600, height: 701, isMaximized: false }],
    ['half a position', { x: 10, width: 800, height: 700, isMaximized: true }, { width: 800, height: 700, isMaximized: true }],
    ['a display that is gone', { x: 5000, y: 20, width: 800, height: 700 }, { width: 800, height: 700, isMaximized: false }],
  ])('%s', (_, stored, expected) => {
    const store = { get: () => stored } as unknown as ConfigStore
    expect(getInitialMainWindowState(store, displays)).toEqual(expected)
  })

  it('is never larger than the screen at first', () => {
    const small = [{ workArea: { x: 0, y: 30, width: 1366, height: 738 }, isPrimary: true }]
    expect(getInitialMainWindowState({ get: () => undefined } as unknown as ConfigStore, small)).toEqual({ x: 0, y: 30, width: 1366, height: 738, isMaximized: false })
  })

  it('does not add up what lies on two displays', () => {
    // The displays leave a gap from 1920 to 2540. A window from 1860 to 2600 shows 60 on each,
    // which would only reach 100 when added up; moved to 1820 it shows exactly 100 on the first.
    const apart = [displays[0]!, { workArea: { x: 2540, y: 0, width: 1920, height: 1080 } }]
    expect(isWindowBoundsVisible({ x: 1860, y: 0, width: 740, height: 700 }, apart)).toBe(false)
    expect(isWindowBoundsVisible({ x: 1820, y: 0, width: 740, height: 700 }, apart)).toBe(true)
  })
})

describe('what is kept of the window', () => {
  beforeEach(() => void vi.useFakeTimers())
  afterEach(() => void vi.useRealTimers())

  function openWindow() {
    const state: WindowState = { normalBounds: { x: 120, y: 90, width: 800, height: 650 }, isMaximized: false, isMinimized: false, isFullScreen: false }
    const listeners: Record<string, () => unknown> = {}
    const saved: unknown[] = []
    const window = {
      isOpen: () => true,
      // The copy is shallow: a changed flag reaches the watcher only with its next read, but
      // `normalBounds` remains the same object.
      state: async () => ({ ...state }),
      onStateChange: (listener: () => void) => listeners.change = listener,
      onClosed: (listener: () => void) => listeners.close = listener,
    } as unknown as HostWindow
    const store = { set: vi.fn((_: string, value: unknown) => void saved.push(value)) }
    const log = { warn: vi.fn() }
    watchMainWindowState({ window, store: store as unknown as ConfigStore, log })
    // `change` hands back the promise of the watcher's listener, so a test can wait for the read,
    // and thus for the timer to be set, before it moves the clock.
    return { state, saved, store, log, change: () => listeners.change!(), close: () => listeners.close!() }
  }

  it('writes once after many changes, and at once when the window closes', async () => {
    const { state, saved, change, close } = openWindow()
    await change()
    await vi.advanceTimersByTimeAsync(200)
    // The second change comes 200 ms into the wait and starts it anew, so nothing is written until
    // 250 ms after it.
    state.normalBounds.width = 900
    await change()
    await vi.advanceTimersByTimeAsync(249)
    expect(saved).toEqual([])
    await vi.advanceTimersByTimeAsync(1)
    expect(saved).toEqual([{ x: 120, y: 90, width: 900, height: 650, isMaximized: false }])
    state.isMaximized = true
    await change()
    // Closing saves without a timer, so the record is expected without moving the clock.
    close()
    expect(saved.at(-1)).toEqual({ x: 120, y: 90, width: 900, height: 650, isMaximized: true })
  })

  it.each(['isMinimized', 'isFullScreen'] as const)('keeps the earlier record when the window closes while %s', async (condition) => {
    const { state, saved, change, close } = openWindow()
    state[condition] = true
    await change()
    close()
    expect(saved).toEqual([])
  })

  it('survives a disk on which nothing can be saved', async () => {
    const { store, log, change } = openWindow()
    // The save runs from a timer, where an error that escaped would have no caller to catch it.
    store.set.mockImplementation(() => {
      throw new Error('ENOSPC')
    })
    await change()
    await vi.advanceTimersByTimeAsync(250)
    expect(log.warn).toHaveBeenCalledOnce()
  })
})
