import { fetchLanguageModelProviders } from '../records/languageModelProviders.ts'
import { teamProviders } from './teamProviders.ts'

/** Whether the user can reach any model, of their own or of their team. What cannot be found out counts as no. */
export async function hasAnyModelProvider(): Promise<boolean> {
  const own = await fetchLanguageModelProviders()
  if (own.isOk && own.value.length > 0)
    return true
  const source = teamProviders()
  try {
    const team = await source?.fetchActiveTeam()
    if (!source || !team)
      return false
    const ofTeam = await source.fetchTeamProviders(team.id).catch(() => [])
    return ofTeam.length > 0 || (team.isAdmin && (await source.fetchCatalogProviders()).unwrap(({ length }) => length > 0, () => false))
  }
  catch {
    return false
  }
}
