import type { DesktopArea, NotifyToWindow } from '../shell/channelRegistry.ts'
import type { ConfigStore } from '../shell/configStore.ts'
import type { DesktopLogger } from '../shell/log/desktopLogger.ts'
import { handleAll } from '../shell/channelRegistry.ts'
import { createProcessGuard } from '../shell/system/processGuard.ts'
import { createHFCacheDownloader } from './hfcache/hfCacheDownloader.ts'
import { createLlamaCpp } from './llamacpp/llamaCpp.ts'
import { createModelHubJobs } from './modelhub/modelHubJobs.ts'

interface EnginesAreaOptions {
  userDataPath: string
  store: ConfigStore
  createLog: (scope: string) => DesktopLogger
  notifyToWindow: NotifyToWindow
}

/** Programs that run models on this machine, and the models' files. */
export function createEnginesArea({ userDataPath, store, createLog, notifyToWindow }: EnginesAreaOptions): DesktopArea {
  const guard = createProcessGuard()
  const downloader = createHFCacheDownloader({ log: createLog('hf-cache') })
  const llamaCpp = createLlamaCpp({ userDataPath, store, guard, downloader, notifyToWindow, log: createLog('llamacpp') })
  const modelHubJobs = createModelHubJobs({ downloader, destinations: { llamacpp: llamaCpp.modelDestination }, notifyToWindow, log: createLog('modelHub') })

  return {
    register(channels) {
      llamaCpp.register(channels)
      handleAll(channels, modelHubJobs)
    },
    init: llamaCpp.service.init,
    resetSettings: llamaCpp.service.rest,
    async stop() {
      await Promise.all([downloader.stop(), llamaCpp.service.stop()])
      guard.stop()
    },
  }
}
