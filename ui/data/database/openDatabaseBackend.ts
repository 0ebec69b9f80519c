import type { DatabaseBackend, WorkspaceStorageMode } from './databaseBackend.ts'
import { openBrowserDatabase } from './browserDatabase.ts'
import { findOpfsFileHandle } from './browserFiles.ts'
import { isNativeWorkspaceStorageAvailable, openNativeDatabase } from './nativeDatabase.ts'

/** A file that both places hold is read from the desktop's; one that neither holds is made there. */
export async function resolveWorkspaceStorageMode(dbPath: string): Promise<WorkspaceStorageMode> {
  if (!isNativeWorkspaceStorageAvailable())
    return 'opfs'
  if (await globalThis.desktopApi!.sendAndReceive('workspaceStorage:exists', { path: dbPath }))
    return 'native'
  return await findOpfsFileHandle(dbPath) ? 'opfs' : 'native'
}

export function openDatabaseBackend(mode: WorkspaceStorageMode, dbPath: string): DatabaseBackend {
  return mode === 'native' ? openNativeDatabase(dbPath) : openBrowserDatabase(dbPath)
}
