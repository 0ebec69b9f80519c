import type { WorkspaceRow } from '../schema/schema.ts'
import type { NewWorkspaceRow } from './workspaceRows.ts'
import { announceDeletion } from '#ui/core/deletions.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { generateId } from '#ui/core/generateId.ts'
import { logError, logInfo, logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { openWorkspaceClient, switchWorkspaceDatabase } from '../database/workspaceDb.ts'
import { forgetWorkspaceLockState, moveWorkspaceLockState } from '../lock/workspaceLockState.ts'
import { workspaceInsert, workspaceUpdate } from '../schema/rowSchemas.ts'
import { SETTINGS_KEYS } from '../settings/settingKeys.ts'
import { saveSettingValueByKey } from '../settings/settingRows.ts'
import { deleteWorkspaceFolder, moveWorkspaceFolder, writeWorkspaceMarker } from './workspaceFolders.ts'
import { DEFAULT_VORN_WORKSPACE_ID, fullWorkspaceDbPath } from './workspacePaths.ts'
import { deleteWorkspaceRow, fetchWorkspaceById, fetchWorkspaceBySlug, insertWorkspaces, markWorkspaceActive, updateWorkspaceRow } from './workspaceRows.ts'
import { deriveWorkspaceSlug } from './workspaceSlug.ts'

export type WorkspacePatch = Partial<Pick<NewWorkspaceRow, 'name' | 'colorIcon' | 'extras'>>

export interface NewWorkspaceInput extends Pick<NewWorkspaceRow, 'name' | 'colorIcon' | 'extras'> {
  /** A folder of the user's choice, on the desktop only. */
  storageParentPath?: string
}

/** Opens a workspace's database and remembers it for the next start. On a failure the previous one stays open. */
export async function activateWorkspace(target: WorkspaceRow, previous?: WorkspaceRow, tablesToCopy: string[] = []): Promise<void> {
  await switchWorkspaceDatabase(fullWorkspaceDbPath(target.slug), tablesToCopy)
  try {
    await markWorkspaceActive(target.id)
  }
  catch (error) {
    if (previous)
      await switchWorkspaceDatabase(fullWorkspaceDbPath(previous.slug))
    throw error
  }
}

/** By this note the next start knows the folder of a workspace that was only half made. */
export const noteUnfinished = async (slug: string | null) => (await saveSettingValueByKey(SETTINGS_KEYS.UNFINISHED_WORKSPACE, slug)).unwrap()

async function undoNewWorkspace({ id, slug }: Pick<WorkspaceRow, 'id' | 'slug'>): Promise<void> {
  const steps = [() => deleteWorkspaceRow(id), async () => {
    if (!await fetchWorkspaceBySlug(slug))
      await deleteWorkspaceFolder(slug)
    // Otherwise the next start would delete what somebody puts into the folder until then.
    await noteUnfinished(null)
  }]
  for (const step of steps)
    await step().catch(error => logWarn('Failed to undo a new workspace', slug, error))
}

/** Makes the workspace with its folder and database; the active one stays active. */
export async function saveNewWorkspaceOnly({ storageParentPath, ...input }: NewWorkspaceInput, tablesToCopy: string[]): Promise<Result<WorkspaceRow>> {
  logInfo('saveNewWorkspace (create only)...', input)
  const checked = workspaceInsert.safeParse({ ...input, slug: '' })
  if (!checked.success) {
    logError('Failed to validate workspace', checked.error)
    return Result.err(checked.error)
  }
  const slug = await Result.from(() => deriveWorkspaceSlug(input.name))
  if (slug.isErr)
    return Result.err(slug.error)
  return addWorkspace({ ...input, id: generateId(), slug: slug.value }, async () => {
    if (storageParentPath)
      await requireDesktopApi().sendAndReceive('workspaceStorage:locationConfigure', { slug: slug.value, parentPath: storageParentPath })
  }, tablesToCopy)
}

/** `bringData` may put a folder or a database in its place first; it is brought up to date. A failure leaves nothing behind. */
export async function addWorkspace(
  values: NewWorkspaceRow & { id: string },
  bringData: () => Promise<void>,
  tablesToCopy: string[] = [],
): Promise<Result<WorkspaceRow>> {
  const workspace = { ...values, isActive: false }
  try {
    await noteUnfinished(workspace.slug)
    await bringData()
    const client = await openWorkspaceClient(fullWorkspaceDbPath(workspace.slug), tablesToCopy, workspace)
    await client.dispose()
    await writeWorkspaceMarker(workspace)
    // The row comes last, so that the list never names a half made workspace, however the program ends.
    const [row] = await insertWorkspaces([workspace])
    if (!row) {
      logError('Failed to insert new workspace')
      throw new Error('Failed to insert workspace')
    }
    await noteUnfinished(null).catch(error => logWarn('A note about a new workspace stays', error))
    return Result.ok(row)
  }
  catch (error) {
    await undoNewWorkspace(workspace)
    return Result.err(error)
  }
}

export async function saveNewWorkspace(input: NewWorkspaceInput, tablesToCopy: string[], previous?: WorkspaceRow): Promise<Result<WorkspaceRow>> {
  const created = await saveNewWorkspaceOnly(input, tablesToCopy)
  if (created.isErr)
    return created
  const activated = await Result.from(() => activateWorkspace(created.value, previous))
  if (activated.isOk)
    return Result.ok({ ...created.value, isActive: true })
  await undoNewWorkspace(created.value)
  return Result.err(activated.error)
}

/** The folder is moved before the row names it: a workspace whose move fails keeps its data under its old slug. */
export function updateWorkspaceById(id: string, patch: WorkspacePatch): Promise<Result<WorkspaceRow>> {
  return Result.from(async () => {
    logInfo('updateWorkspaceById...', id)
    const checked = workspaceUpdate.safeParse(patch)
    if (!checked.success) {
      logError('Failed to validate workspace', checked.error)
      throw checked.error
    }
    const stored = await fetchWorkspaceById(id)
    if (!stored) {
      logError('Failed to find workspace to update')
      throw new Error(`Failed to find workspace id: ${id}`)
    }
    const isRenamed = id !== DEFAULT_VORN_WORKSPACE_ID && patch.name !== undefined && patch.name !== stored.name
    const slug = isRenamed ? await moveToName(stored.slug, patch.name!) : stored.slug

    const extras = stored.extras || patch.extras ? { ...stored.extras, ...patch.extras } : null
    const updated = await Result.from(() => updateWorkspaceRow(id, { ...patch, slug, extras }))
    if (updated.isErr || !updated.value[0]) {
      logError('Failed to update workspace')
      await moveWorkspace(slug, stored.slug)
      throw updated.isErr ? updated.error : new Error('Failed to update workspace')
    }
    const [row] = updated.value
    await writeWorkspaceMarker(row).catch(error => logWarn('Failed to write the marker of the workspace', row.slug, error))
    return row
  })
}

/** What systems answer when the new folder is there already. */
const MAY_BE_TAKEN = /\b(?:EEXIST|ENOTEMPTY|ENOTDIR|EPERM)\b/
const MOST_TRIES = 10

/** Answers the new slug. Beside a folder of the user's choice may lie others, which show only when the move fails. */
async function moveToName(ownSlug: string, name: string, refused: string[] = []): Promise<string> {
  const slug = await deriveWorkspaceSlug(name, { ownSlug, refused })
  const moved = await Result.from(() => moveWorkspace(ownSlug, slug))
  if (moved.isOk)
    return slug
  if (!MAY_BE_TAKEN.test(moved.error.message) || refused.length === MOST_TRIES)
    throw moved.error
  return moveToName(ownSlug, name, [...refused, slug])
}

async function moveWorkspace(slug: string, newSlug: string): Promise<void> {
  if (slug === newSlug)
    return
  await moveWorkspaceFolder(slug, newSlug)
  moveWorkspaceLockState(fullWorkspaceDbPath(slug), fullWorkspaceDbPath(newSlug))
}

/** The workspace must not be open. Answers why something of it stays. */
export function deleteWorkspace(id: string): Promise<Result<string[]>> {
  return Result.from(async () => {
    logInfo('deleteWorkspace...', id)
    const stored = await fetchWorkspaceById(id)
    if (!stored)
      throw new Error('Workspace not found')
    // If the program ends before the row is deleted, the next start knows by this that the folder is not lost.
    await updateWorkspaceRow(id, { extras: { ...stored.extras, isBeingDeleted: true } })
    // The folder comes first: if it cannot be deleted, its workspace stays in the list.
    const remains = await deleteWorkspaceFolder(stored.slug).catch(async (error) => {
      await updateWorkspaceRow(id, { extras: stored.extras })
      throw error
    })
    const deleted = await deleteWorkspaceRow(id)
    if (deleted.length === 0)
      throw new Error('Failed to delete workspace')
    forgetWorkspaceLockState(fullWorkspaceDbPath(stored.slug))
    await announceDeletion('workspace', [id])
    return remains
  })
}
