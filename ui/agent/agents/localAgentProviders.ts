/*
 * Works out which of the saved model servers coding agents can use, and joins them with the user's
 * choices: which are on, and which model each one runs. `load` fetches both the servers and the
 * choices, and the computed lists follow whenever either changes. Every change goes through
 * `change`, which replaces the choices in memory and then stores them whole as one setting.
 * Outside the store, an agent's id is turned back into the enabled server behind it.
 */
import type { ACPLocalProvider, LocalApiStyle } from '#shared/agents/localProviders.ts'
import type { VendorId } from '#ui/models/discovery/vendorLooks.ts'
import { defineStore } from 'pinia'
import { computed, ref } from 'vue'
import { localAgentIdOf } from '#shared/agents/localProviders.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { findVendorLook } from '#ui/models/discovery/vendorLooks.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'

/** Model servers that can speak as Claude's program expects it. MLX cannot. */
const API_STYLES: Partial<Record<VendorId, LocalApiStyle>> = {
  vornLocal: 'ollama',
  ollamaRemote: 'ollama',
  vornRemote: 'ollama',
  llamacpp: 'openai',
  lmStudio: 'openai',
  openaiCompatible: 'openai',
}
/** Few servers of this kind speak as Claude's program expects. */
const OFF_BY_DEFAULT: readonly string[] = ['openaiCompatible'] satisfies VendorId[]

/**
 * An id in neither list follows the default: a new `lmStudio` server is on, a new
 * `openaiCompatible` one off. Both lists are needed, since a missing id alone could not tell
 * "switched off" from "never touched".
 */
interface LocalProviderChoices { enabledIds: string[], disabledIds?: string[], selectedModels: Record<string, string> }

/**
 * `isEnabled` serves the lists in here and is taken off again in `enabledProviders`.
 */
export interface LocalAgentProvider extends ACPLocalProvider { isEnabled: boolean }

/** The user's own model servers, which coding agents may use. */
export const useLocalAgentProvidersStore = defineStore('localAgentProviders', () => {
  const registry = useLanguageModelsRegistryStore()
  const settings = useSettingsStore()
  const choices = ref<LocalProviderChoices>({ enabledIds: [], selectedModels: {} })

  const providers = computed(() => registry.savedLanguageModelsProviders.flatMap(({ id: rowId, name, providerId, extras }): LocalAgentProvider[] => {
    const apiStyle = API_STYLES[providerId as VendorId]
    // Spaces around the address and slashes at its end are dropped, so `host/v1//` becomes
    // `host/v1`. A server whose address is then empty is left out, like one of an unsupported
    // kind.
    const endpointUrl = typeof extras?.inferenceEndpoint === 'string' ? extras.inferenceEndpoint.trim().replace(/\/+$/, '') : ''
    if (!apiStyle || !endpointUrl)
      return []
    // The stored choices are keyed by this id, so another form of it would orphan them.
    const id = `hub:${rowId}`
    const { enabledIds, disabledIds = [], selectedModels } = choices.value
    return [{
      id,
      name: name || findVendorLook(providerId)?.label || providerId,
      endpointUrl,
      apiStyle,
      ...selectedModels[id] && { selectedModelId: selectedModels[id] },
      isEnabled: enabledIds.includes(id) || (!OFF_BY_DEFAULT.includes(providerId) && !disabledIds.includes(id)),
    }]
  }))

  async function load(): Promise<void> {
    const stored = await settings.findSettingAsJson<Partial<LocalProviderChoices>>(SETTINGS_KEYS.AGENT_MODE.LOCAL_PROVIDERS, {})
    // The defaults come first, so that a stored value lacking a field still gives a usable list.
    // Nothing of the choices held before is kept.
    choices.value = { enabledIds: [], selectedModels: {}, ...stored }
  }

  async function change(changes: Partial<LocalProviderChoices>): Promise<void> {
    // Set before the wait, so a second change that starts while the first is being stored builds
    // on it instead of undoing it.
    choices.value = { ...choices.value, ...changes }
    await settings.setSettingAsJson(SETTINGS_KEYS.AGENT_MODE.LOCAL_PROVIDERS, choices.value)
  }

  return {
    providers,
    enabledProviders: computed((): ACPLocalProvider[] => providers.value.filter(({ isEnabled }) => isEnabled).map(({ isEnabled, ...provider }) => provider)),
    /** Each workspace has its own model servers. */
    load: () => Promise.all([load(), registry.loadLanguageModels()]),
    async setProviderEnabled(id: string, isEnabled: boolean): Promise<void> {
      const { enabledIds, disabledIds = [] } = choices.value
      // The id is taken out of both lists before it is added to one, so it stands in neither twice
      // nor in both.
      const without = (ids: string[]) => ids.filter(other => other !== id)
      await change(
        isEnabled
          ? { enabledIds: [...without(enabledIds), id], disabledIds: without(disabledIds) }
          : { enabledIds: without(enabledIds), disabledIds: [...without(disabledIds), id] },
      )
    },
    setProviderModel: (id: string, modelId: string) => change({ selectedModels: { ...choices.value.selectedModels, [id]: modelId } }),
  }
})

/** What the desktop process needs to know of an agent that is a model server. */
export function findLocalProvider(agentId: string): { localProvider?: ACPLocalProvider } {
  // A server that is switched off is not found. The empty object then adds nothing when a caller
  // spreads it into a request.
  const localProvider = useLocalAgentProvidersStore().enabledProviders.find(provider => localAgentIdOf(provider) === agentId)
  return localProvider ? { localProvider } : {}
}
