/*
 * Tests the handover between pages that want to use the program, with only one served at a time.
 * Each pretend page is a caller with a list of received events and a signal that ends its
 * connection, and all pages of one setUp share an activePage router. One ordinary channel,
 * getWhoAmI, is replaced by a recorder, so the tests can see whose calls get through. Timers are
 * fake, so waits pass only when a test advances the clock.
 */
import type { Caller } from '#main/shell/channelRegistry.ts'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createActivePage } from '#main/shell/activePage.ts'
import { createChannelRegistry } from '#main/shell/channelRegistry.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function setUp() {
  const channels = createChannelRegistry()
  const saved: string[] = []
  // Records the text that a page sends, and nothing is recorded for a call the router refuses.
  channels.handle('getWhoAmI', (...args: unknown[]) => void saved.push(args[0] as string) as never)
  const activePage = createActivePage(channels)

  function openPage() {
    // Aborting this signal is how a page's connection ends for the router.
    const closing = new AbortController()
    const events: string[] = []
    const caller: Caller = { send: channel => void events.push(channel), drained: async () => {}, gone: closing.signal }
    return {
      events,
      close: () => closing.abort(),
      take: (takesOver = false) => activePage.router.answer(caller, 'activePage:take', [{ takesOver }]) as Promise<boolean>,
      save: (text: string) => activePage.router.answer(caller, 'getWhoAmI', [text]),
      hasRested: () => activePage.router.deliver(caller, 'appLifecycle:beforeQuitAck', []),
    }
  }
  return { activePage, saved, openPage }
}

it('serves one page at a time, and another only after the first has stored its work', async () => {
  const { saved, openPage } = setUp()
  const [first, second] = [openPage(), openPage()]
  expect(await first.take()).toBe(true)
  const refused = second.take()
  // A plain take is not refused at once; the answer comes after a wait, which the fake clock has
  // to pass.
  await vi.advanceTimersByTimeAsync(1000)
  expect(await refused).toBe(false)
  expect(() => second.save('stale')).toThrow('in use in another window')

  const taken = second.take(true)
  expect(first.events).toEqual(['appLifecycle:beforeQuit'])
  // The first page may still save after it was told to quit, and loses that right only once it has
  // reported its rest.
  first.save('the last words')
  second.hasRested()
  first.hasRested()
  expect(await taken).toBe(true)
  expect(first.events.at(-1)).toBe('activePage:lost')
  expect(() => first.save('too late')).toThrow('in use in another window')
  second.save('new')
  expect(saved).toEqual(['the last words', 'new'])
})

it('lets a page in that was loaded anew before the connection of the old one had ended', async () => {
  const { openPage } = setUp()
  const [old, anew] = [openPage(), openPage()]
  await old.take()
  const taken = anew.take()
  // No timer is advanced here, so the end of the old connection alone must let the new page in.
  old.close()
  expect(await taken).toBe(true)
})

it('waits neither for a page that is gone nor for ever', async () => {
  const { activePage, openPage } = setUp()
  await activePage.rest()
  const [first, second, third] = [openPage(), openPage(), openPage()]
  await first.take()
  first.close()
  expect(await second.take()).toBe(true)
  const taken = third.take(true)
  // The second page never reports its rest, so the takeover goes through by running out of time.
  await vi.advanceTimersByTimeAsync(5000)
  expect(await taken).toBe(true)
  const rested = activePage.rest()
  third.close()
  await rested
})
