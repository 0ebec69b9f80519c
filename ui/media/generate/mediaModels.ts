import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { RegistryModel } from '#ui/models/providers/languageModelProvider.ts'
import type { ModelReference } from '#ui/models/registry/languageModelsRegistryStore.ts'
import type { MediaSession } from '../session/mediaSession.ts'
import type { MediaStudioHistoryItem } from '../session/mediaState.ts'
import type { VideoAbilities } from '../videos/videoAbilities.ts'
import { computed, ref, watch } from 'vue'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { NO_MODEL } from '../session/mediaState.ts'
import { videoAbilities } from '../videos/videoAbilities.ts'

/** What a model takes beside the prompt when it makes videos. */
export function abilitiesOf(model: RegistryModel): VideoAbilities | undefined {
  const vendorId = useLanguageModelsRegistryStore().findLanguageModelProvider(model)?.metadata.providerId
  return model.metadata.purpose?.video ? videoAbilities(vendorId, model) : undefined
}

/** Nothing for outputs that no model of the program has made. */
export function modelNameOf({ modelId, providerId }: Pick<MediaStudioHistoryItem, 'modelId' | 'providerId'>): string | undefined {
  return useLanguageModelsRegistryStore().findModelAndProvider({ modelId, providerId }).model?.name
}

const drawsOrFilms = ({ metadata: { purpose } }: RegistryModel) => Boolean(purpose?.image || purpose?.video)

/** The model that was chosen for a session, else the one of its last output. A picture from a chat tells the chat's model, which may draw none. */
function chosenIn({ selectedModelKeys: [key], history }: MediaSession['state']): ModelReference | undefined {
  const end = key?.indexOf('::') ?? -1
  if (end > 0)
    return { providerId: key!.slice(0, end), modelId: key!.slice(end + 2) }
  const { findModelAndProvider } = useLanguageModelsRegistryStore()
  return history.findLast(({ providerId, modelId }) => {
    const { model } = findModelAndProvider({ providerId, modelId })
    return modelId && !Object.values(NO_MODEL).includes(providerId) && (!model || drawsOrFilms(model))
  })
}

/** The models that a session can ask, and the one that it asks. No other takes the place of a chosen one that is gone. A new session begins with the one that was chosen last. */
export function useMediaModels(session: MediaSession) {
  const registry = useLanguageModelsRegistryStore()
  const settings = useSettingsStore()
  const options = computed(() => registry.visibleLanguageModelInferenceProviders.flatMap(({ models }) => models).filter(drawsOrFilms))
  const lastKey = ref<string>()
  void registry.loadLanguageModels()
  void settings.findSetting(SETTINGS_KEYS.MEDIA_STUDIO_LAST_MODEL, '').then(key => lastKey.value = key)

  const findOption = (key: string | undefined) => options.value.find(({ providerSpecificId }) => providerSpecificId === key)
  const isLoaded = computed(() => registry.loadStatusState === 'success' && !registry.isBuildingProviders && lastKey.value !== undefined)
  const chosen = computed(() => chosenIn(session.state))
  /** Also one whose provider the user only hides from lists. */
  function findChosen(reference: ModelReference): RegistryModel | undefined {
    const { model: found } = registry.findModelAndProvider(reference)
    return found && drawsOrFilms(found) ? found : undefined
  }
  /** The model that was shown first stays, even while the providers are loaded again: the user may press Enter at any time. */
  const firstKey = ref<string>()
  const isReady = computed(() => isLoaded.value && session.isHydrated)
  const model = computed(() =>
    chosen.value ? findChosen(chosen.value) : findOption(firstKey.value) ?? (isReady.value ? findOption(lastKey.value) ?? options.value[0] : undefined),
  )
  watch(model, shown => firstKey.value ??= shown?.providerSpecificId, { immediate: true })

  /** Videos cost many times as much: nobody should get as many of them by mistake. */
  const askForOne = () => (session.state.imagesPerModel = 1)
  watch(() => !chosen.value && model.value?.metadata.purpose?.video, makesVideos => makesVideos && askForOne(), { immediate: true })

  // Earlier versions stored several chosen models. The first one stays.
  watch(() => session.state.selectedModelKeys.length, count => count > 1 && session.state.selectedModelKeys.splice(1), { immediate: true })

  return {
    model,
    /** The chosen model, if it does not exist any more. */
    missing: computed(() =>
      chosen.value && !model.value && registry.isModelGone(chosen.value) ? { id: chosen.value.modelId, providerId: chosen.value.providerId } : undefined,
    ),
    isLoading: computed(() => !model.value && !isReady.value),
    /** Known once the providers are loaded. */
    isWithoutModels: computed(() => isLoaded.value && options.value.length === 0),
    abilities: computed(() => model.value && abilitiesOf(model.value)),
    choose({ id, providerId }: Pick<ModelInfo, 'id' | 'providerId'>): void {
      const key = `${providerId}::${id}`
      if (findOption(key)?.metadata.purpose?.video && !model.value?.metadata.purpose?.video)
        askForOne()
      session.state.selectedModelKeys = [key]
      lastKey.value = key
      void settings.setSetting(SETTINGS_KEYS.MEDIA_STUDIO_LAST_MODEL, key)
    },
  }
}
