/*
 * Reads the model and search providers of a team and of a catalogue, changes the catalogue's model
 * providers, and offers this as two sets of answers. Provider data passes through `fetchData`,
 * which checks it against a zod schema; the answers to PUT and DELETE are handed on unchecked.
 * Lists and the active team go through `askSoon` under a key, while a single catalogue entry is
 * fetched directly.
 */
import type { Answers } from '#ui/core/room.ts'
import type { ProviderRecord } from '#ui/models/records/providerRecord.ts'
import type { TeamProvider } from '#ui/models/registry/teamProviders.ts'
import { z } from 'zod'
import { Result } from '#ui/core/result.ts'
import { accountApiFetch } from '../account/accountApiFetch.ts'
import { isAdminRole } from '../account/accountProfile.ts'
import { resolveActiveTeamId } from '../account/activeTeam.ts'
import { useProfileStore } from '../account/profileStore.ts'
import { askSoon } from './askSoon.ts'

const record = z.record(z.string(), z.any())

/**
 * Absent and null parts both become null, and an absent creation date becomes an empty string, so
 * readers meet one shape. Fields not named here are dropped by zod.
 */
const modelProvider: z.ZodType<TeamProvider> = z.object({
  id: z.string(),
  providerId: z.string(),
  providerName: z.string(),
  credentials: record.nullish().transform(value => value ?? null),
  models: z.array(record).nullish().transform(value => (value ?? null) as ProviderRecord['models']),
  extras: record.nullish().transform(value => value ?? null),
  createdAt: z.string().default(''),
})

const searchProvider = z.object({
  providerId: z.string(),
  credentials: z.object({ apiKey: z.string().optional(), cseId: z.string().optional() }).nullish().transform(value => value ?? undefined),
  extras: z.union([record, z.string()]).nullish(),
})

const MODEL_CATALOGUE = '/catalog/modelProviders'
const SEARCH_CATALOGUE = '/catalog/rtdProviders'

/** What the account service answers below `data`. */
async function fetchData<T>(schema: z.ZodType<T>, path: string): Promise<T> {
  return z.object({ data: schema }).parse(await accountApiFetch(path)).data
}

/**
 * The path is also the key for `askSoon`, so each list has its own. When `askSoon` gives nothing,
 * callers get an empty list.
 */
const listSoon = async <T>(schema: z.ZodType<T>, path: string): Promise<T[]> => await askSoon(path, () => fetchData(z.array(schema), path)) ?? []

function fetchActiveTeam() {
  return askSoon('team', async () => {
    const { role } = (await useProfileStore().fetchProfile()).unwrap()
    const id = await resolveActiveTeamId()
    // Without an active team the whole answer is undefined, never an object that lacks its id.
    return id === undefined ? undefined : { id, isAdmin: isAdminRole(role) }
  })
}

export const teamProviders: Answers['teamProviders'] = () => ({
  fetchActiveTeam,
  // Gives a plain array, where the catalogue calls below give a `Result`. Encoding keeps a slash
  // in an id from adding a path segment.
  fetchTeamProviders: teamId => listSoon(modelProvider, `/team/${encodeURIComponent(teamId)}/modelProviders`),
  fetchCatalogProviders: () => Result.from(() => listSoon(modelProvider, MODEL_CATALOGUE)),
  fetchCatalogProvider: id => Result.from(() => fetchData(modelProvider, `${MODEL_CATALOGUE}/${encodeURIComponent(id)}`)),
  upsertCatalogProviders: providers => Result.from(() => accountApiFetch(MODEL_CATALOGUE, { method: 'PUT', body: { providers } })),
  deleteCatalogProvider: id => Result.from(() => accountApiFetch(`${MODEL_CATALOGUE}/${encodeURIComponent(id)}`, { method: 'DELETE' })),
})

/** Services that search the web, with the team's keys. */
export const teamSearchProviders: Answers['teamSearchProviders'] = () => ({
  fetchTeamRTDProviders: teamId => Result.from(() => listSoon(searchProvider, `/team/${encodeURIComponent(teamId)}/rtdProviders`)),
  fetchCatalogRTDProviders: () => Result.from(() => listSoon(searchProvider, SEARCH_CATALOGUE)),
})
