/*
 * Builds the choices for a search picker from the table of providers, and maps a stored search
 * setting back to a choice or an icon. The groups are computed from the usable providers and the
 * team store, the flat list comes from the groups, and the lookup reads that list.
 */
import type { SearchInfo } from '../searchInfo.ts'
import { computed } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { resolveIcon } from '#ui/kit/icons/iconComponents.ts'
import { usableSearchProviders } from '../searchDefaultsStore.ts'
import { RTD_SEARCH_PROVIDERS } from '../searchProviders.ts'
import { useTeamSearchProvidersStore } from '../services/teamSearchProviders.ts'

/** What the picker offers; `value` tells a team's service from the user's own. */
interface RTDProviderOption { value: string, id: string, provider: string, source: string, label: string, icon: ReturnType<typeof resolveIcon> }

/**
 * A provider offered both by the team and as the user's own needs two distinct values: id `x`
 * gives `x-managed` and `x-api`.
 */
const valueOf = (id: string, source: string) => `${id}-${source}`

/** Where a split can search, in the groups in which the picker shows it. */
export function useRTDProviderOptions() {
  const team = useTeamSearchProvidersStore()
  // Not awaited, so the caller gets its options at once; the computed values below follow the
  // store when the team arrives.
  void team.load()

  // Admins choose from the team's catalogue, others from the team's providers. The set drops ids
  // that occur twice.
  const managedIds = computed(() => [...new Set((team.team?.isAdmin ? team.catalogProviders : team.providers).map(({ providerId }) => providerId))])

  const groups = computed(() => {
    // Without a source, the provider's own type takes its place.
    const toOption = (source?: string) => ({ id, provider, label, icon, type }: typeof RTD_SEARCH_PROVIDERS[number]): RTDProviderOption =>
      ({ value: valueOf(id, source ?? type), id, provider, source: source ?? type, label: t(label), icon: resolveIcon(icon) })
    const usable = usableSearchProviders()
    return [
      {
        title: team.team?.isAdmin ? t('rtd.groups.organization') : t('rtd.groups.team'),
        options: usable.filter(({ id }) => managedIds.value.includes(id)).map(toOption('managed')),
      },
      { title: t('rtd.groups.api'), options: usable.filter(({ type }) => type === 'api').map(toOption()) },
      { title: t('rtd.groups.pages'), options: usable.filter(({ type }) => type === 'pellore').map(toOption()) },
    ].filter(({ options }) => options.length > 0)
  })
  const options = computed(() => groups.value.flatMap(group => group.options))

  return {
    groups,
    options,
    // An exact match of id and source wins. Otherwise the first option with the id is taken, which
    // is the managed one if there is one, as that group comes first.
    findOption: ({ searchProviderId, source }: SearchInfo): RTDProviderOption | undefined =>
      options.value.find(({ value }) => value === valueOf(searchProviderId ?? '', source ?? '')) ?? options.value.find(({ id }) => id === searchProviderId),
  }
}

/**
 * Searches the whole table, so a provider that is not usable now still has its icon; an unknown id
 * gives undefined.
 */
export function searchProviderIcon({ searchProviderId, provider }: SearchInfo): string | undefined {
  return provider === 'pellore' ? 'tabler:bolt' : RTD_SEARCH_PROVIDERS.find(({ id }) => id === searchProviderId)?.icon
}
