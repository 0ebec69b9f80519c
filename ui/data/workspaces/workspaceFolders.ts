import type { NewWorkspaceRow } from './workspaceRows.ts'
import { WORKSPACE_MARKER_FILE_NAME } from '#shared/channels/workspaceStorage.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { Result } from '#ui/core/result.ts'
import { openBrowserDatabase } from '../database/browserDatabase.ts'
import { replaceBrowserFolders } from '../database/browserMoves.ts'
import { holdDatabase } from '../database/databaseLocation.ts'
import { isNativeWorkspaceStorageAvailable } from '../database/nativeDatabase.ts'
import { resolveWorkspaceStorageMode } from '../database/openDatabaseBackend.ts'
import { moveWorkspaceDatabase } from '../database/workspaceDb.ts'
import { opfsDirectoryExists } from '../files/opfsFiles.ts'
import { readWorkspaceTextFile, writeWorkspaceFile } from '../files/workspaceFiles.ts'
import { workspaceInsert } from '../schema/rowSchemas.ts'
import { fullWorkspaceDbPath, fullWorkspacePath } from './workspacePaths.ts'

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

export function workspaceMarkerText({ name, slug, colorIcon, extras }: WorkspaceMarker): string {
  return JSON.stringify({ name, slug, colorIcon, extras: extras ?? undefined }, null, 2)
}

export function writeWorkspaceMarker(marker: WorkspaceMarker): Promise<void> {
  return writeWorkspaceFile(markerPath(marker.slug), workspaceMarkerText(marker))
}

/** Nothing for a text that names no workspace. */
export const parseWorkspaceMarker = (text = ''): WorkspaceMarker | undefined => workspaceMarker.safeParse(tryParseJson(text)).data

/** Nothing for a folder that is no workspace's. */
export async function readWorkspaceMarker(folder: string): Promise<WorkspaceMarker | undefined> {
  const text = await Result.from(() => readWorkspaceTextFile(markerPath(folder)))
  return text.isOk ? parseWorkspaceMarker(text.value) : undefined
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
    await replaceBrowserFolders([], [{ from: sourcePath, to: destinationPath }])
  })
}

/** Workspaces that cannot be reached, such as on a disk that is away. Nothing can be copied from there or deleted. */
export async function findUnavailableWorkspaces(): Promise<{ slug: string, folder: string }[]> {
  return isNativeWorkspaceStorageAvailable() ? globalThis.desktopApi!.sendAndReceive('workspaceStorage:unavailable') : []
}

/** Workspaces outside the data folder, which are deleted with all data. */
export async function findWorkspacesElsewhere(): Promise<{ slug: string, folder: string }[]> {
  return isNativeWorkspaceStorageAvailable() ? globalThis.desktopApi!.sendAndReceive('workspaceStorage:foldersElsewhere') : []
}

/** From both storages: a copy that stays behind would open again under a new workspace of the same name. Answers why something stays elsewhere. */
export function deleteWorkspaceFolder(slug: string): Promise<string[]> {
  const path = fullWorkspacePath(slug)
  return holdDatabase(fullWorkspaceDbPath(slug), async () => {
    const { remains } = isNativeWorkspaceStorageAvailable()
      ? await globalThis.desktopApi!.sendAndReceive('workspaceStorage:fileDelete', { path, recursive: true })
      : { remains: [] }
    if (hasBrowserStorage() && await opfsDirectoryExists(path)) {
      await openBrowserDatabase(fullWorkspaceDbPath(slug)).close()
      await replaceBrowserFolders([path])
    }
    return remains
  })
}

/** Where the desktop keeps workspaces unless the user has chosen another folder. */
export function resolveDefaultWorkspacesFolder(): Promise<string> {
  return requireDesktopApi().sendAndReceive('workspaceStorage:resolvePath', { path: 'workspaces' })
}
