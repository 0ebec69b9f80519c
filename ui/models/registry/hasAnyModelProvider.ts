import { Result } from '#ui/core/result.ts'
import { hasConversations } from '#ui/data/conversations/conversationTexts.ts'
import { fetchLanguageModelProviders } from '../records/languageModelProviders.ts'
import { teamProviders } from './teamProviders.ts'

/** Engines that have a provider as soon as they are installed, even without a model. */
const ENGINE_VENDORS = ['vornLocal', 'mlx', 'llamacpp', 'zivuCliProxy']

async function hasOwnProvider(): Promise<boolean> {
  const records = (await fetchLanguageModelProviders()).unwrap()
  return records.some(({ providerId, models }) => !ENGINE_VENDORS.includes(providerId) || models?.length)
    || (records.length > 0 && (await hasConversations()).unwrap())
}

/** Whether the user can reach any model, of their own or of their team. `whenUnreadable` is the answer where nobody can tell. */
export async function hasAnyModelProvider({ whenUnreadable = false } = {}): Promise<boolean> {
  if ((await Result.from(hasOwnProvider)).unwrap(isThere => isThere, () => whenUnreadable))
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
    return whenUnreadable
  }
}
