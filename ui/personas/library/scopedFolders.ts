/*
 * Narrows the shared folder store to one studio. The lists are computed from the store, so they
 * follow its changes, and a folder saved through here is stamped with the scope by which it is
 * filtered.
 */
import type { PersonaStudioScope } from '#ui/data/personas/personaFolders.ts'
import { computed } from 'vue'
import { compareNames } from '#ui/core/texts/compareNames.ts'
import { scopeOfFolder } from '#ui/data/personas/personaFolders.ts'
import { usePersonaFoldersStore } from './personaFoldersStore.ts'

/** The folders of one persona studio, by name; those that are made belong to it. */
export function useScopedFolders(scope: PersonaStudioScope) {
  const store = usePersonaFoldersStore()
  // A function, so that the computed list reads the store each time and follows a changed default.
  const defaultId = () => scope === 'user' ? store.defaultUserFolderId : store.defaultFolderId
  return {
    areFoldersLoaded: computed(() => store.isLoaded),
    folders: computed(() => store.folders
      .filter(folder => scopeOfFolder(folder) === scope)
      .toSorted(compareNames)
      .map(folder => ({ ...folder, isDefault: folder.id === defaultId() }))),
    folderStore: {
      updateFolder: store.updateFolder,
      // The scope is set last and replaces any `extras` that were passed in.
      saveFolder: (folder: Parameters<typeof store.saveFolder>[0]) => store.saveFolder({ ...folder, extras: { personaStudioScope: scope } }),
    },
  }
}
