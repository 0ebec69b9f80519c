/*
 * Runs the passphrase lock end to end against a workspace database opened anew before each test,
 * seeded with one secret setting and one provider. The tests go through the functions of
 * workspaceLock.ts and then read the rows back, so they check what is stored as well as what is
 * returned. They follow one order: set a passphrase, lock, try passphrases, then compare the
 * secrets with the seeded ones.
 */
import type { WorkspaceDatabase } from '../database/workspaceDatabase.ts'
import { sql } from 'drizzle-orm'
import { beforeEach, describe, expect, it } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { schemaLanguageModelsProviders } from '../schema/schema.ts'
import { fetchSettingRow, upsertSettingRow } from '../settings/secretSettingRows.ts'
import { ENCRYPTABLE_SETTING_KEYS } from '../settings/settingKeys.ts'
import { configureWorkspacePassphrase, disableWorkspaceLock, disableWorkspaceLockWithPassphrase, lockWorkspace, rotateWorkspacePassphrase, unlockWorkspace } from './workspaceLock.ts'

/**
 * Far below the default of 600,000, because every derived key costs this many rounds and a wrong
 * passphrase with an accent is tried in more than one form. Unlocking takes the count from the
 * record, so it need not be passed again.
 */
const ITERATIONS = 1000
const [secretKey] = ENCRYPTABLE_SETTING_KEYS
let db: WorkspaceDatabase

const provider = async () => (await db.select().from(schemaLanguageModelsProviders))[0]!
const secret = async () => (await fetchSettingRow(secretKey!))?.value

beforeEach(async () => {
  db = await openTestWorkspaceDb()
  await upsertSettingRow({ key: secretKey!, value: 'token' })
  // `apiKey` is one of the fields that get encrypted and `region` is not, so one row shows both
  // what must change and what must stay.
  await db.insert(schemaLanguageModelsProviders).values({ name: 'Vendor', providerId: 'vendor', credentials: { apiKey: 'sk-1', region: 'eu' }, extras: { inferenceEndpoint: 'http://localhost' } })
})

describe('the passphrase of a workspace', () => {
  it('hides the secrets until it is typed, and gives them back when it is taken away', async () => {
    const before = await provider()
    // Without a record the answer is a successful `false`, not an error.
    expect((await unlockWorkspace('none yet')).unwrap()).toBe(false)
    expect((await configureWorkspacePassphrase('one', ITERATIONS)).isOk).toBe(true)
    // The second call must fail while the first passphrase stands, and the later attempts with
    // "two" show that it left nothing behind.
    expect((await configureWorkspacePassphrase('two', ITERATIONS)).isErr).toBe(true)
    expect(await secret()).toBe('token')
    expect((await provider()).credentials).toMatchObject({ apiKey: { __enc: true }, region: 'eu' })

    await lockWorkspace()
    expect(await secret()).toBeNull()
    // Locking dropped the key from memory, and this way of disabling has no other source for one.
    expect((await disableWorkspaceLock()).isErr).toBe(true)
    expect((await unlockWorkspace('two')).unwrap()).toBe(false)
    expect((await unlockWorkspace('one')).unwrap()).toBe(true)
    expect(await secret()).toBe('token')

    await lockWorkspace()
    expect((await disableWorkspaceLockWithPassphrase('two')).isErr).toBe(true)
    expect((await disableWorkspaceLockWithPassphrase('one')).isOk).toBe(true)
    expect(await secret()).toBe('token')
    // Compares the whole row, so a field changed by encrypting and decrypting would show up even
    // outside the credentials.
    expect(await provider()).toEqual(before)
  })

  // In NFC "café" has four code points and in NFD five, so the two forms encode to different bytes
  // and would derive different keys. Plain "cafe" must still fail: the forms are matched, but the
  // accent is not dropped.
  it.each([['one sign', 'two', 'NFC', 'NFD'], ['two signs', 'one', 'NFD', 'NFC']])('opens, set with "é" as %s, also with %s', async (_, __, set, typed) => {
    await configureWorkspacePassphrase('café'.normalize(set), ITERATIONS)
    await lockWorkspace()
    expect((await unlockWorkspace('cafe')).unwrap()).toBe(false)
    expect((await unlockWorkspace('café'.normalize(typed))).unwrap()).toBe(true)
  })

  it('stays the old one, with every secret readable, when changing it breaks off', async () => {
    await configureWorkspacePassphrase('old', ITERATIONS)
    // Makes the update of the provider fail after the new record has been written in the same
    // batch. The rotation passes this test only if that record is rolled back too.
    await db.run(sql`CREATE TRIGGER power_cut BEFORE UPDATE ON languageModelsProviders BEGIN SELECT RAISE(ABORT, 'disk full'); END`)
    expect((await rotateWorkspacePassphrase('old', 'new', ITERATIONS)).isErr).toBe(true)

    await lockWorkspace()
    expect((await unlockWorkspace('new')).unwrap()).toBe(false)
    expect((await unlockWorkspace('old')).unwrap()).toBe(true)
    expect(await secret()).toBe('token')

    await db.run(sql`DROP TRIGGER power_cut`)
    expect((await rotateWorkspacePassphrase('old', 'new', ITERATIONS)).isOk).toBe(true)
    await lockWorkspace()
    expect((await unlockWorkspace('new')).unwrap()).toBe(true)
    expect(await secret()).toBe('token')
    // Needs no passphrase here, since the unlock just above put the key back in memory.
    expect((await disableWorkspaceLock()).isOk).toBe(true)
    expect((await provider()).credentials).toEqual({ apiKey: 'sk-1', region: 'eu' })
  })
})
