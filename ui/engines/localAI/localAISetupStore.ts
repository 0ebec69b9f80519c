/*
 * Runs the installation and update of Local AI on top of the shared engine setup. Requests are
 * sent to the desktop process without waiting, and the outcome comes back as events, so `listen`
 * has to be called before a setup can be followed to its end. `installation` is the shared state:
 * it is set while a setup is under way, and `installAndStart` waits for it to clear.
 */
import type { LocalAIInstallRequest } from '#shared/channels/localAI.ts'
import { until } from '@vueuse/core'
import { defineStore } from 'pinia'
import { LOCAL_AI_IPC_CHANNELS } from '#shared/channels/localAI.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { Result } from '#ui/core/result.ts'
import { createEngineSetup } from '../jobs/engineSetup.ts'
import { checkLocalAIModels } from './checkLocalAIModels.ts'
import { useLocalAIServiceStore } from './localAIServiceStore.ts'

/** Brings Ollama to this machine, and newer ones in its place. Downloads of models install it themselves. */
export const useLocalAISetupStore = defineStore('localAISetup', () => {
  const service = useLocalAIServiceStore()
  const { installation, startSetup, forceUpdate, ...setup } = createEngineSetup<LocalAIInstallRequest>({
    engine: 'localai',
    service,
    labelOfModel: modelId => modelId,
    controlsOfModel: () => ({}),
    begun: { requests: {}, remember() {}, forget() {} },
    checkModels: checkLocalAIModels,
    sendSetup: (_, build) => requireDesktopApi().send(LOCAL_AI_IPC_CHANNELS.START_SETUP, build),
    sendUpdate: build => requireDesktopApi().send(LOCAL_AI_IPC_CHANNELS.FORCE_UPDATE, build),
    successMessage: 'onboard.desktop.setupLocalAI.successMessage',
  })

  /** Ends when the engine runs. */
  async function installAndStart(): Promise<void> {
    // Joins a setup that is already under way instead of starting a second one.
    if (!installation.value)
      await Result.orThrow(startSetup({ skipSuccessToast: true }, {}))
    // An empty `installation` says that the setup is over, not that it worked. Hence the state is
    // asked for afresh, and an engine that does not run is reported with the service's own
    // problem.
    await until(installation).toBe(undefined)
    await Result.orThrow(service.refresh())
    if (!service.isRunning)
      throw new Error(service.problem)
  }

  function listen(): void {
    const desktop = requireDesktopApi()
    desktop.on(LOCAL_AI_IPC_CHANNELS.ON_INSTALLATION_PROGRESS, (_, percent) => setup.onProgress(percent))
    desktop.on(LOCAL_AI_IPC_CHANNELS.ON_INSTALL_COMPLETE, (_, result) => void setup.onInstalled(result))
    // The installation is dealt with to its end before the setup is concluded; the order matters
    // because both get the same result.
    desktop.on(LOCAL_AI_IPC_CHANNELS.ON_SETUP_COMPLETE, (_, result) => void setup.onInstalled(result).then(() => setup.onSetUp(result)))
    desktop.on(LOCAL_AI_IPC_CHANNELS.ON_FORCE_UPDATE_COMPLETE, (_, result) => void setup.onUpdated(result))
    setup.listenForReconnection()
  }

  return {
    installation,
    startLocalAISetup: (build: LocalAIInstallRequest = {}) => startSetup({}, build),
    installAndStart,
    forceUpdateLocalAIService: (build: LocalAIInstallRequest = {}) => forceUpdate(build),
    listen,
  }
})
