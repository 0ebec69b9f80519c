/*
 * Starts the setup and the update of the MLX server and follows them through events. The shared
 * setup code keeps the state of the installation, while this store sends the requests and feeds it
 * what the desktop process reports. A model to pull along goes through the controls and the record
 * of the models store.
 */
import type { LocalArchivePaths } from '#shared/engines/engineSetup.ts'
import type { SetupWithModel } from '../jobs/engineSetup.ts'
import { defineStore } from 'pinia'
import { MLX_IPC_CHANNELS } from '#shared/channels/mlx.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { createEngineSetup } from '../jobs/engineSetup.ts'
import { useBegunMLXInstallsStore, useMLXModelsStore } from './mlxModelsStore.ts'
import { useMLXServiceStore } from './mlxServiceStore.ts'

interface Build { localArchivePaths?: LocalArchivePaths }

/** Brings the MLX server to this machine, and newer ones in its place. */
export const useMLXSetupStore = defineStore('mlxSetup', () => {
  const models = useMLXModelsStore()
  const { installation, startSetup, forceUpdate, ...setup } = createEngineSetup<Build>({
    engine: 'mlx',
    service: useMLXServiceStore(),
    labelOfModel: modelId => modelId,
    controlsOfModel: models.controlsOfDownload,
    begun: useBegunMLXInstallsStore(),
    checkModels: models.checkModels,
    // Sent without waiting for an answer: the outcome comes as an event, so `listen` must have run
    // before a setup or an update starts.
    sendSetup: ({ modelToPull }, build) => requireDesktopApi().send(MLX_IPC_CHANNELS.START_SETUP, { modelToPull, ...build }),
    sendUpdate: build => requireDesktopApi().send(MLX_IPC_CHANNELS.FORCE_UPDATE, build),
    successMessage: 'onboard.desktop.setupMLX.successMessage',
  })

  function listen(): void {
    const desktop = requireDesktopApi()
    // Progress has one channel, but the end has three, since an installed server, a finished setup
    // and an update are each handled differently.
    desktop.on(MLX_IPC_CHANNELS.ON_DOWNLOAD_PROGRESS, (_, { progress }) => setup.onProgress(progress))
    desktop.on(MLX_IPC_CHANNELS.ON_INSTALL_COMPLETE, (_, result) => void setup.onInstalled(result))
    desktop.on(MLX_IPC_CHANNELS.ON_SETUP_COMPLETE, (_, result) => void setup.onSetUp(result))
    desktop.on(MLX_IPC_CHANNELS.ON_FORCE_UPDATE_COMPLETE, (_, result) => void setup.onUpdated(result))
    setup.listenForReconnection()
  }

  return {
    installation,
    // The archive paths are split off because they belong to the build, not to the model request.
    // Called with nothing, it sets up the server without a model.
    startMLXSetup: ({ localArchivePaths, ...request }: SetupWithModel & Build = {}) => startSetup(request, { localArchivePaths }),
    forceUpdateMLXService: (build: Build = {}) => forceUpdate(build),
    listen,
  }
})
