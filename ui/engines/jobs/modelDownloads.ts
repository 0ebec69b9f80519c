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
  /** The key by which the desktop process and the jobs know a download. */
  keyOf: (request: Request) => string
  labelOf: (request: Request) => string
  /** Answers when the download has ended, without data when it was cancelled. */
  download: (request: Request) => Promise<IpcStatusResult>
  control: Record<'pause' | 'resume' | 'cancel', (download: { modelId: string }) => Promise<IpcStatusResult>>
  begun: { requests: Record<string, BegunInstall<Request>>, remember: (key: string, request: Request, problem?: string) => void, forget: (key: string) => void }
  isInstalled: (key: string) => boolean
  refresh: () => Promise<unknown>
  /** Called after anything that brings models. */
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

/** Downloads of models through an engine's own channels. The desktop process runs them, even while no page is open. */
export function createModelDownloads<Request extends { modelId: string, label?: string }>(
  { engine, format, keyOf, labelOf, download, control, begun, isInstalled, refresh, checkModels }: ModelDownloadsOptions<Request>,
) {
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
    const job = { jobId: key, displayName: labelOf(request), engine, source: 'huggingface', format } as const
    if (!jobs.begin(job, { ...controls(key), retry: () => void install(request) }))
      return Result.err(new Error('Model download already in progress'))
    begun.remember(key, request)

    const ended = await Result.from(() => download(request))
    // Without an answer the download may go on, and after the program's end (503) the next start can go on with it.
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

  /** `request` would start the same download, as far as the event tells. */
  function hear(progress: HFDownloadProgress, request: Request): void {
    const key = keyOf(request)
    if (jobs.update(key, describe(progress)) || (progress.phase !== 'preparing' && progress.phase !== 'downloading'))
      return
    // The page was reloaded, or the answer was lost. Requesting the model again joins the running download.
    void install(begun.requests[key] ?? { ...request, label: jobs.find(key)?.displayName })
  }

  /** What had arrived stays, and the user decides whether it goes on. */
  function showFailed(key: string, request: Request, problem: string): void {
    const job = { jobId: key, displayName: labelOf(request), engine, source: 'huggingface', format } as const
    if (!jobs.begin(job, { cancel: controls(key).cancel, retry: () => void install(request) }))
      return
    jobs.fail(key, problem)
    begun.remember(key, request, problem)
  }

  /** Returns whether the model has arrived while no page was open. Joining a paused download wakes it, so it is paused again. */
  async function takeUp(key: string, request: BegunInstall<Request>, isNewWindow: boolean): Promise<boolean> {
    if (request.problem && !isInstalled(key)) {
      showFailed(key, request, request.problem)
      return false
    }
    const { pause, resume } = controls(key)
    const wasPaused = (await Result.from(resume!)).isOk
    // An event of the running download has shown it meanwhile.
    if (!wasPaused && jobs.jobs.some(({ jobId }) => jobId === key))
      return false
    const isThere = isInstalled(key)
    // Other files that the model needs may still be coming.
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

  /** Called once per page, for downloads that an earlier page has begun. Running ones also show by their events. */
  async function takeUpBegun(): Promise<void> {
    // The program opens a new window when it starts, and then no earlier download is running.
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
