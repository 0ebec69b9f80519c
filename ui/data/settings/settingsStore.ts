/*
 * Keeps the preferences in memory for screens, while the database remains where they are stored.
 * loadSettings reads the rows and turns their texts into fields through mirroredSettings;
 * setSetting writes the row first and changes the field only if that worked. The find functions
 * ask the database on each call, so they need no load before them. resetAllSettings deletes rows,
 * puts fields back to their defaults and marks the store as not loaded, so that the next
 * ensureLoaded reads again.
 */
import type { Ref } from 'vue'
import type { KeyBinding } from '#ui/core/typing/keyBinding.ts'
import type { SettingRow } from '../schema/schema.ts'
import type { DataBackupDetails, MirroredSettings } from './mirroredSettings.ts'
import { defineStore } from 'pinia'
import { ref } from 'vue'
import { shareRun } from '#shared/shareRun.ts'
import { isRunningAsApp, requireDesktopApi } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logDebug, logError } from '#ui/core/log/log.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'
import { mirroredSettings } from './mirroredSettings.ts'
import { isMasterSetting, SETTINGS_KEYS } from './settingKeys.ts'
import { deleteAllSettingRows, fetchAllSettingRows, fetchSettingAsJson, fetchSettingValueByKey, saveSettingValueByKey } from './settingRows.ts'

type MirroredField = keyof MirroredSettings
type MirroredRefs = { [K in MirroredField]: Ref<MirroredSettings[K]> }

const mirroredFields = Object.keys(mirroredSettings) as MirroredField[]

/** Every user preference: single keys for the features, and fields that screens bind to. */
export const useSettingsStore = defineStore('settingsStore', () => {
  // The rows as the last load found them; setSetting changes the field but not this list.
  const settingRows = ref<SettingRow[]>([])
  const isLoaded = ref(false)
  // Reading null gives a field's default, so screens can bind to the fields before anything is
  // loaded. The cast restores the type of each field, which Object.fromEntries loses.
  const fields = Object.fromEntries(mirroredFields.map(field => [field, ref(mirroredSettings[field].read(null))])) as unknown as MirroredRefs

  function mirror(field: MirroredField, stored: string | null): void {
    (fields[field] as Ref<unknown>).value = mirroredSettings[field].read(stored)
  }

  async function loadSettings(): Promise<void> {
    logDebug('settingsStore: Loading settings')
    // Result.from keeps a failed question to the window from rejecting the whole Promise.all, so
    // the rows still arrive. Without desktopApi the answer is undefined and the stored values
    // stand.
    const [rows, ofWindow] = await Promise.all([fetchAllSettingRows(), Result.from(async () => globalThis.desktopApi?.get('window:getSwitches'))])
    // A failed read leaves the fields as they are and does not set isLoaded, so after a failed
    // first load the next ensureLoaded tries again.
    if (rows.isErr)
      return logError('Failed to fetch settings', rows.error)

    const stored = new Map(rows.value.map(row => [row.key, row.value]))
    // Fields without a row are filled too, with null, so a second load also takes back values
    // whose rows are gone.
    for (const field of mirroredFields)
      mirror(field, stored.get(mirroredSettings[field].key) ?? null)
    // The window's switches hold for all workspaces, so a workspace's own rows may be wrong.
    if (ofWindow.isOk && ofWindow.value) {
      fields.isWebSecurityDisabled.value = ofWindow.value.isWebSecurityDisabled
      fields.isSpellcheckEnabled.value = ofWindow.value.isSpellcheckEnabled
    }
    settingRows.value = rows.value
    isLoaded.value = true
  }

  const loadOnce = shareRun(loadSettings)
  /** Ends after the last field is filled. */
  async function ensureLoaded(): Promise<void> {
    if (!isLoaded.value)
      await loadOnce()
  }

  async function findSetting<T>(key: string, byDefault: T): Promise<string | T> {
    // A failed read, a missing row and a null value all end in the default. A stored '0' is text
    // and comes back as '0'.
    const stored = await fetchSettingValueByKey(key)
    return (stored.isOk ? stored.value : null) ?? byDefault
  }

  /** A text that does not parse reads as the default. */
  async function findSettingAsJson<T>(key: string, byDefault: T): Promise<T> {
    const stored = await fetchSettingAsJson(key)
    return (stored.isOk ? stored.value as T : null) ?? byDefault
  }

  async function findMasterSettingAsJson<T>(key: string, byDefault: T): Promise<T> {
    // Passing true reads the device's database whatever the key is; findSettingAsJson lets the key
    // decide.
    const stored = await fetchSettingAsJson(key, true)
    return (stored.isOk ? stored.value as T : null) ?? byDefault
  }

  /** Shows a toast when saving fails. A caller with better words shows them in its place. */
  async function setSetting(key: string, value: string | null, shouldRefresh = true): Promise<Result<unknown>> {
    const saved = await saveSettingValueByKey(key, value)
    // Many keys have no field. For those the row is written and nothing in memory changes.
    const field = mirroredFields.find(name => mirroredSettings[name].key === key)
    if (saved.isErr)
      useAppToast().add({ severity: 'error', summary: t('settings.saveError'), detail: saved.error.message, life: 5000 })
    else if (shouldRefresh && field)
      mirror(field, value)
    return saved
  }

  // Null and undefined clear the value, whereas false and 0 are stored as the texts 'false' and
  // '0'.
  const setSettingAsJson = (key: string, value: unknown, shouldRefresh = true) =>
    setSetting(key, value === undefined || value === null ? null : JSON.stringify(value), shouldRefresh)

  async function resetAllSettings(): Promise<Result<unknown>> {
    const deleted = await deleteAllSettingRows()
    // Leaves before touching memory, so the fields still match the rows that were not deleted.
    if (deleted.isErr)
      return deleted

    settingRows.value = []
    // Some rows outlive the reset, such as the locale; the next ensureLoaded fills their fields
    // again.
    isLoaded.value = false
    // Rows of the whole device are not deleted, so their fields keep their values.
    for (const field of mirroredFields.filter(name => !isMasterSetting(mirroredSettings[name].key)))
      mirror(field, null)
    if (isRunningAsApp)
      await requireDesktopApi().get('clearConfigStore')
    return deleted
  }

  return {
    ...fields,
    settingRows,
    isLoaded,
    ensureLoaded,
    loadSettings,
    findSetting,
    findSettingAsJson,
    findMasterSettingAsJson,
    setSetting,
    setSettingAsJson,
    saveCompactMode: (isCompact: boolean) => setSetting(SETTINGS_KEYS.SPLITS_COMPACT_MODE, isCompact ? '1' : '0'),
    saveDataBackupDetails: (details: DataBackupDetails) => setSettingAsJson(SETTINGS_KEYS.DATA_BACKUP_DETAILS, details),
    loadShortcutBindings: () => findSettingAsJson<Record<string, KeyBinding | null>>(SETTINGS_KEYS.SHORTCUT_BINDINGS, {}),
    saveShortcutBindings: (bindings: Record<string, KeyBinding | null>) => setSettingAsJson(SETTINGS_KEYS.SHORTCUT_BINDINGS, bindings),
    resetAllSettings,
  }
})
