/*
 * Tests the shortcut area through the channels that the page uses, with a real registry around an
 * imitated system and store. `held` shows which keys the system has given out and `stored` what
 * the next start would find, so each test can compare the two after a change.
 */
import type { Caller } from './channelRegistry.ts'
import type { ConfigStore } from './configStore.ts'
import { expect, it, vi } from 'vitest'
import { createChannelRegistry } from './channelRegistry.ts'
import { createGlobalShortcutArea } from './globalShortcut.ts'

/**
 * `takenByOthers` lists the combinations that the system refuses because another program has them.
 */
function setUp(stored: string | undefined, takenByOthers: string[]) {
  const settings = new Map<string, unknown>(stored ? [['globalToggleShortcut', stored]] : [])
  const held = new Set<string>()
  const area = createGlobalShortcutArea({
    shortcuts: {
      async register(accelerator) {
        if (takenByOthers.includes(accelerator) || held.has(accelerator))
          return 'taken'
        // Stands for a combination that the system cannot provide at all, which must lead to a
        // different message than a taken one.
        if (accelerator === 'Hyper+k')
          return 'impossible'
        held.add(accelerator)
        return 'registered'
      },
      unregister: async accelerator => void held.delete(accelerator),
      unregisterAll: async () => held.clear(),
    },
    store: {
      get: (key: string, fallback: unknown) => settings.get(key) ?? fallback,
      set: (key: string, value: unknown) => void settings.set(key, value),
      delete: (key: string) => void settings.delete(key),
    } as unknown as ConfigStore,
    log: { debug: vi.fn(), info: vi.fn(), error: vi.fn() },
    toggleWindow: () => {},
  })
  const channels = createChannelRegistry()
  area.register(channels)
  return {
    area,
    held,
    stored: () => settings.get('globalToggleShortcut'),
    // An empty caller is enough, since these handlers are registered with `handle` and never see
    // it.
    ask: (channel: string, ...args: unknown[]) => channels.answer({} as Caller, channel, args),
  }
}

it('falls back to the previous shortcut when the new one cannot be had', async () => {
  const { area, held, stored, ask } = setUp('Alt+Space', ['Alt+k'])
  // Asked before `init`, the question stays open until the stored keys are registered; an
  // immediate answer would be null.
  const askedSooner = ask('globalShortcut:getCurrent')
  await area.init!()
  expect(await askedSooner).toBe('Alt+Space')
  expect(await ask('globalShortcut:update', 'Alt+k')).toEqual({ success: false, error: 'Shortcut already in use by another application' })
  expect(await ask('globalShortcut:update', 'Hyper+k')).toEqual({ success: false, error: expect.not.stringContaining('another application') })
  // Each failed update had released `Alt+Space` first, so its presence here shows that it was
  // taken again.
  expect([...held]).toEqual(['Alt+Space'])
  expect(await ask('globalShortcut:getCurrent')).toBe('Alt+Space')
  expect(stored()).toBe('Alt+Space')
})

it('keeps a shortcut that was refused at start for the next one', async () => {
  const { area, stored, ask } = setUp('Alt+k', ['Alt+k'])
  await area.init!()
  // The refusal leaves nothing active but does not touch the store, as the keys may be free at the
  // next start. Only the page's empty value deletes the entry.
  expect(await ask('globalShortcut:getCurrent')).toBeNull()
  expect(stored()).toBe('Alt+k')
  await ask('globalShortcut:update', '')
  expect(stored()).toBeUndefined()
})

it('ends with the last of two changes made at once', async () => {
  const { held, stored, ask } = setUp(undefined, [])
  // Without the queue both updates would find nothing to release and both would register, leaving
  // `Alt+1` held beside `Alt+2`.
  await Promise.all([ask('globalShortcut:update', 'Alt+1'), ask('globalShortcut:update', 'Alt+2')])
  expect([...held]).toEqual(['Alt+2'])
  expect(stored()).toBe('Alt+2')
})

it('gives the keys back when the settings are reset, after which the page shows none', async () => {
  const { area, held, stored, ask } = setUp('Alt+Space', [])
  await area.init!()
  await ask('globalShortcut:update', 'Alt+k')
  // The reset has to release `Alt+k`, the keys of the last update, and not those that were
  // registered at the start.
  await area.resetSettings!()
  expect([...held]).toEqual([])
  expect(stored()).toBeUndefined()
})
