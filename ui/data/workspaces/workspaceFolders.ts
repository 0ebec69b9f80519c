import type { NewWorkspaceRow } from './workspaceRows.ts'
import { fullWorkspaceDbPath, fullWorkspacePath } from '#ui/core/constants/workspaces.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { Result } from '#ui/core/result.ts'
import { openBrowserDatabase } from '#ui/data/database/browserDatabase.ts'
import { holdDatabase } from '#ui/data/database/databaseLocation.ts'
import { isNativeWorkspaceStorageAvailable } from '#ui/data/database/nativeDatabase.ts'
import { resolveWorkspaceStorageMode } from '#ui/data/database/openDatabaseBackend.ts'
import { moveWorkspaceDatabase } from '#ui/data/database/workspaceDb.ts'
import { moveOpfsDirectory, opfsDirectoryExists, removeOpfsDirectory } from '#ui/data/files/opfsFiles.ts'
import { deleteWorkspaceFile, readWorkspaceTextFile, writeWorkspaceFile } from '#ui/data/files/workspaceFiles.ts'
import { workspaceInsert } from '#ui/data/schema/rowSchemas.ts'

/** Tells whose folder it is, for archives of it. */
export const WORKSPACE_MARKER_FILE_NAME = 'vorn.workspace.json'

const workspaceMarker = workspaceInsert.pick({ name: true, slug: true, colorIcon: true, extras: true })
export type WorkspaceMarker = Pick<NewWorkspaceRow, 'name' | 'slug' | 'colorIcon' | 'extras'>

const hasBrowserStorage = () => Boolean(globalThis.navigator?.storage?.getDirectory)

export async function workspaceFolderExists(slug: string): Promise<boolean> {
  const path = fullWorkspacePath(slug)
  if (isNativeWorkspaceStorageAvailable() && await globalThis.desktopApi!.sendAndReceive('workspaceStorage:exists', { path }))
    return true
  return hasBrowserStorage() && opfsDirectoryExists(path)
}

const markerPath = (slug: string) => `${fullWorkspacePath(slug)}/${WORKSPACE_MARKER_FILE_NAME}`

export const workspaceMarkerText = ({ name, slug, colorIcon, extras }: WorkspaceMarker): string => JSON.stringify({ name, slug, colorIcon, extras: extras ?? undefined }, null, 2)

export function writeWorkspaceMarker(marker: WorkspaceMarker): Promise<void> {
  return writeWorkspaceFile(markerPath(marker.slug), workspaceMarkerText(marker))
}

/** Throws for a text that names no workspace. */
export const parseWorkspaceMarker = (text: string): WorkspaceMarker => workspaceMarker.parse(tryParseJson(text))

/** Nothing for a folder that is no workspace's. */
export async function readWorkspaceMarker(folder: string): Promise<WorkspaceMarker | undefined> {
  const text = await Result.from(() => readWorkspaceTextFile(markerPath(folder)))
  return text.isOk ? workspaceMarker.safeParse(tryParseJson(text.value)).data : undefined
}

/** Queries of the workspace wait meanwhile and then go to the new place. */
export async function moveWorkspaceFolder(slug: string, newSlug: string): Promise<void> {
  const dbPath = fullWorkspaceDbPath(slug)
  const mode = await resolveWorkspaceStorageMode(dbPath)
  await moveWorkspaceDatabase(dbPath, fullWorkspaceDbPath(newSlug), async () => {
    const [sourcePath, destinationPath] = [fullWorkspacePath(slug), fullWorkspacePath(newSlug)]
    if (mode === 'native') {
      await globalThis.desktopApi!.sendAndReceive('workspaceStorage:pathMove', { sourcePath, destinationPath })
      return
    }
    await openBrowserDatabase(dbPath).close()
    await moveOpfsDirectory(sourcePath, destinationPath)
  })
}

/** What lies on a disk that is away cannot be deleted, and would come back with it. */
export async function assertWorkspaceIsAtHand(slug: string): Promise<void> {
  if (!isNativeWorkspaceStorageAvailable())
    return
  const { isCustom, available, workspacePath } = await globalThis.desktopApi!.sendAndReceive('workspaceStorage:locationGet', { slug })
  if (isCustom && !available)
    throw new Error(`Workspace location is unavailable: ${workspacePath}`)
}

/** From both storages: a copy that stays behind would open again under a new workspace of the same name. */
export async function deleteWorkspaceFolder(slug: string): Promise<void> {
  const path = fullWorkspacePath(slug)
  // First: what may be left of the folder must not be taken for a workspace that the list has lost.
  await Result.from(() => deleteWorkspaceFile(markerPath(slug)))
  return holdDatabase(fullWorkspaceDbPath(slug), async () => {
    if (isNativeWorkspaceStorageAvailable())
      await globalThis.desktopApi!.sendAndReceive('workspaceStorage:fileDelete', { path, recursive: true })
    if (hasBrowserStorage() && await opfsDirectoryExists(path)) {
      await openBrowserDatabase(fullWorkspaceDbPath(slug)).close()
      await removeOpfsDirectory(path)
    }
  })
}

/** Where the desktop keeps workspaces unless the user has chosen another folder. */
export function resolveDefaultWorkspacesFolder(): Promise<string> {
  return requireDesktopApi().sendAndReceive('workspaceStorage:resolvePath', { path: 'workspaces' })
}
