/*
 * Sets, opens, changes and removes the passphrase of the active workspace. The actions that change
 * it share one path: read the lock record, obtain a key, let `convertSecrets` prepare the
 * statements for the stored secrets, and write these in one batch with the change of the record.
 * Only after that batch succeeds is the key in memory replaced or forgotten, so memory does not
 * run ahead of the file. What goes wrong on the way is thrown inside `Result.from` and reaches the
 * caller as a failed result.
 */
import type { BatchItem } from 'drizzle-orm/batch'
import type { WorkspaceDatabase } from '../database/workspaceDatabase.ts'
import type { ConvertSecret } from './convertSecrets.ts'
import type { PassphraseMeta } from './lockRecord.ts'
import { eq, sql } from 'drizzle-orm'
import { runJob } from '#ui/core/background/jobs.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { getActiveWorkspaceDbHandle } from '../database/workspaceDb.ts'
import { schemaSettings } from '../schema/schema.ts'
import { PASSPHRASE_META_KEY } from '../settings/settingKeys.ts'
import { convertSecrets } from './convertSecrets.ts'
import { createLockRecord, DEFAULT_PBKDF2_ITERATIONS, openLockRecord, parseLockRecord, readLockRecord } from './lockRecord.ts'
import { decryptSecretValue, encryptSecretValue } from './secretValues.ts'
import { forgetWorkspaceLockState, getWorkspaceLockState, rememberWorkspaceKey } from './workspaceLockState.ts'

/** An action works on this one workspace from its first step to the last, even when another one is opened meanwhile. */
function activeWorkspace() {
  // The database path doubles as the name under which the lock state is kept, so the callers pass
  // it on instead of asking again after an await.
  const { dbPath, client } = getActiveWorkspaceDbHandle()
  return { workspace: dbPath, database: client.getDatabase() }
}

/**
 * Only builds the statement; it runs later as part of the batch. The upsert on the key serves both
 * the first passphrase and a changed one, where it replaces the old record.
 */
function writeRecord(database: WorkspaceDatabase, meta: PassphraseMeta): BatchItem<'sqlite'> {
  const value = JSON.stringify(meta)
  return database.insert(schemaSettings).values({ key: PASSPHRASE_META_KEY, value }).onConflictDoUpdate({ target: schemaSettings.key, set: { value } })
}

/** Secrets and record change together: one without the other could never be read again. */
async function writeTogether(database: WorkspaceDatabase, record: BatchItem<'sqlite'>, secrets: BatchItem<'sqlite'>[]): Promise<void> {
  // Otherwise the old values would stay readable in the file's free pages.
  await database.values(sql`PRAGMA secure_delete = ON`)
  // The record comes first, which also keeps the batch from being empty in a workspace without
  // secrets.
  await database.batch([record, ...secrets])
}

/** Older copies of the values stand where rows once were, and in the log beside the file until it is folded in. A large file takes long, and nothing else is stored meanwhile. */
function removeOldCopies(database: WorkspaceDatabase): Promise<void> {
  return runJob({ name: t('settings.workspaceLock.removingOldCopies'), canStop: false }, async () => {
    // The order matters: in WAL mode the rewritten pages of VACUUM pass through the log, so the
    // checkpoint that folds it in and truncates it has to follow. A failing statement is only
    // logged, because the new record is already in force, and the other one still runs.
    for (const statement of [sql`VACUUM`, sql`PRAGMA wal_checkpoint(TRUNCATE)`])
      await database.values(statement).catch(error => logWarn('Failed to remove old copies of secrets', error))
  })
}

function encryptClear(key: CryptoKey): ConvertSecret {
  return async (secret, place) => {
    // Leaves envelopes alone, so nothing is encrypted twice. An empty setting stays as it is,
    // while an empty text in another place is encrypted.
    const isLeft = typeof secret !== 'string' || (place === 'setting' && secret === '')
    return isLeft ? undefined : encryptSecretValue(secret, key)
  }
}

function reencrypt(oldKey: CryptoKey, newKey: CryptoKey): ConvertSecret {
  return async (secret) => {
    // Plain text that was never encrypted goes straight under the new key. An envelope that the
    // old key cannot open gives `undefined` and is left untouched, so one damaged secret does not
    // stop the whole change.
    const text = typeof secret === 'string' ? secret : await decryptSecretValue(secret, oldKey).catch(() => undefined)
    return text === undefined ? undefined : encryptSecretValue(text, newKey)
  }
}

/**
 * Plain text needs no change and gives `undefined`. An envelope that cannot be opened gives `null`
 * instead, which keeps the two cases apart for `convertSecrets`.
 */
function decrypt(key: CryptoKey): ConvertSecret {
  return async secret =>
    typeof secret === 'string' ? undefined : decryptSecretValue(secret, key).catch(() => null)
}

export function configureWorkspacePassphrase(passphrase: string, iterations = DEFAULT_PBKDF2_ITERATIONS): Promise<Result<void>> {
  return Result.from(async () => {
    const { workspace, database } = activeWorkspace()
    // A second record would bring a new salt and key, while `encryptClear` skips existing
    // envelopes: they would stay under the old key with no record left to derive it from.
    if (await readLockRecord(database))
      throw new Error('Passphrase already configured')
    const { key, meta } = await createLockRecord(passphrase, iterations)
    await writeTogether(database, writeRecord(database, meta), await convertSecrets(database, encryptClear(key)))
    // Must follow the write. If the batch fails, this line is not reached and the workspace does
    // not count as unlocked with a key that no record knows.
    rememberWorkspaceKey(key, meta, workspace)
    await removeOldCopies(database)
  })
}

/** False for a wrong passphrase, and where there is none. */
export function unlockWorkspace(passphrase: string): Promise<Result<boolean>> {
  return Result.from(async () => {
    const { workspace, database } = activeWorkspace()
    const record = await readLockRecord(database)
    // Wrapped on its own so that a record that cannot be parsed ends in `false` below, like a
    // wrong passphrase. A failure to read the database still makes the whole result fail.
    const meta = record ? await Result.from(() => parseLockRecord(record)) : undefined
    const key = meta?.isOk ? await openLockRecord(meta.value, passphrase) : undefined
    if (!meta?.isOk || !key)
      return false
    rememberWorkspaceKey(key, meta.value, workspace)
    // Encrypts what still lies in clear text in the extras, now that a key is at hand; for every
    // other place the callback answers `undefined`. The record stays the same, so a plain batch is
    // enough.
    const [first, ...others] = await convertSecrets(database, async (secret, place) => place === 'extras' ? encryptClear(key)(secret, place) : undefined)
    // A batch needs at least one statement, and usually there may be nothing to convert.
    if (first)
      await database.batch([first, ...others])
    return true
  })
}

/** Needs the old passphrase, not an unlocked workspace. */
export function rotateWorkspacePassphrase(oldPassphrase: string, newPassphrase: string, iterations = DEFAULT_PBKDF2_ITERATIONS): Promise<Result<void>> {
  return Result.from(async () => {
    const { workspace, database } = activeWorkspace()
    const record = await readLockRecord(database)
    if (!record)
      throw new Error('Passphrase not configured')
    // The key is derived from the typed passphrase and not taken from memory, so an unlocked
    // workspace alone does not permit a change. Unlike in `unlockWorkspace`, a record that cannot
    // be parsed makes the action fail.
    const oldKey = await openLockRecord(parseLockRecord(record), oldPassphrase)
    if (!oldKey)
      throw new Error(t('settings.workspaceLock.incorrectPassphrase'))
    const { key, meta } = await createLockRecord(newPassphrase, iterations)
    await writeTogether(database, writeRecord(database, meta), await convertSecrets(database, reencrypt(oldKey, key)))
    // Leaves the workspace unlocked under the new key, even if it was locked before.
    rememberWorkspaceKey(key, meta, workspace)
    await removeOldCopies(database)
  })
}

/**
 * Shared by both ways of disabling, which differ only in where `findKey` gets the key. Without a
 * record there is nothing to remove, so the action succeeds and `findKey` is not called. Without a
 * key it fails with `refusal` before anything is written.
 */
function disable(findKey: (record: string, workspace: string) => Promise<CryptoKey | undefined>, refusal: string): Promise<Result<void>> {
  return Result.from(async () => {
    const { workspace, database } = activeWorkspace()
    const record = await readLockRecord(database)
    if (!record)
      return
    const key = await findKey(record, workspace)
    if (!key)
      throw new Error(refusal)
    // The deletion goes into the same batch as the decrypted values. If the record went first and
    // the rest failed, the remaining envelopes would have lost the salt that their key is derived
    // with.
    const removal = database.delete(schemaSettings).where(eq(schemaSettings.key, PASSPHRASE_META_KEY))
    await writeTogether(database, removal, await convertSecrets(database, decrypt(key)))
    forgetWorkspaceLockState(workspace)
  })
}

/**
 * Uses the key held in memory, so it works only while the workspace is unlocked.
 */
export function disableWorkspaceLock(): Promise<Result<void>> {
  return disable(async (_record, workspace) => getWorkspaceLockState(workspace).key, 'Workspace locked; unlock before disabling')
}

export function disableWorkspaceLockWithPassphrase(passphrase: string): Promise<Result<void>> {
  return disable(async record => openLockRecord(parseLockRecord(record), passphrase), t('settings.workspaceLock.incorrectPassphrase'))
}

/** The key leaves the memory; the passphrase stays. */
export function lockWorkspace(): Promise<Result<void>> {
  return Result.from(() => {
    // This is the stored object itself, not a copy, so clearing its fields locks the workspace.
    // `isConfigured` and `meta` keep their values.
    const state = getWorkspaceLockState()
    state.key = undefined
    state.isUnlocked = false
  })
}

/**
 * Asks the database and not the state in memory, which knows nothing of the passphrase until a key
 * has been remembered.
 */
export function isWorkspacePassphraseConfigured(): Promise<Result<boolean>> {
  return Result.from(async () => await readLockRecord(activeWorkspace().database) !== null)
}

/**
 * Also false where no passphrase is set, so alone it does not mean that the workspace is locked.
 */
export const isWorkspaceUnlocked = (): boolean => getWorkspaceLockState().isUnlocked
