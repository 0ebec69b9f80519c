import type { ProviderModelEntry } from '#ui/data/schema/modelInfo.ts'
import type { ProviderRecord } from '../records/providerRecord.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { inferModelPurposes } from '../discovery/inferModelPurposes.ts'
import { mergeProviderModels } from '../discovery/mergeProviderModels.ts'
import { HALYX_VENDOR_ID } from '../modelConstants.ts'
import { memoizedFindModelItemByProviderId } from '../providers/providerDefinitions.ts'
import { PROVIDER_SOURCES } from '../records/providerRecord.ts'
import { isLocalHost, isOwnEngine } from './isLocalHost.ts'

type Substitute = (text: string) => string

function endpointOf({ extras }: ProviderRecord, substitute: Substitute) {
  return typeof extras?.inferenceEndpoint === 'string' ? substitute(extras.inferenceEndpoint) : ''
}

/** The user's own engines are asked again automatically; asking other servers costs time and quota. All servers close by are asked where the user wants it, and for their first list. */
export function isRefreshable(record: ProviderRecord, substitute: Substitute, isWanted = false): boolean {
  const { providerId, extras, models } = record
  if (extras?.readOnly || extras?.source === PROVIDER_SOURCES.CATALOG)
    return false
  const isAsked = isWanted || !models?.length ? isLocalHost : isOwnEngine
  return ['lmStudio', HALYX_VENDOR_ID].includes(providerId)
    || (['openaiCompatible', 'llamacpp'].includes(providerId) && isAsked(endpointOf(record, substitute)))
}

/** What makes two lists differ; the order of an entry's members does not. */
function comparable(models: ProviderModelEntry[]): string {
  return JSON.stringify(models.map(({ id, label, isCustom, status, purpose, supportedReasoningEfforts, maxContextSize }) => [
    id,
    label,
    isCustom ?? null,
    status ?? null,
    Object.entries(purpose ?? {}).sort(([one], [other]) => one.localeCompare(other)),
    supportedReasoningEfforts ?? null,
    maxContextSize ?? null,
  ]))
}

function readHeaders({ providerId, credentials }: ProviderRecord, substitute: Substitute): Record<string, string> | undefined {
  const stored = providerId === 'openaiCompatible' ? Object.entries(tryParseJson(credentials?.customHeaders) ?? {}) : []
  return stored.length > 0 ? Object.fromEntries(stored.map(([name, value]) => [name, substitute(String(value))])) : undefined
}

/** What changes of a record by the list that its server gives now; nothing when that is still the same. The user may change the record meanwhile. */
export async function fetchChangedModels(
  record: ProviderRecord,
  substitute: Substitute,
  readCurrent: () => ProviderRecord | undefined,
): Promise<Pick<ProviderRecord, 'models'> & Partial<Pick<ProviderRecord, 'extras'>> | undefined> {
  const definition = memoizedFindModelItemByProviderId(record.providerId)
  const endpoint = endpointOf(record, substitute) || definition?.modelsEndpoint
  if (!definition?.modelsFetchFn || !endpoint)
    return undefined
  const fetched = await definition.modelsFetchFn({ endpoint, token: substitute(record.credentials?.apiKey ?? ''), headers: readHeaders(record, substitute) })
  const current = readCurrent()
  // Some servers answer with an empty list, which must not take away the user's models.
  if (fetched.length === 0 || !current || endpointOf(current, substitute) !== endpointOf(record, substitute))
    return undefined
  const before = current.models ?? []
  // Many servers list only the model that runs. One that comes back is as the user has set it.
  const away = (current.extras?.unlistedModels ?? []) as ProviderModelEntry[]
  const stored = [...away, ...before]
  const custom = stored.filter(({ id, isCustom }) => isCustom && !fetched.some(model => model.id === id))
  const available = inferModelPurposes([...fetched, ...custom], record.providerId).map(model =>
    model.purpose?.text ? { ...model, purpose: { ...model.purpose, streaming: model.purpose.streaming ?? true } } : model)
  const { availableModels } = mergeProviderModels({
    availableModels: available,
    selectedModels: stored,
    preserveMissingSelectedModels: false,
    preferAvailableMediaPurpose: true,
  })
  const wanted = current.extras?.hasChosenModels ? availableModels.filter(({ id }) => stored.some(model => model.id === id)) : availableModels
  const unlistedModels = stored.filter(({ id }) => !available.some(model => model.id === id))
  if (wanted.length === 0 || (unlistedModels.length === away.length && comparable(wanted) === comparable(before)))
    return undefined
  // A locked workspace shows no extras. Null would erase them if it is being unlocked.
  return { models: wanted, ...current.extras && { extras: { ...current.extras, unlistedModels } } }
}
