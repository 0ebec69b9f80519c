import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { IpcStatusResult } from '#shared/channels/statusResult.ts'
import type { HFDownloadProgress } from '#shared/engines/modelDownload.ts'
import type { HFCacheDownloader } from '../hfcache/hfCacheDownloader.ts'
import type { ModelDestination } from './modelHubJobs.ts'
import { DownloadCancelled, DownloadInterrupted } from '../hfcache/hfCacheDownloader.ts'

interface EngineDownloadsOptions {
  /** As users know the engine. */
  name: string
  destination: ModelDestination
  downloader: HFCacheDownloader
  onProgress: (download: { modelId: string, downloadUrl: string, progress: HFDownloadProgress }) => void
  log: Pick<DesktopLogger, 'info' | 'error'>
}

/** Downloads of models through an engine's own channels. Each is known by the address that was requested, or else by the model's id. */
export function createEngineDownloads({ name, destination, downloader, onProgress, log }: EngineDownloadsOptions) {
  /** Downloads that the user wants, failed ones included: what has arrived of them waits for the next try. */
  const wanted = new Map<string, AbortController>()

  /** Makes a download cancellable, even while its engine is still being installed. */
  function want(key: string): AbortSignal {
    const work = wanted.get(key) ?? new AbortController()
    wanted.set(key, work)
    return work.signal
  }

  const discardInterrupted = async (reference: string) =>
    downloader.discardInterrupted({ reference, cacheFolder: await destination.cacheFolder(), format: destination.format })

  return {
    want,

    /** Answers without data if the user has cancelled the download. */
    async download(
      { modelId, downloadUrl = modelId, projector, signal = want(downloadUrl) }: {
        modelId: string
        downloadUrl?: string
        projector?: string
        signal?: AbortSignal
      },
    ): Promise<IpcStatusResult<{ modelPath: string }>> {
      log.info(`Downloading ${name} model: ${modelId} from ${downloadUrl}`)
      try {
        const modelPath = await downloader.downloadModel({
          reference: downloadUrl,
          projector,
          cacheFolder: await destination.cacheFolder(),
          format: destination.format,
          onProgress: progress => onProgress({ modelId, downloadUrl, progress }),
          signal,
        })
        if (wanted.get(downloadUrl)?.signal === signal)
          wanted.delete(downloadUrl)
        log.info(`${name} model downloaded successfully to:`, modelPath)
        await destination.activate(modelPath, downloadUrl)
        return { status: 200, message: 'Model downloaded successfully', data: { modelPath } }
      }
      catch (error) {
        if (error instanceof DownloadCancelled)
          return { status: 200, message: 'Download cancelled successfully' }
        log.error(`Failed to download ${name} model:`, error)
        return { status: error instanceof DownloadInterrupted ? 503 : 500, message: (error as Error).message || `Failed to download ${name} model` }
      }
    },

    /** Also deletes what failed and interrupted downloads have left. */
    cancel(key: string): IpcStatusResult {
      wanted.get(key)?.abort()
      if (wanted.delete(key))
        return { status: 200, message: 'Download cancelled' }
      void discardInterrupted(key).catch(error => log.info(`What has arrived of ${key} stays: ${error.message}`))
      return { status: 200, message: 'Cancel registered' }
    },

    pause: (key: string): IpcStatusResult =>
      downloader.pauseDownload({ modelId: key }) ? { status: 200 } : { status: 409, message: 'This download cannot be paused at its current stage.' },
    resume: (key: string): IpcStatusResult =>
      downloader.resumeDownload({ modelId: key }) ? { status: 200 } : { status: 409, message: 'This download is not paused.' },
  }
}

export type EngineDownloads = ReturnType<typeof createEngineDownloads>
