/*
 * With a faked clock, checks that the time left follows from the speed of this run alone, not from
 * progress that an item brought along.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { createRunMeter } from './runMeter.ts'

it('tells how long a run will take by what it has done itself', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const read = createRunMeter(2)
  const tell = (itemId: string, progress: number, status: 'processing' | 'completed' = 'processing') => read({ knowledgeStackId: 's', itemId, progress, status })
  // Half of the folder was composed before this run.
  expect(tell('folder', 50)).toMatchObject({ progress: 0.25, msLeft: undefined })
  vi.advanceTimersByTime(10_000)
  // A quarter of an item took 10 s and 1.25 items remain: 1.25 / 0.25 * 10 s = 50 s.
  expect(tell('folder', 75)).toMatchObject({ progress: 0.375, msLeft: 50_000 })
  expect(tell('folder', 100, 'completed').progress).toBe(0.5)
  expect(tell('note', 100, 'completed')).toMatchObject({ progress: 1, msLeft: 0 })
})
