/*
 * Keeps the turnstile folders and the default one in memory, in step with the database and the
 * settings. A write goes to the database first, and after a success the whole list is read again
 * instead of being patched. Reading also checks the default folder, so deleting that folder clears
 * the default as well.
 */
import type { Result } from '#ui/core/result.ts'
import type { TurnstileFolderRow } from '#ui/data/schema/schema.ts'
import type { NewTurnstileFolder } from '#ui/data/turnstiles/turnstileFolders.ts'
import { defineStore } from 'pinia'
import { ref, shallowRef } from 'vue'
import { logError } from '#ui/core/log/log.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { deleteTurnstileFolder, fetchTurnstileFolders, saveTurnstileFolder, updateTurnstileFolder } from '#ui/data/turnstiles/turnstileFolders.ts'

const SETTING = SETTINGS_KEYS.DEFAULTS.TURNSTILE_FOLDER_ID

export const useTurnstileFoldersStore = defineStore('turnstileFolders', () => {
  const settings = useSettingsStore()
  const folders = shallowRef<readonly TurnstileFolderRow[]>([])
  const defaultFolderId = ref<string | null>(null)

  const findFolder = (id: string | null | undefined) => folders.value.find(folder => folder.id === id)

  // The value in memory changes only after the setting is stored, so a failed write leaves both as
  // they were.
  async function setDefaultTurnstileFolder(id: string | null): Promise<Result<unknown>> {
    const saved = await settings.setSetting(SETTING, id, false)
    if (saved.isOk)
      defaultFolderId.value = id
    return saved
  }

  // A failed reading keeps the folders and the default that are already there.
  async function loadFolders(): Promise<void> {
    const fetched = await fetchTurnstileFolders()
    if (fetched.isErr)
      return logError('Failed to load turnstile folders', fetched.error)
    folders.value = fetched.value
    defaultFolderId.value = await settings.findSetting<string | null>(SETTING, null)
    // The new list has to be in place by now, since the default is looked up in it. An id without
    // a folder is reset to null, in the settings too.
    if (defaultFolderId.value && !findFolder(defaultFolderId.value))
      await setDefaultTurnstileFolder(null)
  }

  // The write is already running when it is passed in. A failed one is handed back without reading
  // again.
  async function thenLoad<T>(writing: Promise<Result<T>>): Promise<Result<T>> {
    const written = await writing
    if (written.isOk)
      await loadFolders()
    return written
  }

  return {
    /** The newest one first. */
    folders,
    /** Where new turnstiles go; "Misc" without one. */
    defaultFolderId,
    loadFolders,
    findFolder,
    setDefaultTurnstileFolder,
    saveFolder: (folder: NewTurnstileFolder) => thenLoad(saveTurnstileFolder(folder)),
    updateFolder: (id: string, changes: Partial<NewTurnstileFolder>) => thenLoad(updateTurnstileFolder(id, changes)),
    /** Also deletes its turnstiles. */
    deleteFolder: (id: string) => thenLoad(deleteTurnstileFolder(id)),
  }
})
