/*
 * Checks how the values of secret keys are stored and read back, with a test database opened
 * before each test. The tests take the workspace from having no key to a remembered key, a
 * different key and a forgotten lock state. After each step they compare the text that
 * upsertSettingRow has stored with what fetchSettingRow makes of it.
 */
import { eq } from 'drizzle-orm'
import { beforeEach, expect, it } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { forgetWorkspaceLockState, rememberWorkspaceKey } from '../lock/workspaceLockState.ts'
import { schemaSettings } from '../schema/workspaces.ts'
import { fetchSettingRow, upsertSettingRow } from './secretSettingRows.ts'
import { PASSPHRASE_META_KEY, SETTINGS_KEYS } from './settingKeys.ts'
import { saveSettingValueByKey } from './settingRows.ts'

const secret = SETTINGS_KEYS.TAVILY_API_KEYS
const newKey = () => crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, ['encrypt', 'decrypt'])
/**
 * Reads the column without fetchSettingRow, so a test sees the stored text itself, encrypted or
 * not.
 */
const storedValue = async () => (await getWorkspaceDb().select().from(schemaSettings).where(eq(schemaSettings.key, secret)))[0]?.value
const read = async (key: string) => (await fetchSettingRow(key))?.value

beforeEach(async () => {
  await openTestWorkspaceDb()
})

it('keeps the id of a row that is written again', async () => {
  const [first] = await upsertSettingRow({ key: 'a', value: '1' })
  // The conflict on the key updates the value alone, so 'other' is dropped and the row keeps its
  // first id.
  expect(await upsertSettingRow({ id: 'other', key: 'a', value: '2' })).toEqual([{ ...first, value: '2' }])
  expect(await fetchSettingRow('missing')).toBeNull()
})

it('encrypts secrets while the workspace is unlocked, each time differently', async () => {
  await upsertSettingRow({ key: secret, value: 'clear' })
  expect(await storedValue()).toBe('clear')
  rememberWorkspaceKey(await newKey(), {})
  await upsertSettingRow({ key: secret, value: 'hidden' })
  const envelope = await storedValue()
  expect(envelope).not.toContain('hidden')
  expect(await read(secret)).toBe('hidden')
  await upsertSettingRow({ key: secret, value: 'hidden' })
  expect(await storedValue()).not.toBe(envelope)
  // A text that already parses as an envelope is stored unchanged. Encrypted a second time, it
  // would read back as an envelope and not as 'hidden'.
  await upsertSettingRow({ key: secret, value: envelope })
  expect(await storedValue()).toBe(envelope)

  // With a different key decryption fails; fetchSettingRow catches that and answers the row with a
  // null value.
  rememberWorkspaceKey(await newKey(), {})
  expect(await read(secret)).toBeNull()
})

it('neither shows nor takes secrets while the workspace is locked', async () => {
  rememberWorkspaceKey(await newKey(), {})
  // protectedValue looks for this row when the lock state has no key and is not configured, so it
  // still knows that secrets must be refused.
  await upsertSettingRow({ key: PASSPHRASE_META_KEY, value: '{"v":1}' })
  await upsertSettingRow({ key: secret, value: 'hidden' })
  const envelope = await storedValue()
  forgetWorkspaceLockState()
  expect(await read(secret)).toBeNull()
  await expect(upsertSettingRow({ key: secret, value: 'new' })).rejects.toThrow('Workspace locked. Unlock to update this secret setting securely.')
  expect(await storedValue()).toBe(envelope)
  expect(await upsertSettingRow({ key: secret, value: '' })).toHaveLength(1)
})

it('says why a setting was not saved', async () => {
  // The trigger makes SQLite refuse the insert. The result must carry the trigger's own message,
  // since that is what the user gets to read.
  await getWorkspaceDb().run(`CREATE TRIGGER isFull BEFORE INSERT ON settings BEGIN SELECT RAISE(ABORT, 'The disk is full'); END`)
  expect(await saveSettingValueByKey('a', '1', false)).toMatchObject({ error: { message: 'The disk is full' } })
})
