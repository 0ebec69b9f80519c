import type { DesktopArea, NotifyToWindow } from '#main/shell/channelRegistry.ts'
import type { ConfigStore } from '#main/shell/configStore.ts'
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import { handleAll } from '#main/shell/channelRegistry.ts'
import { createProcessGuard } from '#main/shell/system/processGuard.ts'
import { createCLIProxy } from './cliproxy/cliProxy.ts'
import { createHFCacheDownloader } from './hfcache/hfCacheDownloader.ts'
import { createLlamaCpp } from './llamacpp/llamaCpp.ts'
import { createLocalAI } from './localai/localAI.ts'
import { createMLX } from './mlx/mlx.ts'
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
  const end = new AbortController()
  const downloader = createHFCacheDownloader({ userDataPath, log: createLog('hf-cache') })
  const llamaCpp = createLlamaCpp({ userDataPath, store, guard, downloader, notifyToWindow, log: createLog('llamacpp') })
  const localAI = createLocalAI({ userDataPath, store, guard, downloader, notifyToWindow, log: createLog('localAI') })
  const mlx = createMLX({ userDataPath, store, guard, downloader, notifyToWindow, log: createLog('mlx') })
  const cliProxy = createCLIProxy({ userDataPath, store, guard, notifyToWindow, log: createLog('zivuCliProxy') })
  const services = [llamaCpp.service, localAI.service, mlx.service, cliProxy.service]
  const modelHubJobs = createModelHubJobs({
    downloader,
    destinations: { llamacpp: llamaCpp.modelDestination, localai: localAI.modelDestination, mlx: mlx.modelDestination },
    discardInterrupted: localAI.discardInterrupted,
    end: end.signal,
    notifyToWindow,
    log: createLog('modelHub'),
  })

  return {
    register(channels) {
      llamaCpp.register(channels)
      localAI.register(channels)
      mlx.register(channels)
      cliProxy.register(channels)
      handleAll(channels, modelHubJobs)
    },
    async init() {
      await Promise.all(services.map(service => service.init()))
    },
    clearData: cliProxy.service.forgetSignIns,
    async resetSettings() {
      await Promise.all(services.map(service => service.rest()))
    },
    async stop() {
      end.abort()
      await Promise.all([downloader.stop(), ...services.map(service => service.stop())])
      guard.stop()
    },
  }
}
