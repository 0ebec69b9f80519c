import type { IpcStatusResult } from '#shared/channels/statusResult.ts'
import type { HFDownloadProgress, ModelEngine } from '#shared/engines/modelDownload.ts'
import type { BegunInstall } from './begunInstalls.ts'
import type { InstallJob, JobControls } from './installJobsStore.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { Result } from '#ui/core/result.ts'
import { engineLooks } from '../engineLooks.ts'
import { useInstallJobsStore } from './installJobsStore.ts'

interface ModelDownloadsOptions<Request> {
  engine: ModelEngine
  format: 'gguf' | 'safetensors'
  /** By this the desktop process knows a download, and so do the jobs. */
  keyOf: (request: Request) => string
  labelOf: (request: Request) => string
  /** Answers when the download has ended, without data when it was cancelled. */
  download: (request: Request) => Promise<IpcStatusResult>
  control: Record<'pause' | 'resume' | 'cancel', (download: { modelId: string }) => Promise<IpcStatusResult>>
  begun: { requests: Record<string, BegunInstall<Request>>, remember: (key: string, request: Request, problem?: string) => void, forget: (key: string) => void }
  isInstalled: (key: string) => boolean
  refresh: () => Promise<unknown>
  /** After anything that brings models. */
  checkModels: () => Promise<unknown>
}

const WINDOW_KEY = 'modelDownloads.window.'

export function requireSuccess({ status, message }: IpcStatusResult, failure: string): void {
  if (status !== 200)
    throw new Error(message || failure)
}

function describe({ phase, ...progress }: HFDownloadProgress): Partial<InstallJob> {
  return {
    phase: phase === 'finalizing' ? 'activating' : phase,
    overallPercent: progress.overallPercentage ?? progress.percentage ?? undefined,
    bytesDownloaded: progress.overallDownloadedBytes,
    bytesTotal: progress.overallTotalBytes ?? undefined,
    speedBps: progress.overallSpeed ?? undefined,
    etaSeconds: progress.etaSeconds ?? undefined,
    currentFile: progress.fileName,
  }
}

/** Models that an engine's own channels bring. The desktop process does it, also while no page is there. */
export function createModelDownloads<Request extends { modelId: string, label?: string }>({ engine, format, keyOf, labelOf, download, control, begun, isInstalled, refresh, checkModels }: ModelDownloadsOptions<Request>) {
  const jobs = useInstallJobsStore()
  const { label: engineLabel } = engineLooks[engine]

  /** What can be done with a download while it runs, whoever has begun it. */
  const controls = (key: string): JobControls => ({
    pause: async () => requireSuccess(await control.pause({ modelId: key }), 'This download cannot be paused at its current stage.'),
    resume: async () => requireSuccess(await control.resume({ modelId: key }), 'This download is not paused.'),
    async cancel() {
      requireSuccess(await control.cancel({ modelId: key }), `Failed to cancel ${engineLabel} model download`)
      begun.forget(key)
    },
  })

  /** Ends with the download, which may take hours; its job tells how it goes on. */
  async function install(request: Request): Promise<Result<undefined>> {
    const key = keyOf(request)
    if (!jobs.begin({ jobId: key, displayName: labelOf(request), engine, source: 'huggingface', format }, { ...controls(key), retry: () => void install(request) }))
      return Result.err(new Error('Model download already in progress'))
    begun.remember(key, request)

    const ended = await Result.from(() => download(request))
    // Without an answer it may go on, and what the end of the program cuts can go on with the next one.
    const isSettled = ended.isOk && ended.value.status !== 503
    if (isSettled)
      begun.forget(key)
    const answer = ended.unwrap(value => value, (error): IpcStatusResult => ({ status: 500, message: error.message }))
    // A cancelled download is no failure, it only brings no model.
    if (!answer.data && (answer.status === 200 || jobs.find(key)?.phase === 'cancelling')) {
      jobs.remove(key)
      return Result.ok()
    }
    if (answer.status !== 200) {
      const message = answer.message || `Failed to download ${engineLabel} model`
      jobs.fail(key, message)
      if (isSettled)
        begun.remember(key, request, message)
      return Result.err(new Error(message))
    }
    await checkModels()
    jobs.finish(key)
    return Result.ok()
  }

  /** `request` is what it would be asked for with, as far as the event tells it. */
  function hear(progress: HFDownloadProgress, request: Request): void {
    const key = keyOf(request)
    if (jobs.update(key, describe(progress)) || (progress.phase !== 'preparing' && progress.phase !== 'downloading'))
      return
    // Begun before the page was loaded anew, or its answer was lost. Who asks for it again waits for the same download.
    void install(begun.requests[key] ?? { ...request, label: jobs.find(key)?.displayName })
  }

  /** What had arrived stays, and the user decides whether it goes on. */
  function showFailed(key: string, request: Request, problem: string): void {
    if (!jobs.begin({ jobId: key, displayName: labelOf(request), engine, source: 'huggingface', format }, { cancel: controls(key).cancel, retry: () => void install(request) }))
      return
    jobs.fail(key, problem)
    begun.remember(key, request, problem)
  }

  /** Answers whether the model has come while no page was there. Who joins a paused download wakes it, so it is paused again. */
  async function takeUp(key: string, request: BegunInstall<Request>, isNewWindow: boolean): Promise<boolean> {
    if (request.problem && !isInstalled(key)) {
      showFailed(key, request, request.problem)
      return false
    }
    const { pause, resume } = controls(key)
    const wasPaused = (await Result.from(resume!)).isOk
    // It has told of itself meanwhile.
    if (!wasPaused && jobs.jobs.some(({ jobId }) => jobId === key))
      return false
    const isThere = isInstalled(key)
    // What a model needs beside its own file may still be coming.
    if (wasPaused || (isThere && (await Result.from(pause!)).isOk)) {
      void install(request)
      if (wasPaused)
        await jobs.pause(key)
      return false
    }
    if (isThere)
      begun.forget(key)
    else if (isNewWindow)
      showFailed(key, request, t('modelHub.localModels.job.interrupted'))
    return isThere
  }

  /** Once per page, for what an earlier one has begun. Downloads that run tell of themselves. */
  async function takeUpBegun(): Promise<void> {
    // The program opens a new one when it starts, and then nothing goes on that an earlier one has begun.
    const isNewWindow = sessionStorage.getItem(WINDOW_KEY + engine) === null
    sessionStorage.setItem(WINDOW_KEY + engine, 'open')
    const requests = Object.entries(begun.requests)
    if (requests.length === 0)
      return
    await refresh()
    if ((await Promise.all(requests.map(([key, request]) => takeUp(key, request, isNewWindow)))).includes(true))
      await checkModels()
  }

  return { controls, install, hear, takeUpBegun }
}
