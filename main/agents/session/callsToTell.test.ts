/*
 * Checks with fake timers when the reports of a growing output go out: at once, after a wait, or
 * on a flush.
 */
import type { ACPToolCallInfo } from '#shared/agents/sessionEvents.ts'
import { afterEach, expect, it, vi } from 'vitest'
import { createCallsToTell } from './callsToTell.ts'

afterEach(() => vi.useRealTimers())

it('tells the pieces of a long output together, and all else at once', () => {
  vi.useFakeTimers()
  const calls = createCallsToTell()
  const told: string[] = []
  const add = (toolId: string, length: number, status: ACPToolCallInfo['status'] = 'executing') =>
    calls.add({ toolId, toolName: 'Run', status, output: 'x'.repeat(length) }, () => told.push(`${toolId} ${length} ${status}`))

  add('a', 1)
  // 20,000 characters call for 20 ms since the last report, so this one waits and the next
  // replaces it.
  add('a', 20_000)
  add('a', 20_001)
  expect(told).toEqual(['a 1 executing'])
  vi.advanceTimersByTime(25)
  expect(told.splice(0)).toEqual(['a 1 executing', 'a 20001 executing'])
  add('a', 20_002)
  add('b', 20_000)
  add('b', 20_001)
  // The end of the call is told without delay and takes the place of the waiting 20,001.
  add('b', 20_002, 'completed')
  expect(told.splice(0)).toEqual(['b 20000 executing', 'b 20002 completed'])
  calls.flush()
  vi.advanceTimersByTime(25)
  expect(told).toEqual(['a 20002 executing'])
})
