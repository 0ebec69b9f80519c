/*
 * Follows one departure from the page: an import that stores its work when aborted, and a second
 * job that begins during the stop and ignores its signal.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { leaveRequest, mayLeavePage, runJob, runningJobs } from './jobs.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('asks before running work is stopped, and lets the page go when some of it does not listen', async () => {
  const told = vi.spyOn(console, 'error').mockImplementation(() => {})
  const finish = Promise.withResolvers<void>()
  let hasStored = false
  void runJob({ name: 'Import' }, ({ signal }) => new Promise<void>(resolve => signal.addEventListener('abort', () => {
    hasStored = true
    resolve()
    // Work that follows the stopped import must not go on behind the next page either.
    void runJob({ name: 'Title' }, () => finish.promise)
  })))
  const answer = mayLeavePage()
  // Nothing may be aborted before the user has answered.
  expect(hasStored).toBe(false)
  leaveRequest.value!.answer(true)
  // Moves the fake clock past the 3000 ms after which stopJobs() leaves Title behind.
  await vi.runAllTimersAsync()
  expect(await answer).toBe(true)
  expect(hasStored).toBe(true)
  expect(told.mock.calls.flat().join()).toContain('Title')

  finish.resolve()
  await vi.waitFor(() => expect(runningJobs.value).toEqual([]))
  // With no job left, no question is asked.
  expect(await mayLeavePage()).toBe(true)
})
