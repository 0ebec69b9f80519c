import type { SearXngParams } from '../searchInfo.ts'
import { Result } from '#ui/core/result.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { fetchSettingAsJson, fetchSettingValueByKey, saveSettingValueByKey } from '#ui/data/settings/settingRows.ts'
import { optionsOf, useTeamSearchProvidersStore } from './teamSearchProviders.ts'

/** What the user enters once for a service. */
export type Credentials = Partial<{ apiKey: string, cseId: string } & SearXngParams>

/** The settings that hold the credentials. Despite their names, each holds one key. */
const settingsOf: Record<string, Partial<Record<keyof Credentials, string>>> = {
  'google-api': { apiKey: SETTINGS_KEYS.GOOGLE_API_KEYS, cseId: SETTINGS_KEYS.GOOGLE_CSE_ID },
  'brave-api': { apiKey: SETTINGS_KEYS.BRAVE_API_KEYS },
  'tavily': { apiKey: SETTINGS_KEYS.TAVILY_API_KEYS },
  'exa': { apiKey: SETTINGS_KEYS.EXA_API_KEYS },
  'ollama': { apiKey: SETTINGS_KEYS.OLLAMA_API_KEYS },
}

/** Throws when the settings cannot be read. */
export async function loadCredentials(providerId: string): Promise<Credentials> {
  if (providerId === 'searXng')
    return (await fetchSettingAsJson(SETTINGS_KEYS.SEARXNG_INFO)).unwrap() as Credentials | null ?? {}
  const stored = await Promise.all(
    Object.entries(settingsOf[providerId] ?? {}).map(async ([name, key]) => [name, (await fetchSettingValueByKey(key)).unwrap() ?? '']),
  )
  return Object.fromEntries(stored)
}

/** A blank key never takes the place of a stored one: in a locked workspace every field is empty. */
export async function saveCredentials(providerId: string, credentials: Credentials): Promise<Result<unknown>> {
  const values = Object.fromEntries(Object.entries(credentials).map(([name, value]) => [name, value.trim()])) as Credentials
  if (providerId === 'searXng')
    return values.endpoint ? saveSettingValueByKey(SETTINGS_KEYS.SEARXNG_INFO, JSON.stringify(values)) : Result.ok()
  const entries = Object.entries(settingsOf[providerId] ?? {}) as [keyof Credentials, string][]
  return Result.all(await Promise.all(entries.flatMap(([name, key]) => values[name] ? [saveSettingValueByKey(key, values[name])] : [])))
}

/** The team's key before the user's own, with the options that come with it. */
export async function findCredentials(providerId: string): Promise<Credentials & { options: Record<string, any> }> {
  const team = useTeamSearchProvidersStore()
  await team.load()
  const managed = team.findManaged(providerId)
  const given = Object.fromEntries(Object.entries(managed?.credentials ?? {}).filter(([, value]) => value))
  return { ...await loadCredentials(providerId), ...given, options: managed ? optionsOf(managed) : {} }
}

/** Extra parameters are the text of a JSON object, or nothing. */
export function areExtraParamsValid(text: string | undefined): boolean {
  if (!text?.trim())
    return true
  try {
    const parsed: unknown = JSON.parse(text)
    return typeof parsed === 'object' && parsed !== null && !Array.isArray(parsed)
  }
  catch {
    return false
  }
}
