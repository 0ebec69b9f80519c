/*
 * Gives tools, toolsets and live contexts the same folder operations, built by one factory from a
 * table of folders and a table of items. Two default folders with fixed ids are made again
 * whenever they are missing. The operations together see to it that items end up in a folder that
 * exists: `remove` empties a folder before deleting it, `move` checks its target, and `fetch`
 * gathers what is left over into "Misc".
 */
import type { ToolFolderRow } from '../schema/schema.ts'
import type { ColorIcon } from '../schema/selections.ts'
import { eq, inArray, isNull, notInArray, or } from 'drizzle-orm'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { DEFAULT_LIVE_CONTEXT_OOTB_FOLDER_ID, DEFAULT_LIVE_CONTEXT_ORPHANAGE_FOLDER_ID, DEFAULT_TOOL_OOTB_FOLDER_ID, DEFAULT_TOOL_ORPHANAGE_FOLDER_ID, DEFAULT_TOOLSET_OOTB_FOLDER_ID, DEFAULT_TOOLSET_ORPHANAGE_FOLDER_ID } from '../folders.ts'
import { schemaLiveContextFolders, schemaLiveContexts, schemaToolFolders, schemaTools, schemaToolsetFolders, schemaToolsets } from '../schema/schema.ts'

/** Tools, toolsets and live contexts have folders with the same columns. */
export type ToolboxFolderRow = ToolFolderRow
export interface ToolboxFolderValues { name: string, colorIcon?: ColorIcon | null, isExpanded?: boolean }

/**
 * All four must belong to the same kind. The types do not tie `folders` to `items`, so a mixed set
 * would compile and move the wrong rows.
 */
interface FolderOptions {
  folders: typeof schemaToolFolders | typeof schemaToolsetFolders | typeof schemaLiveContextFolders
  items: typeof schemaTools | typeof schemaToolsets | typeof schemaLiveContexts
  builtIn: { id: string, name: string }
  miscId: string
}

function foldersOf({ folders, items, builtIn, miscId }: FolderOptions) {
  const defaults = [{ id: miscId, name: 'Misc', isExpanded: true }, { ...builtIn, colorIcon: { name: 'tabler:package' }, isExpanded: true }]
  // Keeps the function, not its result: the three objects below are built when the module loads,
  // while each call has to ask for the database open at that time.
  const db = getWorkspaceDb

  async function ensureDefaults(): Promise<void> {
    // A default folder that exists is skipped, so a changed name, icon or expanded state survives.
    await db().insert(folders).values(defaults).onConflictDoNothing()
  }

  return {
    /** Makes "Misc" and the folder of the built-in items when they are missing. */
    ensureDefaults: (): Promise<Result<void>> => Result.from(ensureDefaults),
    /** Also moves items that lie in no known folder to "Misc", or no list would show them. */
    fetch: (): Promise<Result<ToolboxFolderRow[]>> => Result.from(async () => {
      // Has to come before the select, so that "Misc" is among the known folders when items are
      // moved there.
      await ensureDefaults()
      const rows = await db().select().from(folders).orderBy(folders.createdAt, folders.id)
      // In SQL a null folder id is neither in nor outside a list, so `isNull` has to be asked
      // separately.
      await db().update(items).set({ folderId: miscId }).where(or(isNull(items.folderId), notInArray(items.folderId, rows.map(({ id }) => id))))
      return rows
    }),
    save: (folder: ToolboxFolderValues): Promise<Result<ToolboxFolderRow>> =>
      Result.from(async () => (await db().insert(folders).values(folder).returning())[0]!),
    update: (id: string, folder: Partial<ToolboxFolderValues>): Promise<Result<ToolboxFolderRow>> => Result.from(async () => {
      const [row] = await db().update(folders).set(folder).where(eq(folders.id, id)).returning()
      if (!row)
        throw new Error('Failed to update folder')
      return row
    }),
    /** Moves the folder's items to "Misc", which itself cannot be deleted. */
    remove: (id: string): Promise<Result<void>> => Result.from(async () => {
      if (id === miscId)
        throw new Error('This folder cannot be deleted')
      // "Misc" may not have been made yet, and the items need it to exist. The built-in folder can
      // be removed as well; the next `ensureDefaults` makes it again, while its former items stay
      // in "Misc".
      await ensureDefaults()
      // Items leave first, so none points to the folder when its row goes.
      await db().batch([
        db().update(items).set({ folderId: miscId }).where(eq(items.folderId, id)),
        db().delete(folders).where(eq(folders.id, id)),
      ])
    }),
    /** Into an existing folder only. */
    move: (itemIds: string[], folderId: string): Promise<Result<void>> => Result.from(async () => {
      // Without this check items could get the id of a deleted folder, and the next `fetch` would
      // send them to "Misc".
      const [folder] = await db().select({ id: folders.id }).from(folders).where(eq(folders.id, folderId))
      if (!folder)
        throw new Error('The folder no longer exists')
      await db().update(items).set({ folderId }).where(inArray(items.id, itemIds))
    }),
  }
}

export const toolFolders = foldersOf({
  folders: schemaToolFolders,
  items: schemaTools,
  builtIn: { id: DEFAULT_TOOL_OOTB_FOLDER_ID, name: 'Default Tools' },
  miscId: DEFAULT_TOOL_ORPHANAGE_FOLDER_ID,
})

export const toolsetFolders = foldersOf({
  folders: schemaToolsetFolders,
  items: schemaToolsets,
  builtIn: { id: DEFAULT_TOOLSET_OOTB_FOLDER_ID, name: 'Default Toolsets' },
  miscId: DEFAULT_TOOLSET_ORPHANAGE_FOLDER_ID,
})

export const liveContextFolders = foldersOf({
  folders: schemaLiveContextFolders,
  items: schemaLiveContexts,
  builtIn: { id: DEFAULT_LIVE_CONTEXT_OOTB_FOLDER_ID, name: 'Default Live Contexts' },
  miscId: DEFAULT_LIVE_CONTEXT_ORPHANAGE_FOLDER_ID,
})
