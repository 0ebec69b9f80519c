import type { LlamaCppRequests } from '#shared/channels/llamaCpp.ts'
import type { IpcStatusResult } from '#shared/channels/statusResult.ts'
import type { NotifyToWindow } from '../../shell/channelRegistry.ts'
import type { DesktopLogger } from '../../shell/log/desktopLogger.ts'
import type { HFCacheDownloader } from '../hfcache/hfCacheDownloader.ts'
import type { ModelDestination } from '../modelhub/modelHubJobs.ts'
import type { ModelsEngine } from './modelsEngine.ts'
import { join, sep } from 'node:path'
import { LLAMACPP_IPC_CHANNELS } from '#shared/channels/llamaCpp.ts'
import { parseModelRef } from '#shared/engines/modelReference.ts'
import { DownloadCancelled } from '../hfcache/hfCacheDownloader.ts'

interface ModelsDownloadsOptions {
  engine: ModelsEngine
  downloader: HFCacheDownloader
  notifyToWindow: NotifyToWindow
  log: Pick<DesktopLogger, 'info' | 'warn' | 'error'>
}

type DownloadRequest = Parameters<LlamaCppRequests[typeof LLAMACPP_IPC_CHANNELS.DOWNLOAD_MODEL]>[0]

/** Brings models from the hub to where the engine finds them, and makes the engine use them. */
export function createModelsDownloads({ engine, downloader, notifyToWindow, log }: ModelsDownloadsOptions) {
  /** Cancelled before their download began. */
  const cancelledEarly = new Set<string>()
  let lastActivation = Promise.resolve()

  async function activate(snapshotFolder: string, reference: string): Promise<void> {
    const brought = (await engine.listModels()).filter(({ path }) => path.startsWith(snapshotFolder + sep))
    const { specificFile } = parseModelRef(reference)
    // Other files of the same commit may lie there from before.
    const model = brought.find(({ path }) => specificFile !== undefined && path === join(snapshotFolder, specificFile)) ?? brought[0]
    if (!model)
      return log.warn(`No GGUF/GGML file found in ${snapshotFolder} after download.`)
    await engine.updateModelConfigs(model.isEmbedding ? {} : { modelFile: model.path })
    await engine.startIfStopped()
  }

  /** Both ways of downloading end in it. One after the other: the second must not start a server that is starting. */
  const destination = {
    format: 'gguf',
    cacheFolder: () => join(engine.modelsFolder(), 'hub'),
    activate: (snapshotFolder, reference) => lastActivation = lastActivation
      .then(() => activate(snapshotFolder, reference))
      // The model is there, and the next change of the engine's models finds it.
      .catch(error => log.warn('Failed to set downloaded model as active model. Error:', error)),
  } satisfies ModelDestination

  return {
    destination,

    async download({ modelId, downloadUrl = modelId, projector }: DownloadRequest): Promise<IpcStatusResult<{ modelPath: string }>> {
      log.info(`Downloading LLaMA.cpp model: ${modelId} from ${downloadUrl}`)
      cancelledEarly.delete(downloadUrl)
      try {
        const modelPath = await downloader.downloadModel({
          reference: downloadUrl,
          projector,
          cacheFolder: destination.cacheFolder(),
          format: destination.format,
          onProgress: progress => notifyToWindow(LLAMACPP_IPC_CHANNELS.ON_MODEL_DOWNLOAD_PROGRESS, { modelId, downloadUrl, progress }),
        })
        log.info('LLaMA.cpp model downloaded successfully to:', modelPath)
        await destination.activate(modelPath, downloadUrl)
        return { status: 200, message: 'Model downloaded successfully', data: { modelPath } }
      }
      catch (error) {
        if (error instanceof DownloadCancelled)
          return { status: 200, message: 'Download cancelled successfully' }
        log.error('Failed to download LLaMA.cpp model:', error)
        return { status: 500, message: (error as Error).message || 'Failed to download LLaMA.cpp model' }
      }
    },

    cancel(key: string): IpcStatusResult {
      if (downloader.cancelDownload(key))
        return { status: 200, message: 'Download cancelled' }
      cancelledEarly.add(key)
      return { status: 200, message: 'Cancel registered' }
    },

    /** For a setup, which installs the engine first: whether its model was called off meanwhile. Tells it once. */
    wasCancelledEarly: (key: string): boolean => cancelledEarly.delete(key),

    pause: (key: string): IpcStatusResult => downloader.pauseDownload({ modelId: key }) ? { status: 200 } : { status: 409, message: 'This download cannot be paused at its current stage.' },
    resume: (key: string): IpcStatusResult => downloader.resumeDownload({ modelId: key }) ? { status: 200 } : { status: 409, message: 'This download is not paused.' },
  }
}
