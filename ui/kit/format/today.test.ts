// @vitest-environment happy-dom
import { expect, it, onTestFinished, vi } from 'vitest'
import { effectScope } from 'vue'
import { useToday } from './today.ts'

it('is another day after midnight', () => {
  vi.useFakeTimers({ now: new Date(2026, 0, 1, 23, 59, 30) })
  const scope = effectScope()
  onTestFinished(() => {
    scope.stop()
    vi.useRealTimers()
  })
  const today = scope.run(useToday)!
  expect(new Date(today.value)).toEqual(new Date(2026, 0, 1))
  // The clock ticks every 60 seconds, so from 23:59:30 its one tick falls at 00:00:30 on the 2nd,
  // and the beginning of the day moves on.
  vi.advanceTimersByTime(60_000)
  expect(new Date(today.value)).toEqual(new Date(2026, 0, 2))
})
