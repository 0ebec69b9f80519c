/*
 * Checks the order of the steps in a shutdown and its time limit, on fake timers, so that no test
 * really waits.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createShutdown } from './shutdown.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * Each step writes its name into `steps` when it happens. The first stop throws at once, so every
 * test also shows that one failing service does not hold up the rest.
 */
function setUp(...stops: (() => Promise<void>)[]) {
  const steps: string[] = []
  const step = (name: string) => () => void steps.push(name)
  const shutdown = createShutdown({
    log: { info: () => {} },
    restPage: () => new Promise(resolve => setTimeout(() => resolve(step('rest')()), 100)),
    releaseShortcuts: async () => step('shortcuts')(),
    removeChannels: step('channels'),
    stops: [
      () => { throw new Error('already gone') },
      () => new Promise(resolve => setTimeout(() => resolve(step('stopped')()), 100)),
      ...stops,
    ],
    exit: step('exit'),
  })
  return { steps, shutdown }
}

it('lets the page come to rest before its channels go, and ends once for two requests', async () => {
  const { steps, shutdown } = setUp()
  const quits = Promise.all([shutdown.quit(), shutdown.quit()])
  // The page rests until 100 ms, and the slow stop, begun only then, ends at 200 ms.
  await vi.advanceTimersByTimeAsync(200)
  await quits
  expect(steps).toEqual(['rest', 'shortcuts', 'channels', 'stopped', 'exit'])
})

it('ends although a service never does', async () => {
  const { steps, shutdown } = setUp(() => new Promise(() => {}))
  void shutdown.quit()
  // Enough for 100 ms of rest and the limit of 10,000 ms for the stops.
  await vi.advanceTimersByTimeAsync(15_000)
  expect(steps.at(-1)).toBe('exit')
})
