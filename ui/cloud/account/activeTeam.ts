import type { ComputedRef } from 'vue'
import { computed } from 'vue'
import { isAdminRole } from './accountProfile.ts'
import { useProfileStore } from './profileStore.ts'
import { useTeamStore } from './teamStore.ts'

/** The active team as far as it is loaded. Administrators may work in any team, members in their own. */
export function findActiveTeamId(): string | undefined {
  const { profile } = useProfileStore()
  const teams = profile && isAdminRole(profile.role) ? useTeamStore().allTeamList : profile?.teams
  return profile?.activeTeamId ?? teams?.[0]?.id
}

/** The team in which the user works. Nothing for a user without a team, or while nobody is signed in. */
export async function resolveActiveTeamId(): Promise<string | undefined> {
  await useProfileStore().fetchProfile()
  const { profile } = useProfileStore()
  if (profile && !profile.activeTeamId && isAdminRole(profile.role))
    await useTeamStore().loadTeamList()
  return findActiveTeamId()
}

export const useActiveTeamIdRef = (): ComputedRef<string | undefined> => computed(findActiveTeamId)
