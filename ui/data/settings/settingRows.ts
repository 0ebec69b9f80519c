import type { SettingRow } from '../schema/schema.ts'
import { and, eq, notInArray, notLike } from 'drizzle-orm'
import { tryParseJson } from '#ui/core/json.ts'
import { Result } from '#ui/core/result.ts'
import { getMasterWorkspaceDb, getWorkspaceDb } from '../database/workspaceDb.ts'
import { schemaSettings } from '../schema/schema.ts'
import { fetchSettingRow, upsertSettingRow } from './secretSettingRows.ts'
import { ENCRYPTABLE_SETTING_KEYS, isMasterSetting, MASTER_SETTING_KEYS, PASSPHRASE_META_KEY, PROMPT_OVERRIDE_KEY_PREFIX, SETTINGS_KEYS } from './settingKeys.ts'

/** The settings of the workspace, and those of the whole device. */
export function fetchAllSettingRows(): Promise<Result<SettingRow[]>> {
  return Result.from(async () => {
    const [own, ofDevice] = await Promise.all([getWorkspaceDb(), getMasterWorkspaceDb()].map(db => db.select().from(schemaSettings)))
    return [...own!.filter(({ key }) => !isMasterSetting(key)), ...ofDevice!.filter(({ key }) => isMasterSetting(key))]
  })
}

/** Text or nothing. The key tells whether it belongs to the workspace or to the whole device. */
export function fetchSettingValueByKey(key: string, isMaster = isMasterSetting(key)): Promise<Result<string | null>> {
  return Result.from(async () => {
    if (!isMaster)
      return (await fetchSettingRow(key))?.value ?? null
    const row = await getMasterWorkspaceDb().query.schemaSettings.findFirst({ where: eq(schemaSettings.key, key) })
    return row?.value ?? null
  })
}

/** A failed read stays a failure: whoever changes the value must not replace what only could not be read. */
export async function fetchSettingAsJson(key: string, isMaster = isMasterSetting(key)): Promise<Result<unknown>> {
  return (await fetchSettingValueByKey(key, isMaster)).map(tryParseJson)
}

/** The same for a list; what is none counts as empty. */
export async function fetchSettingList<T>(key: string): Promise<Result<T[]>> {
  return (await fetchSettingAsJson(key)).map(stored => Array.isArray(stored) ? stored as T[] : [])
}

export function saveSettingValueByKey(key: string, value: string | null, isMaster = isMasterSetting(key)): Promise<Result<SettingRow>> {
  return Result.from(async () => {
    const [row] = isMaster
      ? await getMasterWorkspaceDb()
          .insert(schemaSettings)
          .values({ key, value })
          .onConflictDoUpdate({ target: schemaSettings.key, set: { value } })
          .returning()
      : await upsertSettingRow({ key, value })
    if (!row)
      throw new Error(`Failed to save the setting "${key}"`)
    return row
  })
}

const KEPT_KEYS = [
  PASSPHRASE_META_KEY,
  ...ENCRYPTABLE_SETTING_KEYS,
  // Its token is kept, too.
  SETTINGS_KEYS.PELLORE.HOST,
  SETTINGS_KEYS.SKILLS.CUSTOM_REPOS,
  SETTINGS_KEYS.STICKY_PROMPT_PAYLOAD,
  // No preference: else new conversations might begin with another provider.
  SETTINGS_KEYS.LAST_DEFAULT_MODEL,
  SETTINGS_KEYS.SIDEBAR_CONVERSATIONS,
  SETTINGS_KEYS.CONVERSATION.WORDS_DELETED_AT,
  // Without its row the program would speak English, whatever the system speaks.
  SETTINGS_KEYS.LOCALE,
  ...MASTER_SETTING_KEYS,
]

/**
 * Back to the defaults. Some things are no preferences and stay: the lock record, without which the workspace's secrets
 * could never be read again, what the user has written or keyed in, the pinned conversations, and what belongs to the whole device.
 */
export function deleteAllSettingRows(): Promise<Result<unknown>> {
  return Result.from(() => getWorkspaceDb().delete(schemaSettings).where(and(
    notInArray(schemaSettings.key, KEPT_KEYS),
    notLike(schemaSettings.key, `${PROMPT_OVERRIDE_KEY_PREFIX}%`),
  )))
}
