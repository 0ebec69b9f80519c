/*
 * Runs the settings store against a test database and checks what its fields show after loading, a
 * save, a failed save and a reset. Each test starts with a newly opened database and a new Pinia,
 * so no field carries over from the test before. Rows are inserted directly where the stored text
 * matters, and go through the store where saving itself is tested.
 */
import type { WorkspaceDatabase } from '../database/workspaceDatabase.ts'
import { sql } from 'drizzle-orm'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { schemaSettings } from '../schema/schema.ts'
import { PASSPHRASE_META_KEY, SETTINGS_KEYS } from './settingKeys.ts'
import { useSettingsStore } from './settingsStore.ts'

let db: WorkspaceDatabase

beforeEach(async () => {
  db = await openTestWorkspaceDb()
  setActivePinia(createPinia())
})

async function loadWith(key: string, value: string) {
  // A plain insert would fail for a key that already has a row.
  await db.insert(schemaSettings).values({ key, value }).onConflictDoUpdate({ target: schemaSettings.key, set: { value } })
  const settings = useSettingsStore()
  // Both calls start while isLoaded is still false, so this also covers two screens that ask for
  // the settings at the same time.
  await Promise.all([settings.ensureLoaded(), settings.ensureLoaded()])
  return settings
}

describe('settings', () => {
  // Each case names a field, its key, the stored text and the value expected. Text that makes no
  // sense falls back to a default: '-5' and 'soon' both give 0 days, yet '12 days' still gives 12.
  // The mini map does not take 'true' as on.
  it.each([
    ['autoArchiveDays', SETTINGS_KEYS.CONVERSATION.AUTO_ARCHIVE_DAYS, '-5', 0],
    ['autoArchiveDays', SETTINGS_KEYS.CONVERSATION.AUTO_ARCHIVE_DAYS, 'soon', 0],
    ['autoArchiveDays', SETTINGS_KEYS.CONVERSATION.AUTO_ARCHIVE_DAYS, '12 days', 12],
    ['conversationsSearchScope', SETTINGS_KEYS.SEARCH.CONVERSATIONS_SCOPE, 'ARCHIVED', 'active'],
    ['conversationsSearchScope', SETTINGS_KEYS.SEARCH.CONVERSATIONS_SCOPE, 'all', 'all'],
    ['isMiniMapEnabled', SETTINGS_KEYS.ENABLE_MINI_MAP, 'true', false],
    ['updateTrack', SETTINGS_KEYS.UPDATE_TRACK, '', null],
    ['updateTrack', SETTINGS_KEYS.UPDATE_TRACK, 'v3', 'v3'],
    ['locale', SETTINGS_KEYS.LOCALE, 'no language!', 'en-US'],
    ['locale', SETTINGS_KEYS.LOCALE, 'x-keys', 'x-keys'],
    ['dataBackupDetails', SETTINGS_KEYS.DATA_BACKUP_DETAILS, '{"backupInt', undefined],
  ] as const)('fills %s when %s is stored as "%s"', async (field, key, stored, expected) => {
    expect((await loadWith(key, stored))[field]).toBe(expected)
  })

  it('shows how the window was made, not what the open workspace once wanted', async () => {
    const settings = await loadWith(SETTINGS_KEYS.ENABLE_SPELLCHECK, '0')
    expect(settings.isSpellcheckEnabled).toBe(false)
    // loadSettings asks this object for the window's switches, and its answer must win over the
    // stored '0'.
    vi.stubGlobal('desktopApi', { get: async () => ({ isWebSecurityDisabled: true, isSpellcheckEnabled: true }) })
    onTestFinished(() => void vi.unstubAllGlobals())
    // Called directly, because ensureLoaded returns at once when isLoaded is true.
    await settings.loadSettings()
    expect([settings.isWebSecurityDisabled, settings.isSpellcheckEnabled]).toEqual([true, true])
  })

  it('shows a saved value at once and reads a cleared one as the caller\'s default', async () => {
    const settings = useSettingsStore()
    await settings.setSetting(SETTINGS_KEYS.CONVERSATION.TREE.SHOW_EMPTY_FOLDERS, '0')
    expect(settings.showEmptyFolders).toBe(false)
    // The save above has made the row, so the next save becomes an update and runs into the
    // trigger. The field must then stay false, as it changes only after a successful write.
    await db.run(sql`CREATE TRIGGER isFull BEFORE UPDATE ON settings BEGIN SELECT RAISE(ABORT, 'disk is full'); END`)
    expect((await settings.setSetting(SETTINGS_KEYS.CONVERSATION.TREE.SHOW_EMPTY_FOLDERS, '1')).isErr).toBe(true)
    expect(settings.showEmptyFolders).toBe(false)
    await db.run(sql`DROP TRIGGER isFull`)

    await settings.setSetting(SETTINGS_KEYS.DEFAULTS.PERSONA_FOLDER_ID, 'folder', false)
    await settings.setSetting(SETTINGS_KEYS.DEFAULTS.PERSONA_FOLDER_ID, null, false)
    // Clearing leaves a row whose value is null, and findSetting treats that like a missing row:
    // the caller gets its own 0.
    expect(await settings.findSetting(SETTINGS_KEYS.DEFAULTS.PERSONA_FOLDER_ID, 0)).toBe(0)
  })

  it('resets preferences, and keeps the lock record, what the user has written or keyed in, the pins and what belongs to the device', async () => {
    const kept = { [PASSPHRASE_META_KEY]: '{"v":1}', [SETTINGS_KEYS.ENVIRONMENTS]: '{}', [SETTINGS_KEYS.SIDEBAR_CONVERSATIONS]: '{"pinnedIds":["c"]}', [SETTINGS_KEYS.EASY_ACCESS_ITEMS]: '[]', [SETTINGS_KEYS.BRAVE_API_KEYS]: '["key"]', [SETTINGS_KEYS.SKILLS.CUSTOM_REPOS]: '["a/b"]', [SETTINGS_KEYS.STICKY_PROMPT_PAYLOAD]: '{}' }
    await db.insert(schemaSettings).values(Object.entries(kept).map(([key, value]) => ({ key, value })))
    const settings = await loadWith(SETTINGS_KEYS.ENABLE_RTL, '1')
    expect(settings.isRTLEnabled).toBe(true)

    expect((await settings.resetAllSettings()).isOk).toBe(true)
    expect(settings.isRTLEnabled).toBe(false)
    const rows = await db.select().from(schemaSettings)
    // The row of ENABLE_RTL is gone. The locale row, which this test does not write itself,
    // survives along with the kept ones.
    expect(Object.fromEntries(rows.map(({ key, value }) => [key, value]))).toEqual({ ...kept, [SETTINGS_KEYS.LOCALE]: 'en-US' })
  })
})
