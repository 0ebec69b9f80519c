/*
 * Keeps the folders of the knowledge stacks and deletes stacks along with their stores and files.
 * Deleting a folder runs through the deletion of stacks first, then removes the folder rows, and
 * last finds a new place for archived stacks. Changes and deletions answer a `Result`, so a throw
 * inside them reaches the caller as an error value; resolving and inserting a folder throw
 * directly.
 */
import type { KnowledgeStackFolderRow } from '#ui/data/schema/schema.ts'
import { eq, inArray } from 'drizzle-orm'
import { t } from '#ui/core/i18n/i18n.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { deleting } from '#ui/data/deleting.ts'
import { DEFAULT_ORPHANAGE_FOLDER_ID } from '#ui/data/folders.ts'
import { assertParent, foldersBelow } from '#ui/data/folderTree.ts'
import { schemaKnowledgeStackFolders as folders, schemaKnowledgeStacks as stacks } from '#ui/data/schema/schema.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { forgetClassicStore } from '../classic/forgetClassicStore.ts'
import { askStore } from '../retrieval/askStore.ts'
import { forgetStackFiles } from '../sources/stackFiles.ts'
import { fetchKnowledgeStackFolders, fetchKnowledgeStacksByIds, stillThere } from './knowledgeStacks.ts'
import { hasClassicStore } from './nextGenMarker.ts'
import { isArchived } from './stackMarks.ts'

export type StackFolderChanges = Partial<typeof folders.$inferInsert>

/** The folder if it is there, else "Misc", which is made when it is first needed. */
export async function resolveStackFolder(...wanted: (string | null | undefined)[]): Promise<string> {
  const known = new Set((await fetchKnowledgeStackFolders()).map(({ id }) => id))
  // The order of the wishes decides, not that of the stored folders; empty wishes and ids of
  // deleted folders are passed over.
  const found = wanted.find(id => id && known.has(id))
  if (found)
    return found
  // Two callers may both find the folder missing, so the second insert has to do nothing instead
  // of failing on the same id.
  if (!known.has(DEFAULT_ORPHANAGE_FOLDER_ID))
    await getWorkspaceDb().insert(folders).values({ id: DEFAULT_ORPHANAGE_FOLDER_ID, name: 'Misc' }).onConflictDoNothing()
  return DEFAULT_ORPHANAGE_FOLDER_ID
}

export async function insertKnowledgeStackFolder(folder: typeof folders.$inferInsert): Promise<KnowledgeStackFolderRow> {
  const [row] = await getWorkspaceDb().insert(folders).values(folder).returning()
  return row!
}

export function updateKnowledgeStackFolder(id: string, changes: StackFolderChanges): Promise<Result<KnowledgeStackFolderRow>> {
  return Result.from(async () => {
    // Only a move below another folder needs the whole tree for its check; a rename or a move to
    // the top does not.
    if (changes.folderParentId)
      assertParent({ ...changes, id }, await fetchKnowledgeStackFolders(), t('toolbox.studio.gone'))
    const [row] = await getWorkspaceDb().update(folders).set(changes).where(eq(folders.id, id)).returning()
    return stillThere(row)
  })
}

/** Deletes stacks with all that was made from them; the sources stay. */
export function deleteKnowledgeStacksWithData(ids: string[]): Promise<Result<string[]>> {
  return Result.from(async () => {
    // Read before the deletion, because clearing the stores and files afterwards still needs the
    // rows.
    const rows = await fetchKnowledgeStacksByIds(ids)
    const deleted = ids.length ? await deleting('knowledgeStack', getWorkspaceDb().delete(stacks).where(inArray(stacks.id, ids)).returning()) : []
    // The rows are gone: what cannot be removed now only takes space.
    const workspaceSlug = useWorkspacesStore().activeWorkspace?.slug
    for (const stack of rows) {
      const { id } = stack
      // A store that cannot be deleted is only logged, so that the remaining steps and stacks
      // still get their turn.
      await askStore('deleteDatabase', { knowledgeStackId: id }).catch(error => logWarn('[ks2] delete knowledge stack database failed', error))
      await forgetClassicStore(stack)
      const forgotten = workspaceSlug ? await forgetStackFiles({ workspaceSlug, knowledgeStackId: id }) : undefined
      if (forgotten?.isErr)
        logWarn('[ks2] files of a deleted stack stay behind', forgotten.error)
    }
    // Only ids whose rows were really deleted; an id that was already gone is missing here.
    return deleted.map(({ id }) => id)
  })
}

/** With all folders and stacks below it. Archived stacks are not seen there, so they go on to "Misc". */
export function deleteKnowledgeStackFolder(folderId: string): Promise<Result<KnowledgeStackFolderRow | null>> {
  return Result.from(async () => {
    const all = await fetchKnowledgeStackFolders()
    const folder = all.find(({ id }) => id === folderId)
    if (!folder)
      return null
    const below = foldersBelow([folderId], all)
    // Queried directly, so a failed read throws and ends the deletion. The fetch functions would
    // log it and answer an empty list, and the folders would go as if they held no stacks.
    const inside = await getWorkspaceDb().select().from(stacks).where(inArray(stacks.folderId, [...below]))
    // Checked before anything is deleted, so a refusal leaves folders and stacks as they were.
    // Archived stacks count here, too.
    if (folderId === DEFAULT_ORPHANAGE_FOLDER_ID && inside.some(hasClassicStore))
      throw new Error(t('knowledgeStack.migrate.folderNeeded'))
    const deleted = await deleteKnowledgeStacksWithData(inside.filter(stack => !isArchived(stack)).map(({ id }) => id))
    // Stops here when the stacks could not be deleted, so that their folders stay.
    deleted.unwrap()
    await getWorkspaceDb().delete(folders).where(inArray(folders.id, [...below]))
    const archived = inside.filter(isArchived).map(({ id }) => id)
    // Has to follow the deletion of the folders: "Misc" may have been among them, and
    // `resolveStackFolder` makes it again only when it no longer finds it.
    if (archived.length)
      await getWorkspaceDb().update(stacks).set({ folderId: await resolveStackFolder() }).where(inArray(stacks.id, archived))
    return folder
  })
}
