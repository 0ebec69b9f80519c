/*
 * Keeps the open and closed folders of a tree in step with a store. Each change replaces the
 * shared flags first and is stored afterwards, so the tree does not wait. A failed write puts back
 * the earlier value of that folder, provided that it still has the value that was to be stored.
 */
import type { MaybeRefOrGetter, Ref } from 'vue'
import type { TreeFlags } from '#ui/core/treeNodes.ts'
import type { MenuItem } from '../menus/menuItem.ts'
import { computed, toValue } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { logWarn } from '#ui/core/log/log.ts'

interface FolderExpansionOptions {
  expandedKeys: Ref<TreeFlags>
  folderIds: MaybeRefOrGetter<string[]>
  /**
   * Has to reject when storing fails; a result that merely describes a failure would count as
   * stored.
   */
  persistExpanded: (folderId: string, isExpanded: boolean) => Promise<unknown>
}

/** Opens and closes folders at once and stores that in the background; if it cannot be stored, the folder changes back. */
export function useTreeFolderExpansion({ expandedKeys, folderIds, persistExpanded }: FolderExpansionOptions) {
  const isExpanded = (id: string): boolean => expandedKeys.value[id] === true
  const ids = computed(() => toValue(folderIds))
  // Without the check of the length an empty list would count as fully expanded, since every() is
  // true for it.
  const areAllFoldersExpanded = computed(() => ids.value.length > 0 && ids.value.every(isExpanded))

  async function persist(folderId: string, flag: boolean, before: boolean): Promise<void> {
    try {
      await persistExpanded(folderId, flag)
    }
    catch (error) {
      // Unless the user has changed the folder again.
      if (expandedKeys.value[folderId] === flag)
        expandedKeys.value = { ...expandedKeys.value, [folderId]: before }
      // The error ends here: callers do not see a rejection, and storing many folders goes on
      // after one has failed.
      logWarn('Failed to persist folder expansion state', folderId, error)
    }
  }

  async function setFolderExpanded(folderId: string, flag: boolean): Promise<void> {
    const before = isExpanded(folderId)
    expandedKeys.value = { ...expandedKeys.value, [folderId]: flag }
    await persist(folderId, flag, before)
  }

  async function setAllFoldersExpanded(flag: boolean): Promise<void> {
    // The list may change while the folders are being stored, so this run keeps to its own copy.
    const folders = [...ids.value]
    // Remembers each folder by itself. If a was open and b closed, a failed attempt to open both
    // leaves a open and closes b.
    const before = new Map(folders.map(id => [id, isExpanded(id)]))
    expandedKeys.value = { ...expandedKeys.value, ...Object.fromEntries(folders.map(id => [id, flag])) }
    for (const id of folders)
      await persist(id, flag, before.get(id)!)
  }

  const toggleAllFolders = () => setAllFoldersExpanded(!areAllFoldersExpanded.value)

  return {
    areAllFoldersExpanded,
    setFolderExpanded,
    // A folder without a flag counts as closed, so the first toggle opens it.
    toggleFolderExpanded: (folderId: string) => setFolderExpanded(folderId, !isExpanded(folderId)),
    setAllFoldersExpanded,
    toggleAllFolders,
    /** For the tree's menu. */
    toggleAllItem: computed((): MenuItem => areAllFoldersExpanded.value
      ? { label: t('collapseAllFolders'), icon: 'tabler:fold-up', command: () => void toggleAllFolders() }
      : { label: t('expandAllFolders'), icon: 'tabler:fold-down', command: () => void toggleAllFolders() }),
  }
}
