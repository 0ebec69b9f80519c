/*
 * Checks the line shown for a job in several phases, with amounts and times left as a reader sees
 * them.
 */
import type { InstallJob } from '../../jobs/installJobsStore.ts'
import { expect, it } from 'vitest'
import { describeJob } from './describeJob.ts'

// Times are rounded: 230 s are 3.8 minutes and become 4, 9000 s are 2.5 hours and become 3.
it.each([
  [{ phase: 'downloading', bytesDownloaded: 8.71e9, bytesTotal: 14e9, etaSeconds: 230 }, '8.7 of 14.0 GB · 4 min left'],
  [{ phase: 'downloading', bytesDownloaded: 12e6, bytesTotal: 14e9, etaSeconds: 9000 }, '12.0 MB of 14.0 GB · 3 h left'],
  [{ phase: 'downloading', bytesTotal: 14e9, etaSeconds: 20 }, '0 B of 14.0 GB · less than a minute left'],
  [{ phase: 'downloading' }, 'Preparing…'],
  [{ phase: 'paused', bytesDownloaded: 1e9, bytesTotal: 2e9 }, 'Paused · 1.0 of 2.0 GB'],
  [{ phase: 'settingUpService' }, 'Setting up LLaMA.cpp'],
  [{ phase: 'error', errorMessage: 'the disk is full' }, 'Download failed: the disk is full'],
] as [Partial<InstallJob>, string][])('says of %j "%s"', (job, text) => {
  // The engine is filled in because the setup line names it.
  expect(describeJob({ engine: 'llamacpp', ...job } as InstallJob)).toBe(text)
})
