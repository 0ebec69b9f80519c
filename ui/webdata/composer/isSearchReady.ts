/*
 * Decides whether a search can run, asking in turn for a running app or companion, a provider
 * managed by the team, a valid key or complete credentials, depending on the provider.
 */
import type { SearchInfo } from '../searchInfo.ts'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { companion } from '#ui/data/tools/companion.ts'
import { useJinaApiKeysStore } from '../keys/jinaApiKeysStore.ts'
import { areExtraParamsValid, loadCredentials } from '../services/credentials.ts'
import { useTeamSearchProvidersStore } from '../services/teamSearchProviders.ts'
import { credentialFields } from './searchFields.ts'

/** Whether everything that a service needs has been entered. */
export function areCredentialsComplete(providerId: string, credentials: Record<string, unknown>): boolean {
  // Missing values and mere spaces count as empty.
  return credentialFields(providerId).every(({ key, isRequired }) => !isRequired || String(credentials[key] ?? '').trim() !== '')
    && areExtraParamsValid(credentials.extraParams as string | undefined)
}

/** Whether a split can search as it is set. Fails when that cannot be found out. */
export async function isSearchReady({ provider, searchProviderId }: SearchInfo): Promise<boolean> {
  if (provider === 'pellore')
    return isRunningAsApp || companion.isConnected
  // A chosen id wins over the provider: "brave" alone becomes "brave-api", and neither gives an
  // empty id.
  const id = searchProviderId || (provider === 'brave' ? 'brave-api' : provider ?? '')
  const team = useTeamSearchProvidersStore()
  await team.load()
  if (team.findManaged(id))
    return true
  // Jina lists no credential fields, so the last check would turn it down; its keys have their own
  // store.
  if (id === 'jina') {
    const keys = useJinaApiKeysStore()
    await keys.ensureLoaded()
    return keys.hasValidJinaApiKeys
  }
  // The length check matters because every() is true for an empty list.
  return credentialFields(id).length > 0 && areCredentialsComplete(id, await loadCredentials(id))
}
