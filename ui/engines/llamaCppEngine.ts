/*
 * Adapts the llama.cpp stores to the interface that the local engines share. State comes from the
 * service store, a running setup from the setup store, and the model files from the models store;
 * user settings such as labels come from the saved provider in the registry. Installing a model
 * goes through the setup when the engine is missing, otherwise through the models store. Chat
 * templates go straight to the desktop process, addressed by file path instead of model id.
 */
import type { LocalEngine } from './localEngine.ts'
import { LLAMACPP_IPC_CHANNELS } from '#shared/channels/llamaCpp.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { Result } from '#ui/core/result.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { describeInstalledModel } from './installedModel.ts'
import { requireSuccess } from './jobs/modelDownloads.ts'
import { useLlamaCppModelsStore } from './llamaCpp/llamaCppModelsStore.ts'
import { useLlamaCppServiceStore } from './llamaCpp/llamaCppServiceStore.ts'
import { useLlamaCppSetupStore } from './llamaCpp/llamaCppSetupStore.ts'
import { isManagedLlamaCppProvider } from './llamaCpp/managedProvider.ts'
import { installedLabelOf, installedPurposeOf } from './llamaCpp/modelOrigin.ts'

/**
 * An id without an entry in the installed list is passed on as if it were the path itself.
 */
const pathOf = (modelId: string): string => useLlamaCppModelsStore().installed.find(({ id }) => id === modelId)?.path ?? modelId

/** Reads the model files of this machine where they lie. */
export const llamaCppEngine: LocalEngine = {
  id: 'llamacpp',
  panel: () => import('./settings/llamaCpp/LlamaCppPanel.vue'),
  isRunning: () => useLlamaCppServiceStore().isRunning,
  // Gives the empty `info` back until the service has answered, so callers can tell "unknown" from
  // "not installed".
  isInstalled: () => useLlamaCppServiceStore().info && useLlamaCppServiceStore().isInstalled,
  isBeingInstalled: () => useLlamaCppSetupStore().installation !== undefined,
  async refresh() {
    const answers = await Promise.all([useLlamaCppServiceStore().refresh(), useLlamaCppModelsStore().refresh()])
    // Both refreshes run to their end, and one error is enough to report failure. If both fail,
    // the service's error is returned, as it comes first in the array.
    return answers.find(({ isErr }) => isErr) ?? Result.ok()
  },

  findFormat: ({ gguf }) => gguf && { reference: gguf.downloadUrl, projector: gguf.projector, storage: gguf.storage },
  hubFormat: 'gguf',
  listInstalled() {
    const provider = useLanguageModelsRegistryStore().savedLanguageModelsProviders.find(isManagedLlamaCppProvider)
    return useLlamaCppModelsStore().installed.map(({ id, isEmbedding, metadata: { details } }) => {
      const label = installedLabelOf(id)
      // A saved entry wins, so the user's changes survive; a model without one gets an entry built
      // from its id and kind. An entry saved with an empty label still shows the derived one.
      const entry = provider?.models?.find(model => model.id === id) ?? { id, label, purpose: installedPurposeOf(id, isEmbedding) }
      return describeInstalledModel({ entry: { ...entry, label: entry.label || label }, providerId: provider?.id, details })
    })
  },
  findInstalled: reference => useLlamaCppModelsStore().findInstalled(reference)[0]?.id,
  async install({ reference, label, projector }) {
    // With no engine and no setup under way, the setup takes the model along and success becomes
    // false, because the setup itself tells the end. If a setup is already running, the model goes
    // to the models store below instead of starting a second setup.
    if (!useLlamaCppServiceStore().isInstalled && !useLlamaCppSetupStore().installation)
      return (await useLlamaCppSetupStore().startLlamaCppSetup({ modelToPull: reference, modelLabel: label, projector })).map(() => false)
    const models = useLlamaCppModelsStore()
    // The list is searched after the download, so a download that ended without leaving the model
    // gives false, not an error.
    return (await models.installModel({ modelId: reference, label, projector })).map(() => models.findInstalled(reference).length > 0)
  },
  uninstall: modelId => useLlamaCppModelsStore().uninstallModel(modelId),
  checkModels: () => useLlamaCppModelsStore().checkModels(),
  async readChatTemplate(modelId) {
    const answer = await requireDesktopApi().sendAndReceive(LLAMACPP_IPC_CHANNELS.GET_MODEL_CHAT_TEMPLATE, { modelPath: pathOf(modelId) })
    requireSuccess(answer, 'Could not read model chat template')
    return answer.data?.chatTemplate ?? ''
  },
  /** An empty text brings back the template in the model's file. */
  async writeChatTemplate(modelId, text) {
    // Text of blanks alone counts as empty and is sent as null; other text is sent untrimmed, with
    // its line breaks.
    const request = { modelPath: pathOf(modelId), chatTemplate: text.trim() ? text : null }
    requireSuccess(await requireDesktopApi().sendAndReceive(LLAMACPP_IPC_CHANNELS.UPDATE_MODEL_CHAT_TEMPLATE, request), 'Failed to update model chat template')
  },
  importFile: path => useLlamaCppModelsStore().importFile(path),
}
