/*
 * Fits the MLX stores to the interface that the app uses for its local engines. It keeps no state
 * of its own: each call looks the stores up anew, so nothing touches pinia while the module loads.
 * Names and abilities of models come from the catalogue, and for installed models the saved
 * provider's entries go over them.
 */
import type { ProviderModelEntry } from '#ui/data/schema/modelInfo.ts'
import type { InstalledModel as ListedModel } from '#ui/models/discovery/localEngines.ts'
import type { LocalEngine } from '../localEngine.ts'
import { MLX_IPC_CHANNELS } from '#shared/channels/mlx.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { Result } from '#ui/core/result.ts'
import { describeInstalledModel } from '../installedModel.ts'
import { requireSuccess } from '../jobs/modelDownloads.ts'
import { useLocalModelsCatalogueStore } from '../localModels/catalogue/localModelsCatalogueStore.ts'
import { useMLXModelsStore } from './mlxModelsStore.ts'
import { findMLXRecord } from './mlxProvider.ts'
import { useMLXServiceStore } from './mlxServiceStore.ts'
import { useMLXSetupStore } from './mlxSetupStore.ts'

/** A model's entry as long as the user changes nothing of it. */
function usualEntryOf(modelId: string): ProviderModelEntry {
  // A model outside the catalogue gets the last part of its id as label and counts as a streaming
  // text model: `acme/Tiny-4bit` becomes `Tiny-4bit`.
  const known = useLocalModelsCatalogueStore().catalog.models.find(({ formats }) => formats.mlx?.id === modelId)
  return { id: modelId, label: known?.label ?? modelId.split('/').at(-1)!, purpose: known?.purpose ?? { text: true, streaming: true } }
}

/** For the provider's list of models. */
export async function listMLXModels(): Promise<ListedModel[]> {
  // Asks the desktop process anew and throws when that fails, whereas `listInstalled` below reads
  // what the last refresh left in the store.
  const models = (await useMLXModelsStore().refresh()).unwrap()
  return models.map(({ id, metadata: { details } }) => {
    const { label, purpose } = usualEntryOf(id)
    return { id, name: label!, purpose, details }
  })
}

/** For Macs with Apple Silicon. It reads whole repositories of the public hub. */
export const mlxEngine: LocalEngine = {
  id: 'mlx',
  panel: () => import('../settings/mlx/MLXPanel.vue'),
  isRunning: () => useMLXServiceStore().isRunning,
  isInstalled: () => useMLXServiceStore().info?.isInstalled,
  isBeingInstalled: () => useMLXSetupStore().installation !== undefined,
  async refresh() {
    const answers = await Promise.all([useMLXServiceStore().refresh(), useMLXModelsStore().refresh()])
    // Neither refresh stops the other. The first error in the order service, models is handed on.
    return answers.find(({ isErr }) => isErr) ?? Result.ok()
  },

  findFormat: ({ mlx }) => mlx && { reference: mlx.id, storage: mlx.storage },
  hubFormat: 'mlx',
  listInstalled() {
    const provider = findMLXRecord()
    // The saved entry is spread last, so what the user changed wins over the usual entry. Without
    // a provider or a matching entry the usual one stands.
    return useMLXModelsStore().installed.map(({ id, metadata: { details } }) =>
      describeInstalledModel({ entry: { ...usualEntryOf(id), ...provider?.models?.find(entry => entry.id === id) }, providerId: provider?.id, details }))
  },
  findInstalled: reference => useMLXModelsStore().findInstalled(reference)?.id,
  async install({ reference, label }) {
    // Without a server, the setup takes the model along, and `false` says that it is not there
    // yet. While a setup is already running, the request goes to the models store instead of
    // starting a second one.
    if (!useMLXServiceStore().isInstalled && !useMLXSetupStore().installation)
      return (await useMLXSetupStore().startMLXSetup({ modelToPull: reference, modelLabel: label })).map(() => false)
    const models = useMLXModelsStore()
    // Success alone does not prove that the model is there, so the store's list is asked once the
    // install has ended.
    return (await models.installModel({ modelId: reference, label })).map(() => models.findInstalled(reference) !== undefined)
  },
  uninstall: modelId => useMLXModelsStore().uninstallModel(modelId),
  checkModels: () => useMLXModelsStore().checkModels(),
  async readChatTemplate(modelId) {
    const answer = await requireDesktopApi().sendAndReceive(MLX_IPC_CHANNELS.GET_MODEL_CHAT_TEMPLATE, { modelId })
    requireSuccess(answer, 'Could not read model chat template')
    // A model without a template gives an empty string, not an error.
    return answer.data?.chatTemplate ?? ''
  },
  async writeChatTemplate(modelId, chatTemplate) {
    requireSuccess(
      await requireDesktopApi().sendAndReceive(MLX_IPC_CHANNELS.UPDATE_MODEL_CHAT_TEMPLATE, { modelId, chatTemplate }),
      'Failed to update model chat template',
    )
  },
  importFolder: path => useMLXModelsStore().importFolder(path),
}
