/*
 * Fits the shared engine setup to LLaMA.cpp. Requests enter through the two returned methods, and
 * progress and results leave as messages to the window. The page speaks of `modelFile` where the
 * shared setup knows `modelToPull`, so the name is translated on the way in and again on the way
 * out.
 */
import type { NotifyToWindow } from '#main/shell/channelRegistry.ts'
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { LlamaCppMessages, LlamaCppSetupRequest } from '#shared/channels/llamaCpp.ts'
import type { EngineDownloads } from '../modelhub/engineDownloads.ts'
import type { LlamaCppService } from './llamaCppService.ts'
import type { LlamaCppSettings } from './llamaCppSettings.ts'
import { LLAMACPP_IPC_CHANNELS } from '#shared/channels/llamaCpp.ts'
import { createEngineSetup } from '../install/engineSetup.ts'

interface SetupOptions {
  service: Pick<LlamaCppService, 'installAndStart'>
  settings: LlamaCppSettings
  downloads: EngineDownloads
  notifyToWindow: NotifyToWindow
  log: DesktopLogger
}

type Build = NonNullable<Parameters<LlamaCppMessages[typeof LLAMACPP_IPC_CHANNELS.FORCE_UPDATE]>[0]>

export function createLlamaCppSetup({ service, settings, downloads, notifyToWindow, log }: SetupOptions) {
  const setup = createEngineSetup<Build>({
    name: 'LLaMA.cpp',
    installAndStart: service.installAndStart,
    settings,
    downloads,
    tell: {
      // Each report goes out on two channels, bare on the first and wrapped in an object on the
      // second.
      progress(progress) {
        notifyToWindow(LLAMACPP_IPC_CHANNELS.ON_DOWNLOAD_PROGRESS, progress)
        notifyToWindow(LLAMACPP_IPC_CHANNELS.ON_INSTALLATION_PROGRESS, { progress })
      },
      installed: result => notifyToWindow(LLAMACPP_IPC_CHANNELS.ON_INSTALL_COMPLETE, result),
      // A result without `data` keeps it undefined; otherwise `modelFile` is added beside
      // `modelToPull`.
      setUp: ({ data, ...result }) =>
        notifyToWindow(LLAMACPP_IPC_CHANNELS.ON_SETUP_COMPLETE, { ...result, data: data && { ...data, modelFile: data.modelToPull } }),
      updated: result => notifyToWindow(LLAMACPP_IPC_CHANNELS.ON_FORCE_UPDATE_COMPLETE, result),
    },
    log,
  })

  return {
    // With `||` an empty `modelToPull` also gives way to `modelFile`.
    setUp: ({ modelFile, variant, localArchivePaths, ...request }: LlamaCppSetupRequest) =>
      setup.setUp({ ...request, modelToPull: request.modelToPull || modelFile }, { variant, localArchivePaths }),
    forceUpdate: (build: Build = {}) => setup.forceUpdate(build),
  }
}
