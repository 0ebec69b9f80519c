import type { LocalArchivePaths } from '#shared/engines/engineSetup.ts'
import type { LlamaCppVariant } from '#shared/engines/llamaCpp.ts'
import type { SetupWithModel } from '../jobs/engineSetup.ts'
import { useSessionStorage } from '@vueuse/core'
import { defineStore } from 'pinia'
import { LLAMACPP_IPC_CHANNELS } from '#shared/channels/llamaCpp.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { createEngineSetup } from '../jobs/engineSetup.ts'
import { useBegunInstallsStore } from './begunInstallsStore.ts'
import { useLlamaCppModelsStore } from './llamaCppModelsStore.ts'
import { useLlamaCppServiceStore } from './llamaCppServiceStore.ts'
import { modelLabelOf } from './modelOrigin.ts'

interface Build { variant?: LlamaCppVariant, localArchivePaths?: LocalArchivePaths }

interface LlamaCppSetup extends SetupWithModel, Build {}

/** Brings the llama.cpp server to this machine, and newer ones in its place. */
export const useLlamaCppSetupStore = defineStore('llamaCppSetup', () => {
  /** The end of a setup is told only once. If no page was open then, the next one looks for what the setup has brought. */
  const isBegun = useSessionStorage('llamaCppSetup.isBegun', false)
  const models = useLlamaCppModelsStore()
  const server = useLlamaCppServiceStore()
  const { installation, startSetup, forceUpdate, ...setup } = createEngineSetup<Build>({
    engine: 'llamacpp',
    service: server,
    labelOfModel: modelLabelOf,
    controlsOfModel: models.controlsOfDownload,
    begun: useBegunInstallsStore(),
    checkModels: models.checkModels,
    // An installed program that does not run counts as missing, and has to be replaced.
    sendSetup(request, build) {
      isBegun.value = true
      requireDesktopApi().send(LLAMACPP_IPC_CHANNELS.START_SETUP, { forceInstall: server.info !== undefined && !server.isInstalled, ...request, ...build })
    },
    sendUpdate: build => requireDesktopApi().send(LLAMACPP_IPC_CHANNELS.FORCE_UPDATE, build),
    successMessage: 'onboard.desktop.setupLlamaCpp.successMessage',
  })

  function listen(): void {
    const desktop = requireDesktopApi()
    desktop.on(LLAMACPP_IPC_CHANNELS.ON_INSTALLATION_PROGRESS, (_, { progress }) => setup.onProgress(progress))
    desktop.on(LLAMACPP_IPC_CHANNELS.ON_INSTALL_COMPLETE, (_, result) => void setup.onInstalled(result))
    desktop.on(LLAMACPP_IPC_CHANNELS.ON_SETUP_COMPLETE, (_, result) => void setup.onSetUp(result).then(() => (isBegun.value = false)))
    desktop.on(LLAMACPP_IPC_CHANNELS.ON_FORCE_UPDATE_COMPLETE, (_, result) => void setup.onUpdated(result))
    setup.listenForReconnection()
  }

  return {
    installation,
    isBegun,
    startLlamaCppSetup: ({ variant, localArchivePaths, ...request }: LlamaCppSetup = {}) => startSetup(request, { variant, localArchivePaths }),
    forceUpdateLlamaCppService: (build: Build = {}) => forceUpdate(build),
    listen,
  }
})
