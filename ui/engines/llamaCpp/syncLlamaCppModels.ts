import type { GGUFModelFacts, InstalledLocalModel } from '#shared/engines/llamaCpp.ts'
import type { ModelPurposes, ProviderModelEntry } from '#ui/data/schema/modelInfo.ts'
import { LLAMACPP_IPC_CHANNELS } from '#shared/channels/llamaCpp.ts'
import { createOrder } from '#shared/createOrder.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { logError, logInfo } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { addLanguageModelProviders, updateLanguageModelProviderById } from '#ui/models/records/languageModelProviders.ts'
import { readSecretsLock } from '#ui/models/records/providerSecrets.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { guardWorkspace } from '#ui/models/registry/workspaceGuard.ts'
import { useLlamaCppServiceStore } from './llamaCppServiceStore.ts'
import { findManagedProviders, LLAMACPP_VENDOR_ID } from './managedProvider.ts'
import { installedLabelOf, installedPurposeOf } from './modelOrigin.ts'
import { readModelFacts } from './readModelFacts.ts'

interface SyncOptions {
  /** Also makes the provider where there is none. A workspace has it only once its user does something with this engine. */
  mayAdd?: boolean
}

const isEmpty = (purpose?: ModelPurposes): boolean => !purpose || Object.keys(purpose).length === 0

/** What the user has changed of an entry stays. */
function entryOf({ id, isEmbedding }: InstalledLocalModel, known: ProviderModelEntry | undefined, header?: GGUFModelFacts): ProviderModelEntry {
  return {
    ...known ?? { id, label: installedLabelOf(id) },
    purpose: isEmpty(known?.purpose) ? installedPurposeOf(id, header?.isEmbedding ?? isEmbedding) : known!.purpose,
    maxContextSize: known?.maxContextSize ?? header?.maxContextSize ?? null,
  }
}

async function sync({ mayAdd = false }: SyncOptions): Promise<boolean> {
  const guard = guardWorkspace()
  const lock = await readSecretsLock()
  // A locked workspace shows no endpoints, so nobody can tell which provider is ours.
  if (!guard || (lock.isConfigured && !lock.key))
    return false
  const { status, data, message } = await requireDesktopApi().get(LLAMACPP_IPC_CHANNELS.LIST_INSTALLED_MODELS)
  if (status !== 200 || !data)
    throw new Error(message ?? 'Failed to fetch installed models')
  // While the models' disk is away, the provider keeps its models.
  if (!data.isFolderThere)
    return false
  const [provider] = await findManagedProviders()
  const { info, isInstalled } = useLlamaCppServiceStore()
  if (!provider && !(mayAdd && isInstalled && info && data.models.length > 0))
    return false

  // Files that are moved, or whose disk is not mounted yet, come back as the user has set them.
  const away = (provider?.extras?.unlistedModels ?? []) as ProviderModelEntry[]
  const known = new Map([...away, ...provider?.models ?? []].map(entry => [entry.id, entry]))
  const headers = await readModelFacts(data.models.map(({ id }) => id).filter(id => isEmpty(known.get(id)?.purpose) || !known.get(id)?.maxContextSize))
  const present = new Map(data.models.map(model => [model.id, model]))
  const models = [...new Set([...known.keys(), ...present.keys()])].flatMap((id) => {
    const model = present.get(id)
    return model ? entryOf(model, known.get(id), headers[id]) : data.awayIds.includes(id) ? known.get(id)! : []
  })
  if (provider && JSON.stringify(models) === JSON.stringify(provider.models))
    return false

  const assertMutationAllowed = () => {
    if (!guard.isCurrent())
      throw new Error('Another workspace is open by now')
  }
  assertMutationAllowed()
  if (provider) {
    const unlistedModels = [...known.values()].filter(({ id }) => !models.some(model => model.id === id))
    await Result.orThrow(updateLanguageModelProviderById(provider.id, { models, extras: { ...provider.extras, unlistedModels } }, { assertMutationAllowed }))
  }
  else {
    await Result.orThrow(
      addLanguageModelProviders([{
        providerId: LLAMACPP_VENDOR_ID,
        name: 'LLaMA.cpp',
        models,
        extras: { inferenceEndpoint: `http://127.0.0.1:${info!.port}` },
      }]),
    )
  }
  logInfo('The provider of LLaMA.cpp has %d models now', models.length)
  return true
}

const inOrder = createOrder()

/**
 * Makes the open workspace's provider of this machine's server list the model files that are here, and answers
 * whether it had to. One check after the other, so that no two add the provider.
 */
export function syncLlamaCppModelsWithDatabase(options: SyncOptions = {}): Promise<boolean> {
  const check = inOrder(() => Result.from(async () => {
    const hasChanged = await sync(options)
    if (hasChanged)
      await useLanguageModelsRegistryStore().loadLanguageModels(true)
    return hasChanged
  }))
  return check.then(({ unwrap }) => unwrap(hasChanged => hasChanged, (error) => {
    logError('Error syncing LLaMA.cpp models with database:', error)
    return false
  }))
}
