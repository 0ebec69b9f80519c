/*
 * Stores the folders of turnstiles and decides which folder a turnstile goes to. Two built-in
 * folders have fixed ids and are inserted on demand, so code that needs one has to go through
 * `resolveTurnstileFolder` and can't expect the row to exist. Inserts of built-in and imported
 * folders skip ids that are present, which preserves names the user has changed.
 */
import type { TurnstileFolderRow } from '../schema/schema.ts'
import { desc, eq, inArray } from 'drizzle-orm'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { deleting } from '../deleting.ts'
import { DEFAULT_TURNSTILE_OOTB_FOLDER_ID, DEFAULT_TURNSTILE_ORPHANAGE_FOLDER_ID } from '../folders.ts'
import { schemaTurnstileFolders as folders, schemaTurnstiles as turnstiles } from '../schema/schema.ts'
import { SETTINGS_KEYS } from '../settings/settingKeys.ts'
import { fetchSettingValueByKey } from '../settings/settingRows.ts'

export type NewTurnstileFolder = typeof folders.$inferInsert

/** Folders that are made when they are first needed. */
const builtInFolders: readonly NewTurnstileFolder[] = [
  { id: DEFAULT_TURNSTILE_ORPHANAGE_FOLDER_ID, name: 'Misc' },
  { id: DEFAULT_TURNSTILE_OOTB_FOLDER_ID, name: 'Default Turnstiles', colorIcon: { name: 'tabler:package' } },
]

const isBuiltIn = (id: string | undefined): boolean => builtInFolders.some(folder => folder.id === id)

async function ensureBuiltInFolder(id: string): Promise<string> {
  // The id must be a built-in one: for another the filter leaves no values, and Drizzle refuses an
  // insert without any. On a conflict the existing row stays, renamed or not.
  await getWorkspaceDb().insert(folders).values(builtInFolders.filter(folder => folder.id === id)).onConflictDoNothing()
  return id
}

/** Where a turnstile goes: the folder that was asked for, else the one the user has chosen for new turnstiles, else "Misc". */
export async function resolveTurnstileFolder(wantedId?: string | null): Promise<string> {
  // A built-in folder is settled before the lookup below, which would miss it while it has no row.
  if (wantedId && isBuiltIn(wantedId))
    return ensureBuiltInFolder(wantedId)
  const chosenId = (await fetchSettingValueByKey(SETTINGS_KEYS.DEFAULTS.TURNSTILE_FOLDER_ID)).unwrap()
  // The order is the priority. If the wanted folder was deleted and the chosen one exists, the
  // chosen one is taken.
  const candidates = [wantedId, chosenId].filter(id => typeof id === 'string')
  const found = await getWorkspaceDb().select({ id: folders.id }).from(folders).where(inArray(folders.id, candidates))
  // Searches the candidates and not the rows found, because the query returns those in no promised
  // order.
  return candidates.find(id => found.some(folder => folder.id === id)) ?? ensureBuiltInFolder(DEFAULT_TURNSTILE_ORPHANAGE_FOLDER_ID)
}

/** The newest one first. They lie in no other. */
export function fetchTurnstileFolders(): Promise<Result<TurnstileFolderRow[]>> {
  // The id decides between folders with the same creation time, so the order stays stable.
  return Result.from(() => getWorkspaceDb().select().from(folders).orderBy(desc(folders.createdAt), desc(folders.id)))
}

export function saveTurnstileFolder(folder: NewTurnstileFolder): Promise<Result<TurnstileFolderRow>> {
  // An insert without conflict handling either returns its row or throws, hence the assertion.
  return Result.from(async () => (await getWorkspaceDb().insert(folders).values(folder).returning())[0]!)
}

export function updateTurnstileFolder(id: string, changes: Partial<NewTurnstileFolder>): Promise<Result<TurnstileFolderRow>> {
  return Result.from(async () => {
    const [row] = await getWorkspaceDb().update(folders).set(changes).where(eq(folders.id, id)).returning()
    // An update that matches no id is no error to the database, so the missing row has to be
    // turned into one.
    if (!row)
      throw new Error('Failed to update folder')
    return row
  })
}

/** Adds the folders of imported turnstiles. A folder that is here already stays as the user has it. */
export async function importTurnstileFolders(rows: readonly NewTurnstileFolder[]): Promise<void> {
  const db = getWorkspaceDb()
  // Drizzle queries run when they are awaited or batched, so this merely prepares them. Splitting
  // off the first proves to the type checker that the batch isn't empty, and an archive without
  // folders sends nothing.
  const [first, ...others] = rows.map(row => db.insert(folders).values(row).onConflictDoNothing())
  if (first)
    await db.batch([first, ...others])
}

/** With the turnstiles in it. */
export function deleteTurnstileFolder(id: string): Promise<Result<void>> {
  return Result.from(async () => {
    const db = getWorkspaceDb()
    // Both deletions go in one batch, the turnstiles before the folder they refer to. `deleting`
    // gets the ids of the removed turnstiles, the result of the first statement, and not those of
    // the folder.
    await deleting('turnstile', db.batch([
      db.delete(turnstiles).where(eq(turnstiles.folderId, id)).returning({ id: turnstiles.id }),
      db.delete(folders).where(eq(folders.id, id)),
    ]).then(([deleted]) => deleted))
  })
}
