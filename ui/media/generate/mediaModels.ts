import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { LanguageModelProvider, RegistryModel } from '#ui/models/providers/languageModelProvider.ts'
import type { MediaSession } from '../session/mediaSession.ts'
import type { MediaStudioHistoryItem } from '../session/mediaState.ts'
import type { VideoAbilities } from '../videos/videoAbilities.ts'
import { computed, ref, watch } from 'vue'
import { SETTINGS_KEYS } from '#ui/core/settings/settingKeys.ts'
import { useSettingsStore } from '#ui/core/settings/settingsStore.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { NO_MODEL } from '../session/mediaState.ts'
import { videoAbilities } from '../videos/videoAbilities.ts'

/** What a model takes beside the prompt when it makes videos. */
export function abilitiesOf(model: RegistryModel): VideoAbilities | undefined {
  const vendorId = useLanguageModelsRegistryStore().findLanguageModelProvider(model)?.metadata.providerId
  return model.metadata.purpose?.video ? videoAbilities(vendorId, model) : undefined
}

/** Nothing for outputs that no model of the program has made. */
export const modelNameOf = ({ modelId, providerId }: Pick<MediaStudioHistoryItem, 'modelId' | 'providerId'>): string | undefined => useLanguageModelsRegistryStore().findModelAndProvider({ modelId, providerId }).model?.name

const thatDrawOrFilm = (providers: readonly LanguageModelProvider[]) => providers.flatMap(({ models }) => models).filter(({ metadata: { purpose } }) => purpose?.image || purpose?.video)

/** The model that was chosen for a session, else the one of its last output. */
function chosenIn({ selectedModelKeys, history }: MediaSession['state']): string | undefined {
  const last = history.findLast(({ providerId, modelId }) => modelId && !Object.values(NO_MODEL).includes(providerId))
  return selectedModelKeys[0] ?? (last && `${last.providerId}::${last.modelId}`)
}

/** The models that a session can ask, and the one that it asks. No other takes the place of a chosen one that is gone. A new session begins with the one that was chosen last. */
export function useMediaModels(session: MediaSession) {
  const registry = useLanguageModelsRegistryStore()
  const settings = useSettingsStore()
  const options = computed(() => thatDrawOrFilm(registry.visibleLanguageModelInferenceProviders))
  const lastKey = ref<string>()
  void registry.loadLanguageModels()
  void settings.findSetting(SETTINGS_KEYS.MEDIA_STUDIO_LAST_MODEL, '').then(key => lastKey.value = key)

  const findOption = (key: string | undefined) => options.value.find(({ providerSpecificId }) => providerSpecificId === key)
  const isLoaded = computed(() => registry.loadStatusState === 'success' && !registry.isBuildingProviders && lastKey.value !== undefined)
  const chosenKey = computed(() => chosenIn(session.state))
  /** Also of a provider that the user only hides from lists. */
  const findChosen = () => thatDrawOrFilm(registry.availableLanguageModelInferenceProviders).find(({ providerSpecificId }) => providerSpecificId === chosenKey.value)
  /** The one that shows first stays, also while the providers are loaded anew: one may press Enter at any time. */
  const firstKey = ref<string>()
  const isReady = computed(() => isLoaded.value && session.isHydrated)
  const model = computed(() => chosenKey.value ? findChosen() : findOption(firstKey.value) ?? (isReady.value ? findOption(lastKey.value) ?? options.value[0] : undefined))
  watch(model, shown => firstKey.value ??= shown?.providerSpecificId, { immediate: true })

  /** Videos cost many times as much: nobody should get as many of them by mistake. */
  const askForOne = () => (session.state.imagesPerModel = 1)
  watch(() => !chosenKey.value && model.value?.metadata.purpose?.video, makesVideos => makesVideos && askForOne(), { immediate: true })

  // Of several that an earlier version has stored, one stays.
  watch(() => session.state.selectedModelKeys.length, count => count > 1 && session.state.selectedModelKeys.splice(1), { immediate: true })

  return {
    model,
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
