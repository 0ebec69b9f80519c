/*
 * Builds the actions for the folders of stacks: choosing the default folder, creating, changing
 * and deleting. They work on the shared refs of the stacks state, and rebuild the tree from them
 * after a change. Deleting reaches further and needs two functions from the store around it:
 * composes are ended before the folder goes, and everything is loaded anew afterwards.
 */
import type { Result } from '#ui/core/result.ts'
import type { KnowledgeStackFolderRow } from '#ui/data/schema/schema.ts'
import type { StackFolderChanges } from '../records/stackFolders.ts'
import type { StacksState } from './stacksState.ts'
import { foldersBelow } from '#ui/data/folderTree.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { deleteKnowledgeStackFolder, insertKnowledgeStackFolder, updateKnowledgeStackFolder } from '../records/stackFolders.ts'

interface Surroundings {
  load: () => Promise<void>
  endComposes: (stackIds: string[]) => Promise<void>
}

/** What one does with the folders of stacks. */
export function createFolderActions(
  { knowledgeStacksById, folders, expandedKeys, selectedFolderId, defaultFolderId, rebuildTree, attempt }: StacksState,
  { load, endComposes }: Surroundings,
) {
  /** Where new stacks go. */
  async function setDefaultFolder(id: string | null): Promise<void> {
    defaultFolderId.value = id
    await useSettingsStore().setSetting(SETTINGS_KEYS.DEFAULTS.KNOWLEDGE_STACK_FOLDER_ID, id, false)
    rebuildTree()
  }

  const saveFolder = ({ name, folderParentId = null, ...look }: { name: string, folderParentId?: string | null } & StackFolderChanges) => attempt(async () => {
    const row = await insertKnowledgeStackFolder({ ...look, name, folderParentId })
    folders.value = [row, ...folders.value]
    rebuildTree()
    return row
  })

  const updateFolder = (id: string, changes: StackFolderChanges) => attempt(async () => {
    const row = (await updateKnowledgeStackFolder(id, changes)).unwrap()
    // Compared with undefined because false is a real change here: it closes the folder.
    if (changes.isExpanded !== undefined)
      expandedKeys.value = { ...expandedKeys.value, [id]: changes.isExpanded }
    folders.value = folders.value.map(folder => folder.id === id ? row : folder)
    rebuildTree()
    return row
  }, changes.isExpanded !== undefined)

  async function deleteFolder(id: string): Promise<Result<KnowledgeStackFolderRow | null>> {
    const below = foldersBelow([id], folders.value)
    // Stacks without a folder are passed over. The runs must have ended before the delete, or they
    // would go on writing to stacks whose folder is being removed.
    await endComposes([...knowledgeStacksById.value.values()].filter(({ folderId }) => folderId && below.has(folderId)).map(stack => stack.id))
    const deleted = await attempt(async () => (await deleteKnowledgeStackFolder(id)).unwrap())
    if (defaultFolderId.value === id)
      defaultFolderId.value = null
    if (selectedFolderId.value === id)
      selectedFolderId.value = null
    // Runs after a failed delete, too, so that the tree shows what is really stored. The load also
    // looks up the default folder again.
    await load()
    return deleted
  }

  return { setDefaultFolder, saveFolder, updateFolder, deleteFolder }
}
