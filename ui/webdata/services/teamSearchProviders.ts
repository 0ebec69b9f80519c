import type { Result } from '#ui/core/result.ts'
import type { SearchInfo } from '../searchInfo.ts'
import { defineStore } from 'pinia'
import { ref, shallowRef } from 'vue'
import { isSameContent, tryParseJson } from '#ui/core/json.ts'
import { answerOf } from '#ui/core/room.ts'
import { teamProviders } from '#ui/models/registry/teamProviders.ts'
import { TEAM_RTD_PROVIDER_IDS } from '../searchProviders.ts'

/** A search service with the key of a team, and options that come before those of its members. */
interface ManagedSearchProvider {
  /** An id of the provider table. */
  providerId: string
  credentials?: { apiKey?: string, cseId?: string }
  /** Also as JSON text. */
  extras?: Record<string, unknown> | string | null
}

/** The search services of the signed-in user's team. */
interface TeamSearchProviders {
  fetchTeamRTDProviders: (teamId: string) => Promise<Result<ManagedSearchProvider[]>>
  fetchCatalogRTDProviders: () => Promise<Result<ManagedSearchProvider[]>>
}

declare module '#ui/core/room.ts' {
  interface Answers { teamSearchProviders: () => TeamSearchProviders }
}

const listOrNothing = (providers: Result<ManagedSearchProvider[]>) => providers.unwrap(list => list, () => [])

/** What the user's team has assigned. Its administrators also get the whole catalogue. Empty where there is no team. */
export const useTeamSearchProvidersStore = defineStore('teamRTDProviders', () => {
  const team = ref<{ id: string, isAdmin: boolean }>()
  const providers = shallowRef<ManagedSearchProvider[]>([])
  const catalogProviders = shallowRef<ManagedSearchProvider[]>([])

  async function load(): Promise<void> {
    const source = answerOf('teamSearchProviders')?.()
    const active = source && await teamProviders()?.fetchActiveTeam().catch(() => undefined)
    if (active && isSameContent(active, team.value) && providers.value.length > 0)
      return
    const [assigned, catalogue] = source && active
      ? await Promise.all([
          source.fetchTeamRTDProviders(active.id).then(listOrNothing),
          active.isAdmin ? source.fetchCatalogRTDProviders().then(listOrNothing) : [],
        ])
      : [[], []]
    team.value = active
    providers.value = assigned
    catalogProviders.value = catalogue
  }

  /** The team's provider, else the catalogue's. */
  const findManaged = (providerId: string): ManagedSearchProvider | undefined =>
    [...providers.value, ...catalogProviders.value].find(provider => provider.providerId === providerId)

  return {
    team,
    providers,
    catalogProviders,
    load,
    findManaged,
    /** Members search with what their team has assigned to them; its administrators decide for themselves. */
    isAllowed: ({ searchProviderId }: SearchInfo): boolean =>
      !team.value || team.value.isAdmin
      || (providers.value.length > 0
        && (!TEAM_RTD_PROVIDER_IDS.includes(searchProviderId ?? '') || providers.value.some(({ providerId }) => providerId === searchProviderId))),
  }
})

export function optionsOf({ extras }: ManagedSearchProvider): Record<string, unknown> {
  return (typeof extras === 'string' ? tryParseJson(extras) : extras) as Record<string, unknown> | null ?? {}
}
