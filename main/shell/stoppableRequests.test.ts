/*
 * Checks that work is aborted with its page, and that finished work leaves no trace on the page's
 * signal.
 */
import type { Caller } from './channelRegistry.ts'
import { getEventListeners } from 'node:events'
import { expect, it } from 'vitest'
import { createStoppableRequests } from './stoppableRequests.ts'

it('ends the work of a page that has gone, and leaves nothing at one that stays', async () => {
  const requests = createStoppableRequests()
  const page = new AbortController()
  const caller = { gone: page.signal } as Caller
  let kept: AbortSignal | undefined
  await requests.run(caller, undefined, async signal => (kept = signal))
  // A listener left behind would pile up with every request while the page stays.
  expect(getEventListeners(page.signal, 'abort')).toEqual([])

  const work = requests.run(caller, 'long', signal => new Promise((_, reject) => signal.addEventListener('abort', () => reject(signal.reason))))
  page.abort(new Error('The page has gone'))
  await expect(work).rejects.toThrow('The page has gone')
  // The first work had ended before the page went, so its signal stays untouched.
  expect(kept!.aborted).toBe(false)
})
