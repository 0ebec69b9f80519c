import type { NotifyToWindow } from '#main/shell/channelRegistry.ts'
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { HFCacheDownloader } from '../hfcache/hfCacheDownloader.ts'
import type { ModelDestination } from '../modelhub/modelHubJobs.ts'
import type { ModelsEngine } from './modelsEngine.ts'
import { join, sep } from 'node:path'
import { LLAMACPP_IPC_CHANNELS } from '#shared/channels/llamaCpp.ts'
import { createOrder } from '#shared/createOrder.ts'
import { parseModelRef } from '#shared/engines/modelReference.ts'
import { createEngineDownloads } from '../modelhub/engineDownloads.ts'

interface ModelsDownloadsOptions {
  engine: ModelsEngine
  downloader: HFCacheDownloader
  notifyToWindow: NotifyToWindow
  log: Pick<DesktopLogger, 'info' | 'warn' | 'error'>
}

/** Brings models from the hub to where the engine finds them, and makes the engine use them. */
export function createModelsDownloads({ engine, downloader, notifyToWindow, log }: ModelsDownloadsOptions) {
  const inOrder = createOrder()

  async function activate(snapshotFolder: string, reference: string): Promise<void> {
    const brought = (await engine.listModels()).filter(({ path }) => path.startsWith(snapshotFolder + sep))
    const { specificFile } = parseModelRef(reference)
    // The folder may hold other models of the same commit.
    const model = brought.find(({ path }) => specificFile !== undefined && path === join(snapshotFolder, specificFile)) ?? brought[0]
    if (!model)
      return log.warn(`No GGUF/GGML file found in ${snapshotFolder} after download.`)
    await engine.updateModelConfigs(model.isEmbedding ? {} : { modelFile: model.path })
    await engine.startIfStopped()
  }

  /** Used by both ways of downloading. One model after the other: the second must not start a server that is starting. */
  const destination = {
    format: 'gguf',
    cacheFolder: async () => join(await engine.openModelsFolder(), 'hub'),
    activate: (snapshotFolder, reference) => inOrder(() => activate(snapshotFolder, reference))
      // The model is there, and the next change of the engine's models finds it.
      .catch(error => log.warn('Failed to set downloaded model as active model. Error:', error)),
  } satisfies ModelDestination

  return {
    destination,
    ...createEngineDownloads({
      name: 'LLaMA.cpp',
      destination,
      downloader,
      onProgress: progress => notifyToWindow(LLAMACPP_IPC_CHANNELS.ON_MODEL_DOWNLOAD_PROGRESS, progress),
      log,
    }),
  }
}
