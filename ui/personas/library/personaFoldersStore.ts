/*
 * Holds the persona folders in memory, together with the default folder of each studio, which is
 * kept as a setting. A write goes to the data layer first and touches the shared list only once it
 * has succeeded; its failure comes back as a `Result`. `loadFolders` has to fill the list before
 * the defaults are read, because a default is checked against the folders in it.
 */
import type { NewPersonaFolder } from '#ui/data/personas/personaFolders.ts'
import type { PersonaFolderRow } from '#ui/data/schema/schema.ts'
import { defineStore } from 'pinia'
import { ref, shallowRef } from 'vue'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { deletePersonaFolder, listPersonaFolders, savePersonaFolder, updatePersonaFolder } from '#ui/data/personas/personaFolders.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'

/** The folders of both persona studios; `scopeOfFolder` tells them apart. */
export const usePersonaFoldersStore = defineStore('personaFolders', () => {
  const settings = useSettingsStore()
  const folders = shallowRef<readonly PersonaFolderRow[]>([])
  const isLoaded = ref(false)
  const defaultFolderId = ref<string | null>(null)
  const defaultUserFolderId = ref<string | null>(null)
  // Pairs each setting with the ref that mirrors it, so loading, clearing and setting a default
  // share one path.
  const defaults = [
    [SETTINGS_KEYS.DEFAULTS.PERSONA_FOLDER_ID, defaultFolderId],
    [SETTINGS_KEYS.DEFAULTS.USER_PERSONA_FOLDER_ID, defaultUserFolderId],
  ] as const

  const findFolder = (id: string) => folders.value.find(folder => folder.id === id) ?? null

  // The ref follows the setting: when saving fails, it keeps its former value.
  async function setDefault([key, chosen]: typeof defaults[number], id: string | null): Promise<Result<unknown>> {
    const saved = await settings.setSetting(key, id, false)
    if (saved.isOk)
      chosen.value = id
    return saved
  }

  async function refreshDefault(entry: typeof defaults[number]): Promise<void> {
    const [key, chosen] = entry
    chosen.value = await settings.findSetting<string | null>(key, null)
    // A default that names a folder missing from the list is cleared in the settings as well.
    if (chosen.value && !findFolder(chosen.value))
      await setDefault(entry, null)
  }

  async function loadFolders(): Promise<Result<PersonaFolderRow[]>> {
    const rows = await listPersonaFolders()
    if (rows.isErr) {
      logError('Failed to load persona folders', rows.error)
      return rows
    }
    // Has to come before `refreshDefault`, which would otherwise find no folder and clear both
    // defaults.
    folders.value = rows.value
    isLoaded.value = true
    await Promise.all(defaults.map(refreshDefault))
    return rows
  }

  async function thenPut(written: Promise<Result<PersonaFolderRow>>): Promise<Result<PersonaFolderRow>> {
    const result = await written
    if (result.isOk) {
      const row = result.value
      // A known folder keeps its place, a new one goes to the front. The list is a `shallowRef`,
      // so it takes a new array to be noticed.
      folders.value = findFolder(row.id) ? folders.value.map(folder => folder.id === row.id ? row : folder) : [row, ...folders.value]
    }
    return result
  }

  return {
    /** The newest one first. */
    folders,
    isLoaded,
    loadFolders,
    findFolder,
    saveFolder: (folder: NewPersonaFolder) => thenPut(savePersonaFolder(folder)),
    updateFolder: (id: string, changes: Partial<NewPersonaFolder>) => thenPut(updatePersonaFolder(id, changes)),
    /** Also deletes its assistant personas; its subfolders move to the top. */
    deleteFolder(id: string): Promise<Result<void>> {
      return Result.from(async () => {
        for (const entry of defaults) {
          // Defaults are cleared before the deletion. If that fails, the error ends the run and
          // the folder stays.
          if (entry[1].value === id)
            await Result.orThrow(setDefault(entry, null))
        }
        await Result.orThrow(deletePersonaFolder(id))
        folders.value = folders.value.filter(folder => folder.id !== id)
          .map(folder => folder.folderParentId === id ? { ...folder, folderParentId: null } : folder)
      })
    },
    /** Where new personas go; "Misc" without one. */
    defaultFolderId,
    defaultUserFolderId,
    setDefaultPersonaFolder: (id: string | null) => setDefault(defaults[0], id),
    setDefaultUserPersonaFolder: (id: string | null) => setDefault(defaults[1], id),
  }
})
