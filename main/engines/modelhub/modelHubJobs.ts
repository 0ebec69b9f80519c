/*
 * Runs model downloads as jobs, which the window starts, steers and lists through the returned
 * channel handlers. `download` joins a running job or registers a new one; `run` then finds the
 * engine's destination, fetches the files or pulls from Ollama, and activates the result. Progress
 * goes through `tell`, which merges each record into `job.last` and sends the whole to the window.
 * A job stays in `jobs` until its run has settled; after a failure it moves to `failed`, where
 * `cancel` can still reach it.
 */
import type { NotifyToWindow } from '#main/shell/channelRegistry.ts'
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { ModelHubRequests } from '#shared/channels/modelHub.ts'
import type { IpcStatusResult } from '#shared/channels/statusResult.ts'
import type { HFDownloadProgress, ModelEngine, ModelHubDownloadPhase, ModelHubDownloadProgress, ModelHubDownloadRequest } from '#shared/engines/modelDownload.ts'
import type { HFCacheDownloader } from '../hfcache/hfCacheDownloader.ts'
import { MODEL_HUB_IPC_CHANNELS } from '#shared/channels/modelHub.ts'
import { DownloadCancelled } from '../hfcache/hfCacheDownloader.ts'

/**
 * One step's news. What it leaves out keeps its last value, apart from the speed, the remaining
 * time and the two flags that `tell` resets.
 */
type JobRecord = Partial<ModelHubDownloadProgress> & { phase: ModelHubDownloadPhase }

/** Where an engine's models go, and what follows once one is there. */
export interface ModelDestination {
  format: 'gguf' | 'safetensors'
  /**
   * Asked anew for each download.
   */
  cacheFolder: () => string | Promise<string>
  /**
   * Part of the job: if it throws, the job counts as failed although the files have arrived.
   */
  activate: (snapshotFolder: string, reference: string) => Promise<void>
  /** Fetches a model of Ollama's library. */
  pull?: (model: string) => Promise<void>
}

export interface DestinationRequest extends Pick<ModelHubDownloadRequest, 'modelUrl' | 'projector' | 'setUpEngine' | 'targetOllama'> {
  /** Aborts when the user cancels a job whose last record says that it can be cancelled. */
  signal: AbortSignal
  /**
   * Reports steps that come before the download. A record must say `cancellable: true` itself, or
   * the job cannot be cancelled during that step.
   */
  tell: (record: JobRecord) => void
}

/** For an engine that does more than to find the files. Fails when nobody could use what would be downloaded. */
export type DestinationOf = (request: DestinationRequest) => Promise<ModelDestination>

interface ModelHubJobsOptions {
  downloader: HFCacheDownloader
  /** An engine without a destination takes no models. */
  destinations: Partial<Record<ModelEngine, ModelDestination | DestinationOf>>
  /** Deletes what an earlier run of the program has left of a download. */
  discardInterrupted?: (reference: string) => Promise<void>
  /** Aborted when the program ends. What is cut by that has not failed. */
  end?: AbortSignal
  notifyToWindow: NotifyToWindow
  log: Pick<DesktopLogger, 'info' | 'error'>
}

type Answer = ReturnType<ModelHubRequests[typeof MODEL_HUB_IPC_CHANNELS.DOWNLOAD_MODEL]>

interface Job {
  jobId: string
  modelId: string
  modelUrl: string
  /**
   * The merged record as last sent. It is sent again when a request joins the job.
   */
  last: ModelHubDownloadProgress
  /** Aborted once the user has cancelled it, or has closed it after a failure. */
  work: AbortController
  /**
   * Settles after the job has left `jobs`, with one answer shared by all who asked for it.
   */
  done: Promise<Answer>
}

const ENGINE_NAMES: Record<ModelEngine, string> = { mlx: 'MLX', llamacpp: 'LLaMA.cpp', localai: 'Ollama' }
/**
 * Used when a request names no engine. An Intel Mac reports `darwin` and `x64`, so it gets
 * `localai`.
 */
const DEFAULT_ENGINE: ModelEngine = process.platform === 'darwin' && process.arch === 'arm64' ? 'mlx' : 'localai'

/**
 * Prefers the figures for the whole download and falls back to those without "overall" in their
 * name. While finalizing, the job can be neither cancelled nor paused.
 */
function describe(progress: HFDownloadProgress): JobRecord {
  // A null `etaSeconds` makes the spread below add no key at all, so no remaining time is shown.
  return {
    phase: progress.phase === 'finalizing' ? 'verifying' : progress.phase,
    overallPercent: progress.overallPercentage ?? progress.percentage ?? 0,
    bytesDownloaded: progress.overallDownloadedBytes,
    bytesTotal: progress.overallTotalBytes ?? 0,
    speedBps: progress.overallSpeed ?? progress.speed,
    ...progress.etaSeconds !== null && { etaSeconds: progress.etaSeconds },
    currentFile: progress.fileName,
    currentFileIndex: progress.currentFile,
    filesCompleted: progress.filesCompleted,
    filesTotal: progress.totalFiles,
    cancellable: progress.phase !== 'finalizing',
    pausable: progress.phase === 'downloading',
    downloadController: 'modelHub',
  }
}

/** Downloads of models for all engines, each told to the window under its own name. */
export function createModelHubJobs({ downloader, destinations, discardInterrupted, end, notifyToWindow, log }: ModelHubJobsOptions) {
  const jobs = new Map<string, Job>()
  /** What has arrived of failed jobs waits for the next try. */
  const failed = new Map<string, Job>()

  // Speed and remaining time hold only for the moment, so they are dropped unless the new record
  // brings them. The flags fall back to false: `{ phase: 'activating', overallPercent: 98 }` keeps
  // the byte counts but ends cancelling and pausing.
  function tell(job: Job, record: JobRecord): void {
    const { speedBps, etaSeconds, ...last } = job.last
    job.last = { ...last, cancellable: false, pausable: false, ...record }
    notifyToWindow(MODEL_HUB_IPC_CHANNELS.ON_DOWNLOAD_PROGRESS, job.last)
  }

  // The answer comes when the job has ended, not when it has begun.
  function download(request: ModelHubDownloadRequest): Answer | Promise<Answer> {
    const { modelId, modelUrl, jobId = modelId, displayName = modelId, source = 'huggingface', engine = DEFAULT_ENGINE, targetOllama } = request
    if (source === 'ollama' && engine !== 'localai')
      return { status: 400, message: 'Ollama pulls are only supported by Local AI.' }
    const running = jobs.get(jobId)
    // A cancelled job is still winding down under this id. The request is judged afresh
    // afterwards, because another one that waited too may have registered a new job by then.
    if (running?.work.signal.aborted)
      return running.done.then(() => download(request))
    if (running && running.modelUrl !== modelUrl)
      return { status: 409, message: `Download already in progress for ${jobId}` }
    if (running) {
      // The page may have been reloaded and not know of the job.
      notifyToWindow(MODEL_HUB_IPC_CHANNELS.ON_DOWNLOAD_PROGRESS, running.last)
      // Asking again for a paused download resumes it; in other phases this does nothing.
      control(jobId, 'paused', downloader.resumeDownload)
      return running.done
    }
    // `done` is a placeholder, since `run` needs the job before its promise exists.
    const job: Job = {
      jobId,
      modelId,
      modelUrl,
      last: {
        jobId,
        modelId,
        displayName,
        engine,
        source,
        format: source === 'ollama' ? 'ollama' : engine === 'mlx' ? 'safetensors' : 'gguf',
        sourceUrl: modelUrl,
        providerId: targetOllama?.providerId,
        installTarget: targetOllama ? 'remote' : 'local',
        phase: 'preparing',
      },
      work: new AbortController(),
      done: Promise.resolve({ status: 200 }),
    }
    // The new try replaces the failed one, which `cancel` would otherwise still find after a
    // success.
    failed.delete(jobId)
    jobs.set(jobId, job)
    // The removal belongs to `done`, so whoever has waited for it finds the id free.
    job.done = run(job, request, engine).finally(() => jobs.delete(jobId))
    return job.done
  }

  // Turns failures into answers with a status instead of rejecting.
  async function run(job: Job, { modelUrl, projector, source, setUpEngine, targetOllama }: ModelHubDownloadRequest, engine: ModelEngine): Promise<Answer> {
    const data = { jobId: job.jobId, modelId: job.modelId, engine }
    log.info(`Downloading ${job.modelId} via ${engine} from ${modelUrl}`)
    tell(job, { phase: 'preparing', overallPercent: 0, bytesDownloaded: 0, bytesTotal: 0, cancellable: true })
    try {
      const found = destinations[engine]
      if (!found)
        throw new Error(`${ENGINE_NAMES[engine]} service is not available.`)
      // A function may first prepare the engine, and can stop early through the signal.
      const destination = typeof found === 'function'
        ? await found({ modelUrl, projector, setUpEngine, targetOllama, signal: job.work.signal, tell: record => tell(job, record) })
        : found
      if (source === 'ollama') {
        await destination.pull?.(modelUrl)
      }
      else {
        const snapshotFolder = await downloader.downloadModel({
          reference: modelUrl,
          projector,
          cacheFolder: await destination.cacheFolder(),
          format: destination.format,
          // The catch block tells of a cancellation, so the downloader's own record of it is
          // dropped.
          onProgress: progress => progress.phase !== 'cancelled' && tell(job, describe(progress)),
          signal: job.work.signal,
        })
        // From here on `cancel` answers 404, as this record does not allow it.
        tell(job, { phase: 'activating', overallPercent: 98 })
        await destination.activate(snapshotFolder, modelUrl)
      }
      tell(job, { phase: 'done', overallPercent: 100 })
      return { status: 200, message: 'Model installed successfully', data }
    }
    catch (error) {
      // Comes first, because an aborted step may throw some other error than `DownloadCancelled`,
      // which must not be shown as a failure.
      if (error instanceof DownloadCancelled || job.work.signal.aborted) {
        log.info(`The download of ${job.modelId} was cancelled`)
        tell(job, { phase: 'cancelled' })
        return { status: 200, message: 'Download cancelled successfully', data }
      }
      // Neither told to the window nor kept in `failed`.
      if (end?.aborted)
        return { status: 503, message: 'The program ends', data }
      const { message } = error as Error
      log.error(`The download of ${job.modelId} failed:`, error)
      failed.set(job.jobId, job)
      tell(job, { phase: 'error', overallPercent: 0, bytesDownloaded: 0, bytesTotal: 0, errorMessage: message })
      return { status: 500, message, data }
    }
  }

  // Takes a job's id or a model's id for running jobs, but only a job's id for failed ones.
  function cancel(id: string, modelUrl?: string): IpcStatusResult<{ jobId: string, modelId: string }> {
    const job = jobs.get(id) ?? [...jobs.values()].find(({ modelId }) => modelId === id) ?? failed.get(id)
    // No job is known, as after a restart, but the address is enough to discard leftovers. The
    // answer does not wait for that, and a failure is only logged.
    if (!job && modelUrl && discardInterrupted) {
      void discardInterrupted(modelUrl).catch(error => log.info(`What has arrived of ${modelUrl} stays: ${error.message}`))
      return { status: 200, message: 'Cancellation requested' }
    }
    // A running job must be cancellable. A failed one never is, since its error record resets the
    // flag, so the right side runs and takes it out of `failed`.
    if (!job || !(job.last.cancellable || failed.delete(job.jobId)))
      return { status: 404, message: 'No active download found for this model' }
    // A failed job has no run left that would follow this with `cancelled`.
    if (jobs.has(job.jobId))
      tell(job, { phase: 'cancelling' })
    job.work.abort()
    return { status: 200, message: 'Cancellation requested', data: { jobId: job.jobId, modelId: job.modelId } }
  }

  /** Checks the phase, since another engine may be downloading the same file before this job does. */
  function control(jobId: string, phase: ModelHubDownloadPhase, change: (download: { modelId: string }) => boolean): boolean {
    const job = jobs.get(jobId)
    // The downloader knows a download by its address, which is therefore passed as `modelId`. An
    // unknown job gives false.
    return job?.last.phase === phase && change({ modelId: job.modelUrl })
  }

  return {
    [MODEL_HUB_IPC_CHANNELS.DOWNLOAD_MODEL]: download,
    [MODEL_HUB_IPC_CHANNELS.CANCEL_DOWNLOAD]: ({ modelId, modelUrl }: { modelId: string, modelUrl?: string }) => cancel(modelId, modelUrl),
    [MODEL_HUB_IPC_CHANNELS.PAUSE_DOWNLOAD]: ({ jobId }: { jobId: string }): IpcStatusResult => control(jobId, 'downloading', downloader.pauseDownload)
      ? { status: 200, message: 'Pausing download' }
      : { status: 409, message: 'This download cannot be paused at its current stage.' },
    [MODEL_HUB_IPC_CHANNELS.RESUME_DOWNLOAD]: ({ jobId }: { jobId: string }): IpcStatusResult => control(jobId, 'paused', downloader.resumeDownload)
      ? { status: 200, message: 'Resuming download' }
      : { status: 409, message: 'This download is not paused.' },
    // Failed jobs are not listed.
    [MODEL_HUB_IPC_CHANNELS.LIST_DOWNLOADS]: () => [...jobs.values()].map(({ last }) => last),
  }
}
