/*
 * Exercises the job store alone through direct calls and reads the outcome back with `find` and
 * the summary. A fresh Pinia and fake timers for each test let the delayed removal of finished
 * jobs be run on demand, without sharing jobs between tests.
 */
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { useInstallJobsStore } from './installJobsStore.ts'

beforeEach(() => {
  vi.useFakeTimers()
  setActivePinia(createPinia())
})
afterEach(() => vi.useRealTimers())

const job = { jobId: 'a', displayName: 'A', engine: 'llamacpp' } as const

it('keeps a failed job until it is tried again, and a new one from the end of the one before', () => {
  const jobs = useInstallJobsStore()
  const retry = vi.fn(() => jobs.begin(job))
  jobs.begin(job, { retry })
  expect(jobs.begin(job)).toBe(false)
  jobs.fail('a', 'disk full')
  // Failing schedules no removal, so the job must outlast every timer.
  vi.runAllTimers()
  expect(jobs.find('a')).toMatchObject({ phase: 'error', errorMessage: 'disk full' })

  jobs.retry('a')
  jobs.finish('a')
  expect(jobs.begin(job)).toBe(true)
  // This fires the removal that `finish` has scheduled. It finds another job object under the same
  // id and leaves it alone.
  vi.runAllTimers()
  expect(jobs.find('a')).toMatchObject({ phase: 'preparing' })
})

it('leaves a job that is being cancelled as it is, and takes it up again when that fails', async () => {
  const jobs = useInstallJobsStore()
  const answer = Promise.withResolvers<void>()
  jobs.begin({ ...job, phase: 'downloading' }, { cancel: () => answer.promise })
  const cancelled = jobs.cancel('a')
  jobs.update('a', { phase: 'downloading', overallPercent: 50 })
  expect(jobs.find('a')?.phase).toBe('cancelling')
  expect(jobs.activeInstallSummary.local).toBe(0)
  answer.reject(new Error('lost'))
  await cancelled
  expect(jobs.find('a')?.phase).toBe('downloading')
})

it('sums up what goes on, here and elsewhere', () => {
  const jobs = useInstallJobsStore()
  jobs.begin({ ...job, phase: 'downloading', overallPercent: 50 })
  jobs.begin({ ...job, jobId: 'b', phase: 'settingUpService', overallPercent: 80 })
  jobs.begin({ ...job, jobId: 'c', phase: 'paused', overallPercent: 71, installTarget: 'remote' })
  jobs.begin({ ...job, jobId: 'd', phase: 'downloading', overallPercent: 90 })
  jobs.fail('d', 'cut')
  // Here 'a' counts 50 and 'b', being set up, counts 0, so the local mean is 50 / 2 = 25. The
  // failed 'd' only adds to `localFailed`.
  expect(jobs.activeInstallSummary).toEqual({ local: 2, remote: 1, localPercent: 25, remotePercent: 71, localFailed: 1, remoteFailed: 0 })
})
