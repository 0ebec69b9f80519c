import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createShutdown } from './shutdown.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function setUp({ hasPage = true } = {}) {
  const steps: string[] = []
  const step = (name: string) => () => void steps.push(name)
  const shutdown = createShutdown({
    log: { info: () => {} },
    askPage: () => {
      steps.push('ask')
      return hasPage
    },
    releaseShortcuts: async () => step('shortcuts')(),
    removeChannels: step('channels'),
    stops: [
      () => { throw new Error('already gone') },
      () => new Promise(resolve => setTimeout(() => resolve(step('stopped')()), 100)),
    ],
    exit: step('exit'),
  })
  return { steps, shutdown }
}

it('lets the page come to rest before its channels go, and ends once for two requests', async () => {
  const { steps, shutdown } = setUp()
  const quits = Promise.all([shutdown.quit(), shutdown.quit()])
  await vi.advanceTimersByTimeAsync(1000)
  expect(steps).toEqual(['ask'])
  shutdown.confirmPage()
  await vi.advanceTimersByTimeAsync(100)
  await quits
  expect(steps).toEqual(['ask', 'shortcuts', 'channels', 'stopped', 'exit'])
})

it.each([
  ['a page that never answers', true, 5100],
  ['no page', false, 100],
])('with %s it does not wait longer than it must', async (_, hasPage, time) => {
  const { steps, shutdown } = setUp({ hasPage })
  void shutdown.quit()
  await vi.advanceTimersByTimeAsync(time - 1)
  expect(steps).not.toContain('exit')
  await vi.advanceTimersByTimeAsync(1)
  expect(steps).toContain('exit')
})
