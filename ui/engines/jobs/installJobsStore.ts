import type { ModelEngine, ModelHubDownloadProgress } from '#shared/engines/modelDownload.ts'
import type { InstallSummary } from '#ui/models/discovery/localEngines.ts'
import { defineStore } from 'pinia'
import { computed, reactive } from 'vue'
import { logWarn } from '#ui/core/log/log.ts'
import { tellError } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'

/** A model or an engine on its way, to this machine or to a server elsewhere. */
export interface InstallJob extends Omit<ModelHubDownloadProgress, 'updatedAt' | 'cancellable' | 'pausable' | 'downloadController'> {
  jobId: string
  displayName: string
  engine: ModelEngine
  installTarget: 'local' | 'remote'
  startedAt: number
}

/** What can be done with a job. What is missing is not offered. */
export interface JobControls {
  pause?: () => Promise<unknown>
  resume?: () => Promise<unknown>
  cancel?: () => Promise<unknown>
  /** Begins anew after a failure. */
  retry?: () => unknown
}

type NewJob = Pick<InstallJob, 'jobId' | 'displayName' | 'engine'> & Partial<InstallJob>
type JobChanges = Partial<Omit<InstallJob, 'jobId' | 'startedAt'>>

/** So long a finished job still says that it is done. */
const DONE_SHOWN_MS = 3000

const hasEnded = ({ phase }: InstallJob): boolean => phase === 'done' || phase === 'error' || phase === 'cancelled'
const isSettingUp = ({ phase }: InstallJob): boolean => phase === 'settingUpService' || phase === 'startingService'
const isActive = (job: InstallJob): boolean => !hasEnded(job) && job.phase !== 'cancelling'

function meanOf(jobs: InstallJob[]): number {
  const shares = jobs.map(job => isSettingUp(job) ? 0 : Math.min(100, Math.max(0, job.overallPercent ?? 0)))
  return Math.round(shares.reduce((sum, share) => sum + share, 0) / Math.max(1, jobs.length))
}

/**
 * Everything that is being installed, each with one job. It is removed when it is done or cancelled; a failed
 * one stays until the user closes it or tries again.
 */
export const useInstallJobsStore = defineStore('installJobs', () => {
  const byId = reactive(new Map<string, InstallJob>())
  const controlsById = reactive(new Map<string, JobControls>())
  /** Jobs that wait for the answer to a pause or resume. */
  const waiting = reactive(new Set<string>())

  function remove(jobId: string): void {
    byId.delete(jobId)
    controlsById.delete(jobId)
  }

  /** Returns false if the same job is still running. */
  function begin(job: NewJob, controls: JobControls = {}): boolean {
    const known = byId.get(job.jobId)
    if (known && !hasEnded(known))
      return false
    byId.set(job.jobId, { modelId: job.jobId, phase: 'preparing', installTarget: 'local', startedAt: Date.now(), ...job })
    controlsById.set(job.jobId, controls)
    return true
  }

  /** Returns false if no such job is running. A job that is being cancelled stays as it is. */
  function update(jobId: string, changes: JobChanges): boolean {
    const job = byId.get(jobId)
    if (!job || hasEnded(job))
      return false
    if (isActive(job))
      Object.assign(job, changes)
    return true
  }

  function finish(jobId: string): void {
    const job = byId.get(jobId)
    if (!job)
      return
    Object.assign(job, { phase: 'done', overallPercent: 100 })
    // The same job may have begun again by then.
    setTimeout(() => byId.get(jobId) === job && remove(jobId), DONE_SHOWN_MS)
  }

  function fail(jobId: string, errorMessage: string): void {
    const job = byId.get(jobId)
    if (job)
      Object.assign(job, { phase: 'error', errorMessage })
  }

  async function control(jobId: string, action: 'pause' | 'resume'): Promise<void> {
    const run = controlsById.get(jobId)?.[action]
    if (!run || waiting.has(jobId))
      return
    waiting.add(jobId)
    const done = await Result.from(run)
    waiting.delete(jobId)
    if (done.isErr)
      tellError(done.error.message)
  }

  /** The job is removed when its download says that it has ended. */
  async function cancel(jobId: string): Promise<void> {
    const job = byId.get(jobId)
    const run = controlsById.get(jobId)?.cancel
    if (!job || !run || !isActive(job))
      return
    const { phase } = job
    job.phase = 'cancelling'
    const done = await Result.from(run)
    if (done.isOk)
      return
    if (job.phase === 'cancelling')
      job.phase = phase
    tellError(done.error.message)
  }

  /** Closes a failed job and deletes what has arrived, since nothing would show it any more. */
  function close(jobId: string): void {
    const run = controlsById.get(jobId)?.cancel
    remove(jobId)
    if (run)
      void Result.from(run).then(({ unwrap }) => unwrap(undefined, error => logWarn('What has arrived of a failed download was not deleted:', error)))
  }

  function retry(jobId: string): void {
    const again = controlsById.get(jobId)?.retry
    remove(jobId)
    again?.()
  }

  const jobs = computed(() => [...byId.values()].sort((a, b) => a.startedAt - b.startedAt))
  const activeJobs = computed(() => jobs.value.filter(isActive))
  const activeInstallSummary = computed<InstallSummary>(() => {
    const activeAt = (target: InstallJob['installTarget']) => activeJobs.value.filter(({ installTarget }) => installTarget === target)
    const failedAt = (target: InstallJob['installTarget']) =>
      jobs.value.filter(({ installTarget, phase }) => installTarget === target && phase === 'error').length
    const local = activeAt('local')
    const remote = activeAt('remote')
    return {
      local: local.length,
      remote: remote.length,
      localPercent: meanOf(local),
      remotePercent: meanOf(remote),
      localFailed: failedAt('local'),
      remoteFailed: failedAt('remote'),
    }
  })

  return {
    /** The oldest first. */
    jobs,
    activeJobs,
    activeInstallSummary,
    find: (jobId: string) => byId.get(jobId),
    begin,
    update,
    finish,
    fail,
    remove,
    can: (jobId: string, action: keyof JobControls) => controlsById.get(jobId)?.[action] !== undefined,
    isWaiting: (jobId: string) => waiting.has(jobId),
    pause: (jobId: string) => control(jobId, 'pause'),
    resume: (jobId: string) => control(jobId, 'resume'),
    cancel,
    close,
    retry,
  }
})
