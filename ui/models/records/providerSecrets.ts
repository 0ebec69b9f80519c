/*
 * Converts provider rows between their stored and their readable form, as the lock of a workspace
 * demands. Writers pass rows through the encrypting side before the statement, readers pass the
 * result through the decrypting side. Credentials are encrypted field by field, extras as one
 * envelope around their JSON. Both sides accept a lock that was read before, which keeps several
 * steps on one state and lets a caller work on another workspace's database.
 */
import type { WorkspaceDatabase } from '#ui/data/database/workspaceDatabase.ts'
import type { EncryptedEnvelope, StoredProviderCredentials } from '#ui/data/schema/modelInfo.ts'
import type { LanguageModelsProviderRow } from '#ui/data/schema/schema.ts'
import type { ProviderRecord } from './providerRecord.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { readLockRecord } from '#ui/data/lock/lockRecord.ts'
import { decryptSecretValue, encryptSecretValue, isEncryptedEnvelope, ENCRYPTABLE_PROVIDER_CREDENTIAL_FIELDS as SECRET_FIELDS } from '#ui/data/lock/secretValues.ts'
import { getWorkspaceLockState } from '#ui/data/lock/workspaceLockState.ts'

/** Extras that say how a provider looks and behaves, not where it is; a locked workspace shows them. */
const OPEN_EXTRAS = ['logoCascade', 'readOnly', 'requiresAuth', 'supportsStreaming']

/**
 * Three states: not configured, configured with a key (unlocked), and configured without one
 * (locked).
 */
export interface SecretsLock {
  isConfigured: boolean
  /** Held while the workspace is unlocked. */
  key?: CryptoKey
}

/** The lock of the active workspace, or of another one whose database and path are given. */
export async function readSecretsLock(database: WorkspaceDatabase = getWorkspaceDb(), dbPath?: string): Promise<SecretsLock> {
  const { key, isConfigured } = getWorkspaceLockState(dbPath)
  // The database is asked only when the remembered state knows of no lock. A record found there
  // without a key makes the workspace count as locked, not as unprotected.
  return { key, isConfigured: isConfigured || await readLockRecord(database) !== null }
}

type RowSecrets = Partial<Pick<LanguageModelsProviderRow, 'credentials' | 'extras'>>

function hasSecrets({ credentials, extras }: RowSecrets) {
  // Null, an empty string and an existing envelope are no secrets here, so { apiKey: '' } passes
  // while locked. Plain extras count whatever they contain, even an empty object.
  return SECRET_FIELDS.some(field => typeof credentials?.[field] === 'string' && credentials[field] !== '')
    || Boolean(extras && !isEncryptedEnvelope(extras))
}

async function encryptRow<T extends RowSecrets>(row: T, key: CryptoKey): Promise<T> {
  // The row and its credentials are copied, so the caller's objects stay readable.
  const encrypted = { ...row }
  if (row.credentials) {
    const credentials: StoredProviderCredentials = { ...row.credentials }
    for (const field of SECRET_FIELDS) {
      const secret = credentials[field]
      // Envelopes are objects, not strings, and so are not encrypted twice.
      if (typeof secret === 'string')
        credentials[field] = await encryptSecretValue(secret, key)
    }
    encrypted.credentials = credentials
  }
  // Absent or null extras stay as they are, so an update that does not name them leaves the column
  // alone.
  if (row.extras && !isEncryptedEnvelope(row.extras))
    encrypted.extras = await encryptSecretValue(JSON.stringify(row.extras), key)
  return encrypted
}

/** The rows as they may be written under a workspace's lock. A locked workspace takes no secrets. */
export async function encryptProviderSecrets<T extends RowSecrets>(rows: T[], lock?: SecretsLock): Promise<T[]> {
  const { isConfigured, key } = lock ?? await readSecretsLock()
  if (!isConfigured)
    return rows
  if (key)
    return Promise.all(rows.map(row => encryptRow(row, key)))
  // One row with a secret refuses the whole batch.
  if (rows.some(hasSecrets))
    throw new Error('Workspace locked. Unlock to add or update provider API keys.')
  return rows
}

/**
 * A value that this key cannot open reads as null, so it does not fail the whole list.
 */
const decrypt = (envelope: EncryptedEnvelope, key: CryptoKey) => decryptSecretValue(envelope, key).catch(() => null)

async function decryptRow(row: LanguageModelsProviderRow, key: CryptoKey): Promise<ProviderRecord> {
  const credentials = row.credentials && { ...row.credentials }
  for (const field of SECRET_FIELDS) {
    const secret = credentials?.[field]
    if (isEncryptedEnvelope(secret))
      credentials![field] = await decrypt(secret, key)
  }
  const extras = isEncryptedEnvelope(row.extras) ? tryParseJson(await decrypt(row.extras, key)) as ProviderRecord['extras'] : row.extras
  return { ...row, credentials: credentials as ProviderRecord['credentials'], extras }
}

function withoutSecrets(row: LanguageModelsProviderRow): ProviderRecord {
  // Sets each secret field to null, even one that was absent; other members of the credentials
  // stay visible.
  const credentials = row.credentials && { ...row.credentials, ...Object.fromEntries(SECRET_FIELDS.map(field => [field, null])) }
  // Plain extras { inferenceEndpoint, logoCascade } shrink to { logoCascade }, while an envelope
  // shows nothing. Null stands for an empty remainder.
  const open = isEncryptedEnvelope(row.extras) ? [] : Object.entries(row.extras ?? {}).filter(([name]) => OPEN_EXTRAS.includes(name))
  return { ...row, credentials: credentials as ProviderRecord['credentials'], extras: open.length > 0 ? Object.fromEntries(open) : null }
}

/** The rows as callers may use them; reading never fails because of a lock. */
export async function decryptProviderSecrets(rows: LanguageModelsProviderRow[], lock?: SecretsLock): Promise<ProviderRecord[]> {
  if (rows.length === 0)
    return []
  const { isConfigured, key } = lock ?? await readSecretsLock()
  if (!isConfigured)
    return rows as ProviderRecord[]
  return key ? Promise.all(rows.map(row => decryptRow(row, key))) : rows.map(withoutSecrets)
}
