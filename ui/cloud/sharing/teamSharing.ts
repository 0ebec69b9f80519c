/*
 * Offers sharing with the active team, or undefined when there is none, and loads the code for
 * sharing at the first share.
 */
import type { TeamSharing } from '#ui/data/exchange/teamSharing.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { findActiveTeamId } from '../account/activeTeam.ts'
import { useProfileStore } from '../account/profileStore.ts'
import { useTeamStore } from '../account/teamStore.ts'

export function teamSharing(): TeamSharing | undefined {
  const teamId = findActiveTeamId()
  if (!teamId)
    return undefined
  // The profile's teams come first, so their name wins when both lists hold the id.
  const team = [...useProfileStore().profile?.teams ?? [], ...useTeamStore().allTeamList].find(({ id }) => id === teamId)
  const teamName = team?.name || t('cloud.sharing.yourTeam')
  return { teamName, share: item => import('./shareItem.ts').then(m => m.shareItem(item, { id: teamId, name: teamName })) }
}
