import { computed, shallowReactive, shallowRef } from 'vue'
import { generateId } from '../generateId.ts'
import { translateDesktopError } from '../i18n/desktopErrors.ts'
import { logError } from '../log/log.ts'
import { unsavedWork } from '../page/unsavedWork.ts'

export type JobState = 'running' | 'done' | 'failed' | 'cancelled'

export interface Job {
  readonly id: string
  name: string
  state: JobState
  /** From 0 to 1; unknown while it is missing. */
  progress?: number
  detail?: string
  /** A reply that grows is seen where it grows: no row in the list of jobs. */
  readonly isQuiet: boolean
  readonly canStop: boolean
  readonly leaving: 'ask' | 'stop'
  readonly writesInto: Places
  /** Ends the job; what has arrived is kept. Resolves when the job has ended. */
  cancel: (reason?: DOMException) => Promise<void>
}

/** The signal's reason when the page has to go. Nobody has given the work up: what a service still does can be fetched by the next page. */
export const PAGE_LEAVES = new DOMException('The page has to go', 'AbortError')

/** Ids; a function where they may change while the job runs. */
type Places = readonly string[] | (() => readonly string[])

interface JobOptions {
  name: string
  isQuiet?: boolean
  /** False for what must not be cut half-way: the user is offered no way to stop it. */
  canStop?: boolean
  /** When the page closes or reloads: ask the user first, or stop the job, which goes on by itself the next time. */
  leaving?: 'ask' | 'stop'
  /** Where the job stores its results: a conversation and its split, or the user's account. These are deleted only after the job has ended. */
  writesInto?: Places
}

export interface JobControl {
  signal: AbortSignal
  report: (progress: { name?: string, progress?: number, detail?: string }) => void
}

const jobs = shallowReactive(new Map<string, Job>())

export const isRunning = ({ state }: Job): boolean => state === 'running'
export const runningJobs = computed(() => [...jobs.values()].filter(isRunning))
/** Jobs that keep the page until the user agrees; the others may end at any time. */
export const jobsInTheWay = computed(() => runningJobs.value.filter(({ leaving }) => leaving === 'ask'))
/** What the list of jobs shows: all that run, and those that failed until somebody has seen it. */
export const listedJobs = computed(() => [...jobs.values()].filter(job => !job.isQuiet))

export const dismissJob = (id: string): void => void jobs.delete(id)

/**
 * Runs something that takes time. It belongs to the program and not to the page that began it:
 * it goes on while the user is elsewhere, and is never cut without a word.
 * The work ends soon after its signal is aborted and stores what it has; its outcome goes to the caller.
 */
export async function runJob<T>(
  { name, isQuiet = false, canStop = true, leaving = 'ask', writesInto = [] }: JobOptions,
  work: (control: JobControl) => Promise<T>,
): Promise<T> {
  const id = generateId()
  const controller = new AbortController()
  const ended = Promise.withResolvers<void>()
  const change = (values: Partial<Job>) => {
    const job = jobs.get(id)
    if (job)
      jobs.set(id, { ...job, ...values })
  }
  const cancel = (reason?: DOMException) => {
    controller.abort(reason)
    return ended.promise
  }
  jobs.set(id, { id, name, state: 'running', isQuiet, canStop, leaving, writesInto, cancel })
  try {
    const outcome = await work({ signal: controller.signal, report: change })
    jobs.delete(id)
    return outcome
  }
  catch (error) {
    if (isQuiet || controller.signal.aborted)
      jobs.delete(id)
    else
      change({ state: 'failed', detail: translateDesktopError(error instanceof Error ? error.message : String(error)) })
    throw error
  }
  finally {
    ended.resolve()
  }
}

/** The desktop process waits for the page a little longer than this, so that other open work is still stored. */
const LONGEST_END_MS = 3000

/** Ends what runs, also what begins meanwhile; each job stores what it has. One that does not end is left behind. */
async function stopJobs(isMeant: (job: Job) => boolean, reason?: DOMException): Promise<void> {
  const meant = () => runningJobs.value.filter(isMeant)
  const limit = Promise.withResolvers<'over'>()
  const timer = setTimeout(() => limit.resolve('over'), LONGEST_END_MS)
  while (meant().length > 0) {
    if (await Promise.race([Promise.all(meant().map(job => job.cancel(reason))), limit.promise]) !== 'over')
      continue
    logError('Jobs did not end when they were stopped', meant().map(({ name }) => name))
    break
  }
  clearTimeout(timer)
}

export const stopAllJobs = (): Promise<void> => stopJobs(() => true, PAGE_LEAVES)

/** Call this before deleting or copying a place that jobs write into: afterwards all is stored that was to be written there. */
export function stopJobsWritingInto(isMeant: (id: string) => boolean): Promise<void> {
  return stopJobs(({ writesInto }) => (typeof writesInto === 'function' ? writesInto() : writesInto).some(isMeant))
}

/** Set while the user is asked whether running jobs may be stopped; the program's dialog answers it. */
export const leaveRequest = shallowRef<{ answer: (mayLeave: boolean) => void }>()

/**
 * To be asked before the page loads anew or another workspace opens.
 * Nothing runs afterwards when it answers yes: all is finished, or the user has agreed to stop it.
 */
export async function mayLeavePage(): Promise<boolean> {
  for (const { mayLeave } of unsavedWork()) {
    if (!await mayLeave())
      return false
  }
  if (jobsInTheWay.value.length > 0) {
    leaveRequest.value?.answer(false)
    const mayLeave = await new Promise<boolean>(answer => leaveRequest.value = { answer })
    leaveRequest.value = undefined
    if (!mayLeave)
      return false
  }
  await stopAllJobs()
  return true
}
