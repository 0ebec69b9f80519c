/*
 * Holds a split's model, its settings and its vendor, and fills them from a freshly picked model
 * or from a stored record. Both ways wait for saved settings, so each start raises a shared
 * counter and a result is used only if no later start or clearing came in between. Changes replace
 * the modelInfo object as a whole, which lets watchers outside notice them.
 */
import type { ModelCallSettings, ModelInfo, ModelPurpose } from '#ui/data/schema/modelInfo.ts'
import type { RegistryModel } from '#ui/models/providers/languageModelProvider.ts'
import { useEventBus } from '@vueuse/core'
import { computed, reactive, watch } from 'vue'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { logError } from '#ui/core/log/log.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { completeModelInfo, fetchSavedCallSettings, pickCallSettings } from './callSettings.ts'
import { defineScopedStore } from './scopedStore.ts'

export interface LanguageModelInfo {
  languageModel: RegistryModel | null
  modelInfo: ModelInfo | null
  /** The vendor's id. */
  descriptiveProviderId?: string
}

/** The model of a split with the settings that its calls use. Everyone who needs it asks here; the split's row follows. */
export const useLanguageModelInfoStore = defineScopedStore((scopeId) => {
  const registry = useLanguageModelsRegistryStore()
  const languageModelInfo = reactive<LanguageModelInfo>({ languageModel: null, modelInfo: null })
  const bus = useEventBus(BUS_MESSAGES.SYNC_MODEL_PARAMETERS)
  /** The later of two overlapping loads wins. */
  let loads = 0

  const vendorOf = (providerId: string) => registry.findLanguageModelProvider({ providerId })?.metadata.providerId
  // False while no model is loaded or when its metadata says nothing about the purpose.
  const supports = (purpose: ModelPurpose) => computed(() => Boolean(languageModelInfo.languageModel?.metadata.purpose?.[purpose]))

  // Follows a model that was renamed, or that can do more than before.
  watch(
    () =>
      languageModelInfo.modelInfo
      && registry.findModelAndProvider({ modelId: languageModelInfo.modelInfo.id, providerId: languageModelInfo.modelInfo.providerId }).model,
    (model) => {
      // A model that disappears from the registry does not empty the field, so the last known one
      // stays for display and for its abilities.
      if (model && languageModelInfo.languageModel)
        languageModelInfo.languageModel = model
    },
  )

  function clear(): void {
    // Clearing counts as a load, so one that is still waiting cannot bring the old model back.
    loads++
    Object.assign(languageModelInfo, { languageModel: null, modelInfo: null, descriptiveProviderId: undefined })
  }

  async function updateLanguageModel(model: RegistryModel | null): Promise<void> {
    if (!model)
      return clear()
    const load = ++loads
    const { id, providerId } = model
    // Set before the first await, so the picked model is in force at once. If its saved settings
    // cannot be read, it stays with its ids alone.
    Object.assign(languageModelInfo, { languageModel: model, modelInfo: { id, providerId }, descriptiveProviderId: vendorOf(providerId) })
    const saved = await fetchSavedCallSettings(model)
    if (load === loads && saved.isOk)
      languageModelInfo.modelInfo = { id, providerId, ...saved.value }
  }

  async function loadLanguageModelInfo(info: ModelInfo | null | undefined): Promise<void> {
    if (!info)
      return clear()
    const load = ++loads
    const { model } = registry.findModelAndProvider({ modelId: info.id, providerId: info.providerId })
    const descriptiveProviderId = vendorOf(info.providerId)
    let modelInfo = info
    if (model && descriptiveProviderId === 'llamacpp') {
      // The server was started with the context size that is saved for the model. All other settings are sent with each request.
      const saved = await fetchSavedCallSettings(info)
      if (saved.isOk) {
        // Later entries win: the chat's settings over the saved ones, except for numCtx. With 4096
        // saved and 2048 in the chat the result is 4096, and undefined if none is saved.
        modelInfo = {
          ...info,
          ...saved.value,
          ...pickCallSettings(info),
          modelParams: { ...saved.value.modelParams, ...info.modelParams, numCtx: saved.value.modelParams?.numCtx },
        }
      }
    }
    else if (model) {
      modelInfo = (await completeModelInfo(info)).unwrap(complete => complete, () => info)
    }
    // For a model that is gone, languageModel is null but modelInfo stays, so the choice is not
    // lost and can be found again later.
    if (load === loads)
      Object.assign(languageModelInfo, { languageModel: model ?? null, modelInfo, descriptiveProviderId })
  }

  function updateLanguageModelParams(settings: ModelCallSettings, broadcast = false): void {
    const { id, providerId } = languageModelInfo.modelInfo ?? languageModelInfo.languageModel ?? {}
    if (!id || !providerId)
      return logError('Model info is not complete')
    // The picked settings replace the former ones entirely, so a setting that the caller leaves
    // out is gone afterwards.
    const chosen = pickCallSettings(settings)
    Object.assign(languageModelInfo, { modelInfo: { id, providerId, ...chosen }, descriptiveProviderId: vendorOf(providerId) })
    // Off by default, so a split that takes over settings from a neighbour does not send them out
    // again.
    if (broadcast)
      bus.emit({ args: { ...chosen }, originId: scopeId })
  }

  /** The model as it can be called now, with its settings; nothing once it is gone. */
  function findCallable(): { model: RegistryModel, modelInfo: ModelInfo } | undefined {
    const { modelInfo } = languageModelInfo
    // Asks the registry and not languageModel, which may still hold a model that has since
    // disappeared.
    const model = modelInfo && registry.findModelAndProvider({ modelId: modelInfo.id, providerId: modelInfo.providerId }).model
    return model ? { model, modelInfo } : undefined
  }

  return {
    languageModelInfo,
    findCallable,
    modelSupportsVision: supports('vision'),
    modelSupportsTools: supports('tools'),
    modelSupportsThinking: supports('thinking'),
    updateLanguageModel,
    loadLanguageModelInfo,
    updateLanguageModelParams,
  }
})
