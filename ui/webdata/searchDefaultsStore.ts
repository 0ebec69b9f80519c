import type { SearchInfo } from './searchInfo.ts'
import { defineStore } from 'pinia'
import { computed, ref, shallowRef } from 'vue'
import { once } from '#shared/once.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { Result } from '#ui/core/result.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { fetchSettingValueByKey, saveSettingValueByKey } from '#ui/data/settings/settingRows.ts'
import { RTD_SEARCH_PROVIDERS } from './searchProviders.ts'
import { isOfThisBuild } from './services/searchServices.ts'

/** Where new splits search, as it is stored. */
interface RTDProviderConfig {
  defaultSearchProvider: string | null
  defaultSearchProviderSource: string | null
  /** The options of each provider that was ever the default. */
  advanceOptions: { id: string, options: Partial<SearchInfo> }[]
}

const { DEFAULT_SEARCH_PROVIDER, DEFAULT_MODE } = SETTINGS_KEYS.RTD

/** Older rows hold nothing but the provider's id. */
function parseProviderConfig(stored: string | null): RTDProviderConfig {
  const parsed = tryParseJson(stored) ?? { defaultSearchProvider: stored }
  const { defaultSearchProvider: id, defaultSearchProviderSource: source, advanceOptions } = parsed as Partial<RTDProviderConfig>
  return {
    defaultSearchProvider: RTD_SEARCH_PROVIDERS.some(provider => provider.id === id) ? id! : null,
    defaultSearchProviderSource: typeof source === 'string' ? source : null,
    advanceOptions: Array.isArray(advanceOptions) ? advanceOptions : [],
  }
}

export const usableSearchProviders = () => RTD_SEARCH_PROVIDERS.filter(({ hide, provider }) => !hide && isOfThisBuild(provider))

/** How a split searches until somebody chooses: switched off, with the default provider. */
function toDefaultRTDInfo({ defaultSearchProvider, defaultSearchProviderSource, advanceOptions }: RTDProviderConfig, mode: SearchInfo['mode']): SearchInfo {
  const usable = usableSearchProviders()
  const configured = usable.find(({ id }) => id === defaultSearchProvider)
  const { id, provider } = configured ?? usable[0]!
  return {
    provider,
    searchProviderId: id,
    isDefaultConfigured: configured !== undefined,
    mode,
    ...configured && defaultSearchProviderSource && { source: defaultSearchProviderSource },
    ...configured && advanceOptions.find(options => options.id === id)?.options,
    isEnabled: false,
  }
}

/** The user's default for web search. Splits that do not search follow it. */
export const useSearchDefaultsStore = defineStore('searchDefaults', () => {
  const config = shallowRef(parseProviderConfig(null))
  const mode = ref<SearchInfo['mode']>('push')
  const changes = ref(0)

  async function load(): Promise<void> {
    const [provider, storedMode] = await Promise.all([fetchSettingValueByKey(DEFAULT_SEARCH_PROVIDER), fetchSettingValueByKey(DEFAULT_MODE)])
    config.value = parseProviderConfig(provider.unwrap(text => text, () => null))
    mode.value = storedMode.isOk && storedMode.value === 'pull' ? 'pull' : 'push'
  }

  const ensureLoaded = once(load)

  return {
    rtdInfo: computed(() => toDefaultRTDInfo(config.value, mode.value)),
    /** Counts how often the user has chosen another default. */
    changes,
    ensureLoaded,
    /** What was kept for a provider when it became the default. */
    optionsFor: (id: string): Partial<SearchInfo> => config.value.advanceOptions.find(entry => entry.id === id)?.options ?? {},
    /** Makes the way in which a split searches the default. */
    async saveRTDProviderConfig(
      {
        searchProviderId,
        source,
        mode: newMode = 'push',
        provider: _,
        isEnabled: _on,
        isDefaultConfigured: _configured,
        customSearchQuery: _query,
        ...options
      }: SearchInfo,
    ): Promise<Result<unknown>> {
      await ensureLoaded()
      const id = searchProviderId!
      const next: RTDProviderConfig = {
        defaultSearchProvider: id,
        defaultSearchProviderSource: source ?? null,
        advanceOptions: [...config.value.advanceOptions.filter(entry => entry.id !== id), { id, options }],
      }
      const saved = Result.all(
        await Promise.all([saveSettingValueByKey(DEFAULT_SEARCH_PROVIDER, JSON.stringify(next)), saveSettingValueByKey(DEFAULT_MODE, newMode)]),
      )
      if (saved.isOk) {
        config.value = next
        mode.value = newMode
        changes.value++
      }
      return saved
    },
  }
})
