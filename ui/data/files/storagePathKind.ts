import type { WorkspaceStorageMode } from '../database/databaseBackend.ts'
import { isNativeWorkspaceStorageAvailable } from '../database/nativeDatabase.ts'
import { resolveWorkspaceStorageMode } from '../database/openDatabaseBackend.ts'
import { fullWorkspaceDbPath } from '../workspaces/workspacePaths.ts'

/** One form for every way to write a path below the storage root: no ".", "..", empty or backslash. */
export function splitStoragePath(path: string): string[] {
  const segments = path.replaceAll('\\', '/').split('/').filter(segment => segment && segment !== '.')
  if (segments.includes('..'))
    throw new Error('Invalid storage path')
  return segments
}

/**
 * Which storage a path belongs to. A workspace's files lie where its database lies;
 * what is outside the workspaces is scratch space of the browser.
 */
export async function getStoragePathKind(path: string): Promise<WorkspaceStorageMode> {
  const [root, slug] = splitStoragePath(path)
  if (!isNativeWorkspaceStorageAvailable() || root !== 'workspaces')
    return 'opfs'
  return slug ? resolveWorkspaceStorageMode(fullWorkspaceDbPath(slug)) : 'native'
}
