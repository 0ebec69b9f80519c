/*
 * Keeps the folders of the prompt library in the workspace database and turns their flat rows into
 * a tree. Creating and updating check the values against the table's schema, and a given parent
 * against the current rows, before anything is written. Deleting first collects the folders below
 * the chosen one and then removes prompts and folders in one batch. What is thrown on the way
 * comes back to the caller as an error result.
 */
import type { PromptsLibraryFolderRow } from '../schema/schema.ts'
import { desc, eq, inArray, sql } from 'drizzle-orm'
import { createInsertSchema, createUpdateSchema } from 'drizzle-zod'
import { logError, logInfo } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { deleting } from '../deleting.ts'
import { DEFAULT_OOTB_FOLDER_ID, DEFAULT_ORPHANAGE_FOLDER_ID } from '../folders.ts'
import { assertParent, foldersBelow } from '../folderTree.ts'
import { schemaPromptsLibraryFolders as folders, schemaPromptsLibraryPrompts as prompts } from '../schema/schema.ts'

export type NewPromptFolder = typeof folders.$inferInsert
export interface PromptFolderNode extends PromptsLibraryFolderRow { childrenFolders: PromptFolderNode[] }

const folderInsert = createInsertSchema(folders)
const folderUpdate = createUpdateSchema(folders)

const builtInFolders: Record<string, NewPromptFolder> = {
  [DEFAULT_ORPHANAGE_FOLDER_ID]: { id: DEFAULT_ORPHANAGE_FOLDER_ID, name: 'Misc' },
  [DEFAULT_OOTB_FOLDER_ID]: { id: DEFAULT_OOTB_FOLDER_ID, name: 'Default Prompts', colorIcon: { name: 'tabler:package' } },
}

/** "Misc", which takes prompts without a folder, and the folder of the default prompts are made when they are first needed. */
export async function ensureBuiltInPromptFolder(id: string): Promise<string> {
  // Any other id is handed back without a look at the database, so the answer does not prove that
  // the folder exists. A built-in folder that is already there keeps its row, with a changed name
  // too.
  if (builtInFolders[id])
    await getWorkspaceDb().insert(folders).values(builtInFolders[id]).onConflictDoNothing()
  return id
}

/** New folders stand first, where the user sees them. */
export function fetchPromptFolderRows(): Promise<PromptsLibraryFolderRow[]> {
  // Folders with the same createdAt are told apart by rowid, so the later insert still comes
  // first.
  return getWorkspaceDb().select().from(folders).orderBy(desc(folders.createdAt), sql`rowid DESC`).execute()
}

/** Folders in folders. One whose parent is missing or lies inside of itself stands at the top. */
export function buildPromptFolderTree(rows: readonly PromptsLibraryFolderRow[]): PromptFolderNode[] {
  const nodes = new Map(rows.map(row => [row.id, { ...row, childrenFolders: [] as PromptFolderNode[] }]))
  // Walks up the parents and stops when an id comes up twice; without the set a circle would keep
  // it running forever. It is also true for a folder that merely hangs below a circle: with a in
  // b, b in a and c in b, the walk from c meets b, a and b again.
  const isInCircle = (id: string): boolean => {
    const seen = new Set([id])
    for (let above = nodes.get(id)?.folderParentId; above && nodes.has(above); above = nodes.get(above)!.folderParentId) {
      if (seen.has(above))
        return true
      seen.add(above)
    }
    return false
  }
  const roots: PromptFolderNode[] = []
  for (const node of nodes.values()) {
    // A parent that is not among the rows gives undefined, and the folder goes to the roots.
    // Children are added in the order of the rows, so siblings keep the order of the query.
    const parent = node.folderParentId && !isInCircle(node.id) ? nodes.get(node.folderParentId) : undefined
    ;(parent?.childrenFolders ?? roots).push(node)
  }
  return roots
}

export function fetchPromptsLibraryFolders(): Promise<Result<PromptFolderNode[]>> {
  return Result.from(async () => {
    logInfo('fetchPromptsLibraryFolders...')
    return buildPromptFolderTree(await fetchPromptFolderRows())
  })
}

export function savePromptsLibraryFolder(folder: NewPromptFolder): Promise<Result<PromptsLibraryFolderRow>> {
  return Result.from(async () => {
    logInfo('savePromptsLibraryFolder...')
    const values = folderInsert.parse(folder) as NewPromptFolder
    // Without a parent the folder stands at the top, and there is nothing to check.
    if (values.folderParentId)
      assertParent(values, await fetchPromptFolderRows())
    const [row] = await getWorkspaceDb().insert(folders).values(values).returning()
    if (!row)
      throw new Error('Failed to save folder')
    return row
  })
}

export function updatePromptsLibraryFolder(id: string, changes: Partial<NewPromptFolder>): Promise<Result<PromptsLibraryFolderRow>> {
  return Result.from(async () => {
    const values = folderUpdate.parse(changes) as Partial<NewPromptFolder>
    // The changes need not carry the id, but the check must know which folder moves to find out
    // whether the destination lies inside it. Moving to the top with null skips the check.
    if (values.folderParentId)
      assertParent({ ...values, id }, await fetchPromptFolderRows())
    const [row] = await getWorkspaceDb().update(folders).set(values).where(eq(folders.id, id)).returning()
    // An id that matches no row updates nothing and returns no row, which counts as a failure
    // here.
    if (!row)
      throw new Error('Failed to update folder')
    return row
  })
}

/** Deletes the folder with all its prompts and subfolders. */
export function deletePromptsLibraryFolder(id: string): Promise<Result<{ folderIds: string[], promptIds: string[] }>> {
  return Result.from(async () => {
    // Contains the folder itself as well: deleting b with c inside gives b and c. It has to be
    // read before the delete, as the parent links go with the rows.
    const folderIds = [...foldersBelow([id], await fetchPromptFolderRows())]
    const db = getWorkspaceDb()
    let promptIds: string[] = []
    // Deletes prompts and folders together or not at all.
    await deleting('prompt', db.batch([
      db.delete(prompts).where(inArray(prompts.folderId, folderIds)).returning({ id: prompts.id }),
      db.delete(folders).where(inArray(folders.id, folderIds)),
    ]).then(([deleted]) => {
      // The first result of the batch belongs to the prompts. Their ids are kept for the answer,
      // and the rows are passed on to the deleting helper.
      promptIds = deleted.map(row => row.id)
      return deleted
    }).catch((error) => {
      // Thrown again after logging, so that the call does not end as a success with an empty list
      // of prompts.
      logError('Failed to delete prompt folder', error)
      throw error
    }))
    return { folderIds, promptIds }
  })
}
