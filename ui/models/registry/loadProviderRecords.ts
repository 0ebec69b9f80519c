import type { ProviderRecord } from '../records/providerRecord.ts'
import type { TeamProvider } from './teamProviders.ts'
import { logError, logInfo, logWarn } from '#ui/core/log/log.ts'
import { compareNames } from '#ui/core/texts/compareNames.ts'
import { HALYX_VENDOR_ID } from '../modelConstants.ts'
import { fetchLanguageModelProviders } from '../records/languageModelProviders.ts'
import { PROVIDER_SOURCES } from '../records/providerRecord.ts'
import { teamProviders } from './teamProviders.ts'

interface LoadContext {
  workspaceId: string
  /** False once another workspace is open. */
  isCurrent: () => boolean
}

/** The paired server's token lies in the desktop's secure storage; without one the record is of no use. */
async function hydrateHalyx(record: ProviderRecord, { workspaceId, isCurrent }: LoadContext): Promise<ProviderRecord[]> {
  const halyx = globalThis.desktopApi?.halyx
  if (record.providerId !== HALYX_VENDOR_ID || !halyx)
    return [record]
  if (!isCurrent()) {
    logWarn('Workspace changed before the Vorn Halyx provider could be hydrated')
    return []
  }
  try {
    const apiKey = await halyx.getAccessToken({ workspaceId })
    if (isCurrent())
      return apiKey ? [{ ...record, credentials: { apiKey } }] : []
    logWarn('Workspace changed while the Vorn Halyx provider was being hydrated')
  }
  catch (error) {
    logError('Failed to read the Vorn Halyx token from secure storage', error)
  }
  return []
}

function toRecord({ providerName, ...provider }: TeamProvider, marks: Record<string, unknown>): ProviderRecord {
  return { ...provider, name: providerName, logo: null, extras: { ...provider.extras, ...marks } }
}

/** Members get what the team gives them; administrators the catalogue that they look after. */
async function loadTeamRecords(): Promise<ProviderRecord[]> {
  const source = teamProviders()
  try {
    const team = await source?.fetchActiveTeam()
    if (!source || !team)
      return []
    if (team.isAdmin)
      return (await source.fetchCatalogProviders()).unwrap().map(provider => toRecord(provider, { source: PROVIDER_SOURCES.CATALOG }))
    return (await source.fetchTeamProviders(team.id)).map(provider => toRecord(provider, { source: PROVIDER_SOURCES.TEAM, readOnly: true }))
  }
  catch (error) {
    logWarn('No team virtual providers merged', error)
    return []
  }
}

/** Of records with the same id only the last is kept. */
function withoutRepeats(records: ProviderRecord[]): ProviderRecord[] {
  const last = new Map(records.map((record, position) => [record.id, position]))
  return records.filter(({ id }, position) => last.get(id) === position)
}

/** All providers that the user has in this workspace, the own ones by name. */
export async function loadProviderRecords(context: LoadContext): Promise<ProviderRecord[]> {
  // The team's records may take long. They come first, since the user can change the own ones meanwhile.
  const ofTeam = await loadTeamRecords()
  const own = (await fetchLanguageModelProviders()).unwrap().sort(compareNames)
  const hydrated = await Promise.all(own.map(record => hydrateHalyx(record, context)))
  const records = withoutRepeats([...hydrated.flat(), ...ofTeam])
  logInfo('loaded models: %d providers, %d models', records.length, records.reduce((sum, { models }) => sum + (models?.length ?? 0), 0))
  return records
}
