/*
 * Keeps the user's pinned models, default model and times of last use for the model list. Pins and
 * the default are stored as settings, and load must run before isPinned and isDefault can answer
 * from them; the times of use live in the browser's local storage. A toggle saves first, changes
 * the shared refs only once that has worked, and reports either outcome in a toast.
 */
import type { RegistryModel } from '../providers/languageModelProvider.ts'
import { useLocalStorage } from '@vueuse/core'
import { computed, ref } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { fetchSettingList } from '#ui/data/settings/settingRows.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { useLanguageModelsRegistryStore } from '../registry/languageModelsRegistryStore.ts'
import { modelKey } from './modelSections.ts'

/** How pinned models and the default one are stored: the id of the provider's record and the model's. */
interface StoredModel { providerId: string, modelId: string }

const LIFE = { error: 5000, success: 3000 }

/** The models that the user has pinned, made the default, or used lately. */
export function useModelPreferences() {
  const settings = useSettingsStore()
  const registry = useLanguageModelsRegistryStore()
  const toast = useAppToast()
  const pinned = ref<StoredModel[]>([])
  const defaultModel = ref<StoredModel | null>(null)
  const recency = useLocalStorage<Record<string, number>>('vornRecentModels', {})

  // Both ids must match, since two providers can offer a model with the same id. A stored null
  // matches nothing.
  const isSame = (stored: StoredModel | null, { id, providerId }: RegistryModel): boolean => stored?.modelId === id && stored.providerId === providerId
  const isPinned = (model: RegistryModel): boolean => pinned.value.some(stored => isSame(stored, model))
  const isDefault = (model: RegistryModel): boolean => isSame(defaultModel.value, model)
  /** Pinned models that are not offered now stay stored: their provider may return. */
  const pinnedModels = computed(() => pinned.value.flatMap(stored => registry.findVisibleModelAndProvider(stored).model ?? []))

  const readPinned = () => fetchSettingList<StoredModel>(SETTINGS_KEYS.PINNED_MODELS)

  async function load(): Promise<void> {
    // A list that cannot be read shows as no pins. That is harmless for display, but togglePinned
    // must not write such a list back, so it reads for itself.
    pinned.value = (await readPinned()).unwrap(undefined, () => [])
    defaultModel.value = await settings.findSettingAsJson<StoredModel | null>(SETTINGS_KEYS.DEFAULT_MODEL, null)
  }

  function tell(severity: 'error' | 'success', key: string, item: string): void {
    toast.add({ severity, summary: t(severity === 'error' ? 'error' : 'done'), detail: t(key, { item }), life: LIFE[severity] })
  }

  async function togglePinned(model: RegistryModel): Promise<void> {
    // Decided before the wait, from what the user sees, so that the click does what the button
    // showed even if the stored list differs.
    const wasPinned = isPinned(model)
    // The stored list is read anew: one that was never loaded must not replace it.
    const next = (await readPinned()).map((list) => {
      // The model is taken out in both cases before it may be added, so pinning one that is
      // already stored gives no duplicate but moves it to the end.
      const others = list.filter(stored => !isSame(stored, model))
      return wasPinned ? others : [...others, { providerId: model.providerId, modelId: model.id }]
    })
    // If the read failed, its error is passed on here and nothing is written.
    const saved = next.isOk ? await settings.setSettingAsJson(SETTINGS_KEYS.PINNED_MODELS, next.value) : next
    if (next.isErr || saved.isErr)
      return tell('error', wasPinned ? 'modelSelector.unableToUnpin' : 'modelSelector.unableToPin', t('modelSelector.model'))
    pinned.value = next.value
    tell('success', wasPinned ? 'modelSelector.unpinned' : 'modelSelector.pinned', t('modelSelector.model'))
  }

  async function toggleDefault(model: RegistryModel): Promise<void> {
    // Null is stored to clear the default; load reads it back as no default.
    const next = isDefault(model) ? null : { providerId: model.providerId, modelId: model.id }
    const item = t('modelSelector.modelWithId', { id: model.id })
    const saved = await settings.setSettingAsJson(SETTINGS_KEYS.DEFAULT_MODEL, next)
    if (saved.isErr)
      return tell('error', 'modelSelector.unableToSetDefault', item)
    defaultModel.value = next
    tell('success', next ? 'modelSelector.isDefault' : 'modelSelector.notDefault', item)
    if (next)
      await registry.loadActiveModel()
  }

  function markUsed(model: RegistryModel): void {
    // A new object is assigned instead of changing a key in place. Its keys come from modelKey,
    // the same ones by which buildModelSections looks up recency.
    recency.value = { ...recency.value, [modelKey(model)]: Date.now() }
  }

  return { pinnedModels, recency, load, isPinned, isDefault, togglePinned, toggleDefault, markUsed }
}
