import type { LocalAIModelConfigs, LocalAIServiceConfig, LocalAIServiceInfo } from '#shared/engines/localAI.ts'
import { defineStore } from 'pinia'
import { computed } from 'vue'
import { LOCAL_AI_IPC_CHANNELS } from '#shared/channels/localAI.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { Result } from '#ui/core/result.ts'
import { createEngineService } from '../service/engineService.ts'

/** The Ollama server that this program runs: what it does, and how it is set. */
export const useLocalAIServiceStore = defineStore('localAIService', () => {
  const { save, ...service } = createEngineService<LocalAIServiceInfo, LocalAIServiceConfig>('Local AI', {
    getInfo: () => requireDesktopApi().get(LOCAL_AI_IPC_CHANNELS.GET_LOCAL_AI_INFO),
    performServiceAction: request => requireDesktopApi().sendAndReceive(LOCAL_AI_IPC_CHANNELS.PERFORM_SERVICE_ACTION, request),
    updateServiceConfigs: configs => requireDesktopApi().sendAndReceive(LOCAL_AI_IPC_CHANNELS.UPDATE_SERVICE_CONFIGS, configs),
    updateModelsPath: request => requireDesktopApi().sendAndReceive(LOCAL_AI_IPC_CHANNELS.UPDATE_MODELS_PATH, request),
    removeService: () => requireDesktopApi().get(LOCAL_AI_IPC_CHANNELS.REMOVE_SERVICE),
  })

  return {
    ...service,
    isInstalled: computed(() => service.info.value?.isInstalled === true),
    /** The settings are added to requests to the models, so the engine need not restart. */
    updateModelConfigs: (configs: LocalAIModelConfigs) =>
      Result.from(() => save(requireDesktopApi().sendAndReceive(LOCAL_AI_IPC_CHANNELS.UPDATE_MODEL_CONFIGS, configs))),
  }
})
