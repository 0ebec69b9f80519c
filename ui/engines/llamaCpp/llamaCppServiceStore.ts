/*
 * Connects the shared engine service with the llama.cpp channels of the desktop process. The
 * factory gets one function for each request it may have to send, and gives back the state and
 * actions that the store passes on. Model configurations are the one request added here, and they
 * go through the factory's `save` as well.
 */
import type { LlamaCppModelConfigs, LlamaCppServiceConfig, LlamaCppServiceInfo } from '#shared/engines/llamaCpp.ts'
import { defineStore } from 'pinia'
import { computed } from 'vue'
import { LLAMACPP_IPC_CHANNELS } from '#shared/channels/llamaCpp.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { Result } from '#ui/core/result.ts'
import { createEngineService } from '../service/engineService.ts'

/** The llama.cpp server of this machine: what it does, and how it is set. */
export const useLlamaCppServiceStore = defineStore('llamaCppService', () => {
  // Both names are taken out so that the spread below does not expose them: `save` stays private
  // to this store, and `ensureInfoLoaded` goes out under the engine's own name.
  const { ensureInfoLoaded, save, ...service } = createEngineService<LlamaCppServiceInfo, LlamaCppServiceConfig>('LLaMA.cpp', {
    getInfo: () => requireDesktopApi().get(LLAMACPP_IPC_CHANNELS.GET_LLAMACPP_INFO),
    performServiceAction: request => requireDesktopApi().sendAndReceive(LLAMACPP_IPC_CHANNELS.PERFORM_SERVICE_ACTION, request),
    updateServiceConfigs: configs => requireDesktopApi().sendAndReceive(LLAMACPP_IPC_CHANNELS.UPDATE_SERVICE_CONFIGS, configs),
    updateModelsPath: request => requireDesktopApi().sendAndReceive(LLAMACPP_IPC_CHANNELS.UPDATE_MODELS_PATH, request),
    removeService: () => requireDesktopApi().get(LLAMACPP_IPC_CHANNELS.REMOVE_SERVICE),
  })

  return {
    ...service,
    isInstalled: computed(() => Boolean(service.info.value?.serviceVersion)),
    ensureLlamaCppInfoLoaded: ensureInfoLoaded,
    /** A running server takes over the new configuration, so prompts need not wait. */
    updateModelConfigs: (configs: LlamaCppModelConfigs) =>
      Result.from(() => save(requireDesktopApi().sendAndReceive(LLAMACPP_IPC_CHANNELS.UPDATE_MODEL_CONFIGS, configs))),
  }
})
