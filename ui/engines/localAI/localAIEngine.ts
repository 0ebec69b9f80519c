/*
 * Adapts Local AI, an Ollama server run by this program, to the interface that the local engines
 * share. Its models are read from the workspace's provider, not from the service, so the provider
 * has to be loaded before lists and lookups find anything. Removing a model and reading a template
 * first make sure that the server runs. Downloads go through the hub's download store, imports
 * through the shared Ollama import.
 */
import type { LocalEngine } from '../localEngine.ts'
import { LOCAL_AI_IPC_CHANNELS } from '#shared/channels/localAI.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { Result } from '#ui/core/result.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { engineLooks } from '../engineLooks.ts'
import { useInstallJobsStore } from '../jobs/installJobsStore.ts'
import { deleteOllamaModel } from '../ollama/deleteOllamaModel.ts'
import { findOllamaModel } from '../ollama/findOllamaModel.ts'
import { useHubDownloadsStore } from '../ollama/hubDownloadsStore.ts'
import { listOllamaModels } from '../ollama/listOllamaModels.ts'
import { checkLocalAIModels } from './checkLocalAIModels.ts'
import { importIntoLocalAI } from './importIntoLocalAI.ts'
import { findLocalAIProvider, requireLocalAIProvider } from './localAIProvider.ts'
import { useLocalAIServiceStore } from './localAIServiceStore.ts'
import { useLocalAISetupStore } from './localAISetupStore.ts'

/**
 * Asks the desktop process anew instead of relying on the last known state, since the server may
 * have stopped meanwhile. Throws a message for the user if it does not run.
 */
async function requireRunning(): Promise<void> {
  await Result.orThrow(useLocalAIServiceStore().refresh())
  if (!useLocalAIServiceStore().isRunning)
    throw new Error(t('modelHub.localModels.startFirst', { engine: engineLooks.localai.label }))
}

/** Keeps models in a store of its own, like the Ollama that users know. */
export const localAIEngine: LocalEngine = {
  id: 'localai',
  panel: () => import('../settings/localAI/LocalAIPanel.vue'),
  isRunning: () => useLocalAIServiceStore().isRunning,
  // Stays undefined while there is no `info`, which means "unknown"; the store's own `isInstalled`
  // would already say false.
  isInstalled: () => useLocalAIServiceStore().info?.isInstalled,
  // A model download can install the engine too, without the setup store knowing of it, so active
  // jobs that target this machine count as well.
  isBeingInstalled: () =>
    useLocalAISetupStore().installation !== undefined
    || useInstallJobsStore().activeJobs.some(({ engine, installTarget }) => engine === 'localai' && installTarget === 'local'),
  async refresh() {
    const answer = await useLocalAIServiceStore().refresh()
    // The models are loaded even if the service gave an error; the result tells of the service
    // alone.
    await useLanguageModelsRegistryStore().loadLanguageModels()
    return answer
  },

  findFormat: ({ ollama }) => ollama && { reference: ollama.id, storage: ollama.storage },
  hubFormat: 'gguf',
  listInstalled: () => listOllamaModels(findLocalAIProvider()),
  findInstalled: reference => findOllamaModel(findLocalAIProvider(), reference),
  install: model => useHubDownloadsStore().download(model),
  // The steps inside throw, and the wrapper turns each throw into an error result: a stopped
  // engine, a missing provider or a failed deletion.
  uninstall: modelId => Result.from(async () => {
    await requireRunning()
    await Result.orThrow(deleteOllamaModel(modelId, requireLocalAIProvider()))
  }),
  checkModels: checkLocalAIModels,
  chatTemplateHelp: 'modelHub.localModels.modelDetail.ollamaTemplateDescription',
  start: () => useLocalAIServiceStore().performServiceAction('start'),
  async readChatTemplate(modelId) {
    await requireRunning()
    const { status, message, data } = await requireDesktopApi().sendAndReceive(LOCAL_AI_IPC_CHANNELS.GET_MODEL_CHAT_TEMPLATE, { modelId })
    // Failures arrive as a status, not as a rejection, so they are thrown here. A model without a
    // template gives an empty text.
    if (status !== 200)
      throw new Error(message)
    return data?.chatTemplate ?? ''
  },
  async writeChatTemplate(modelId, chatTemplate) {
    const { status, message } = await requireDesktopApi().sendAndReceive(LOCAL_AI_IPC_CHANNELS.UPDATE_MODEL_CHAT_TEMPLATE, { modelId, chatTemplate })
    if (status !== 200)
      throw new Error(message)
  },
  // The flag tells the import whether the path is a folder; both ways share the same steps.
  importFile: (path, tell, signal) => importIntoLocalAI(path, false, tell, signal),
  importFolder: (path, tell, signal) => importIntoLocalAI(path, true, tell, signal),
}
