import type { SettingRow } from '../schema/workspaces.ts'
import { eq } from 'drizzle-orm'
import { t } from '#ui/core/i18n/i18n.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { decryptSecretValue, encryptSecretValue, parseEncryptedEnvelope } from '../lock/secretValues.ts'
import { getWorkspaceLockState } from '../lock/workspaceLockState.ts'
import { schemaSettings } from '../schema/workspaces.ts'
import { ENCRYPTABLE_SETTING_KEYS, PASSPHRASE_META_KEY } from './settingKeys.ts'

const isEncryptedEnvelopeText = (text: string): boolean => parseEncryptedEnvelope(text) !== undefined

/** A failed read is no missing row: a secret would be stored in the clear, and a list replaced by an empty one. */
function readRow(key: string): Promise<SettingRow | undefined> {
  return getWorkspaceDb().query.schemaSettings.findFirst({ where: eq(schemaSettings.key, key) })
}

/**
 * Writes the row of a key; the value of a secret key is encrypted once the workspace has a passphrase.
 * Answers the written rows. Rejects a secret that a locked workspace cannot keep.
 */
export async function upsertSettingRow(row: typeof schemaSettings.$inferInsert): Promise<SettingRow[]> {
  const value = await protectedValue(row.key, row.value ?? null)
  return getWorkspaceDb()
    .insert(schemaSettings)
    .values({ ...row, value })
    .onConflictDoUpdate({ target: schemaSettings.key, set: { value } })
    .returning()
}

async function protectedValue(key: string, value: string | null): Promise<string | null> {
  if (value === null || !ENCRYPTABLE_SETTING_KEYS.has(key) || isEncryptedEnvelopeText(value))
    return value
  const lock = getWorkspaceLockState()
  if (lock.key)
    return JSON.stringify(await encryptSecretValue(value, lock.key))
  const isProtected = lock.isConfigured || Boolean((await readRow(PASSPHRASE_META_KEY))?.value)
  if (isProtected && value !== '')
    throw new Error(t('settings.workspaceLock.lockedSecret'))
  return value
}

/** The row of a key, or null. A secret that cannot be decrypted now reads as null. */
export async function fetchSettingRow(key: string): Promise<SettingRow | null> {
  const row = await readRow(key)
  const envelope = row?.value && ENCRYPTABLE_SETTING_KEYS.has(key) ? parseEncryptedEnvelope(row.value) : undefined
  if (!row || !envelope)
    return row ?? null
  const { key: workspaceKey } = getWorkspaceLockState()
  const value = workspaceKey ? await decryptSecretValue(envelope, workspaceKey).catch(() => null) : null
  return { ...row, value }
}
