import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { RegistryModel } from '#ui/models/providers/languageModelProvider.ts'
import { prettifyModelName } from '#shared/models/prettifyModelName.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { Result } from '#ui/core/result.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { completeModelInfo } from './callSettings.ts'

export interface ChosenModel { model: RegistryModel, modelInfo: ModelInfo }

/** The first of several that is a choice: old personas may have a record that names no model. */
export function firstChosen(...choices: (ModelInfo | null | undefined)[]): ModelInfo | undefined {
  return choices.find(info => info?.id && info.providerId) ?? undefined
}

/** A chosen model as it can be called now, with its settings. While it is gone no other takes its place: what is meant for one provider must reach no other. */
export async function findChosenModel(chosen: ModelInfo | null | undefined): Promise<Result<ChosenModel>> {
  if (!firstChosen(chosen))
    return Result.err(new Error(t('message.noModelSelectedErrorMessage.detail')))
  const { id, providerId } = chosen!
  const registry = useLanguageModelsRegistryStore()
  const find = () => registry.findModelAndProvider({ modelId: id, providerId }).model
  // The model's server may have been started since it was last asked.
  if (!find())
    await registry.ensureInferenceProvidersReady(providerId)
  const model = find()
  if (model)
    return Result.ok({ model, modelInfo: (await completeModelInfo(chosen!)).unwrap(complete => complete, () => chosen!) })
  const hasProvider = registry.savedLanguageModelsProviders.some(provider => provider.id === providerId)
  return Result.err(new Error(t(hasProvider ? 'message.modelGone' : 'message.providerGone', { model: prettifyModelName(id) })))
}
