import type { WorkspaceRow } from '../schema/schema.ts'
import type { NewWorkspaceRow } from './workspaceRows.ts'
import { eq } from 'drizzle-orm'
import { generateId } from '#ui/core/generateId.ts'
import { logNotice, logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { withWorkspaceDatabase } from '../exchange/withWorkspaceDatabase.ts'
import { listWorkspaceDirectory, workspaceFileExists } from '../files/workspaceFiles.ts'
import { schemaWorkspaces } from '../schema/schema.ts'
import { SETTINGS_KEYS } from '../settings/settingKeys.ts'
import { fetchSettingValueByKey } from '../settings/settingRows.ts'
import { deleteWorkspaceFolder, moveWorkspaceFolder, readWorkspaceMarker, workspaceFolderExists, writeWorkspaceMarker } from './workspaceFolders.ts'
import { deleteWorkspace, noteUnfinished } from './workspaceOperations.ts'
import { DEFAULT_VORN_WORKSPACE_ID, fullWorkspaceDbPath } from './workspacePaths.ts'
import { insertWorkspaces, updateWorkspaceRow } from './workspaceRows.ts'

/** Deletes the folder of a half made workspace. A folder with a marker of its own name is whole: only the list lacks it. */
async function removeUnfinished(workspaces: WorkspaceRow[]): Promise<void> {
  const slug = (await fetchSettingValueByKey(SETTINGS_KEYS.UNFINISHED_WORKSPACE)).unwrap()
  if (!slug)
    return
  if (!workspaces.some(workspace => workspace.slug === slug) && (await readWorkspaceMarker(slug))?.slug !== slug)
    await deleteWorkspaceFolder(slug)
  await noteUnfinished(null)
}

/**
 * Brings the list and the folders together again; each folder's marker tells whose it is. A rename that broke off has moved
 * the folder before the row names it, and the workspace would open empty. A list that was lost with the default workspace's
 * file misses workspaces that lie whole on the disk; these are listed again and answered.
 */
export async function matchWorkspaceFolders(workspaces: WorkspaceRow[]): Promise<WorkspaceRow[]> {
  // Adds the marker that the default workspace is made without. It later tells when the database is missing.
  const home = workspaces.find(({ id }) => id === DEFAULT_VORN_WORKSPACE_ID)
  if (home && !await readWorkspaceMarker(home.slug))
    await writeWorkspaceMarker(home)
  await removeUnfinished(workspaces).catch(error => logWarn('A half made workspace stays behind', error))
  const folders = (await listWorkspaceDirectory('workspaces')).map(({ name }) => name)
  const slugs = workspaces.map(({ slug }) => slug)
  const found: NewWorkspaceRow[] = []
  for (const folder of folders.filter(name => !slugs.includes(name))) {
    const marker = await readWorkspaceMarker(folder)
    if (marker && slugs.includes(marker.slug) && !folders.includes(marker.slug))
      await moveWorkspaceFolder(folder, marker.slug)
    else if (marker?.slug === folder && await workspaceFileExists(fullWorkspaceDbPath(folder)))
      found.push({ ...marker, id: await readOwnId(folder, workspaces), isActive: false })
  }
  if (found.length === 0)
    return []
  logNotice('Found workspaces that the list has lost', found.map(({ slug }) => slug))
  return insertWorkspaces(found)
}

/** Copies of conversations name the workspace that they came from by its id, so it keeps the one that its own file knows. */
async function readOwnId(slug: string, workspaces: WorkspaceRow[]): Promise<string> {
  const own = await Result.from(() => withWorkspaceDatabase({ slug }, db => db.query.schemaWorkspaces.findFirst({ where: eq(schemaWorkspaces.slug, slug) })))
  const id = own.isOk ? own.value?.id : undefined
  return id && !workspaces.some(workspace => workspace.id === id) ? id : generateId()
}

/** Takes workspaces off the list whose deletion was cut off after their folder had gone. Answers those that are left. */
export async function finishDeletions(workspaces: WorkspaceRow[]): Promise<WorkspaceRow[]> {
  const kept = await Promise.all(workspaces.map(async (workspace) => {
    const { isBeingDeleted, ...extras } = workspace.extras ?? {}
    if (!isBeingDeleted)
      return [workspace]
    if (!await workspaceFolderExists(workspace.slug) && (await deleteWorkspace(workspace.id)).isOk)
      return []
    return updateWorkspaceRow(workspace.id, { extras })
  }))
  return kept.flat()
}
