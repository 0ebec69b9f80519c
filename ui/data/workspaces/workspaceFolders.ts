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
import { readWorkspaceTextFile, writeWorkspaceFile } from '#ui/data/files/workspaceFiles.ts'

/** Tells whose folder it is, for archives of it. */
export const WORKSPACE_MARKER_FILE_NAME = 'vorn.workspace.json'

const hasBrowserStorage = () => Boolean(globalThis.navigator?.storage?.getDirectory)

export async function workspaceFolderExists(slug: string): Promise<boolean> {
  const path = fullWorkspacePath(slug)
  if (isNativeWorkspaceStorageAvailable() && await globalThis.desktopApi!.sendAndReceive('workspaceStorage:exists', { path }))
    return true
  return hasBrowserStorage() && opfsDirectoryExists(path)
}

export function writeWorkspaceMarker({ name, slug, colorIcon, extras }: Pick<NewWorkspaceRow, 'name' | 'slug' | 'colorIcon' | 'extras'>): Promise<void> {
  return writeWorkspaceFile(`${fullWorkspacePath(slug)}/${WORKSPACE_MARKER_FILE_NAME}`, JSON.stringify({ name, slug, colorIcon, extras: extras ?? undefined }, null, 2))
}

/** Nothing for a folder that is no workspace's. */
export async function readWorkspaceMarkerSlug(folder: string): Promise<string | undefined> {
  const marker = await Result.from(() => readWorkspaceTextFile(`${fullWorkspacePath(folder)}/${WORKSPACE_MARKER_FILE_NAME}`))
  return marker.isOk ? (tryParseJson(marker.value) as { slug?: string } | null)?.slug : undefined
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

/** From both storages: a copy that stays behind would open again under a new workspace of the same name. */
export function deleteWorkspaceFolder(slug: string): Promise<void> {
  const path = fullWorkspacePath(slug)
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
