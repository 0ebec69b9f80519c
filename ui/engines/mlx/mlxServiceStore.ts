/*
 * Connects the shared engine service to the MLX channels of the desktop process. The shared part
 * holds the info and the actions; this store supplies the requests and adds one computed flag.
 */
import type { MLXServiceConfig, MLXServiceInfo } from '#shared/engines/mlx.ts'
import { defineStore } from 'pinia'
import { computed } from 'vue'
import { MLX_IPC_CHANNELS } from '#shared/channels/mlx.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { createEngineService } from '../service/engineService.ts'

/** The MLX server of this machine: what it does, and how it is set. */
export const useMLXServiceStore = defineStore('mlxService', () => {
  const service = createEngineService<MLXServiceInfo, MLXServiceConfig>('MLX', {
    getInfo: () => requireDesktopApi().get(MLX_IPC_CHANNELS.GET_MLX_INFO),
    performServiceAction: request => requireDesktopApi().sendAndReceive(MLX_IPC_CHANNELS.PERFORM_SERVICE_ACTION, request),
    updateServiceConfigs: configs => requireDesktopApi().sendAndReceive(MLX_IPC_CHANNELS.UPDATE_SERVICE_CONFIGS, configs),
    updateModelsPath: request => requireDesktopApi().sendAndReceive(MLX_IPC_CHANNELS.UPDATE_MODELS_PATH, request),
    removeService: () => requireDesktopApi().get(MLX_IPC_CHANNELS.REMOVE_SERVICE),
  })
  // Info that is not loaded yet counts as not installed here. Callers that must tell unknown from
  // absent read `info?.isInstalled` instead, as the engine does.
  return { ...service, isInstalled: computed(() => service.info.value?.isInstalled === true) }
})
