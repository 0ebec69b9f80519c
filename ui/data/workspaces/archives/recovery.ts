import type { WorkspaceRow } from '../../schema/schema.ts'
import { DEFAULT_WORKSPACE_SLUG } from '#shared/channels/workspaceStorage.ts'
import { hasSqliteHeader } from '#shared/sqliteFiles.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { logDebug, logError, logInfo, logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { isNativeWorkspaceStorageAvailable } from '../../database/nativeDatabase.ts'
import { WorkspaceDatabaseClient } from '../../database/workspaceDatabaseClient.ts'
import { getActiveWorkspaceDbHandle, prepareWorkspaceDatabase } from '../../database/workspaceDb.ts'
import { schemaWorkspaces } from '../../schema/schema.ts'
import { fullWorkspaceDbPath } from '../workspacePaths.ts'
import { fetchAllWorkspaces } from '../workspaceRows.ts'
import { admitWorkspace } from './admitWorkspace.ts'
import { assertUsableDatabase } from './archivedDatabase.ts'

export interface RecoveredWorkspace {
  workspace: Pick<WorkspaceRow, 'id' | 'name' | 'slug' | 'colorIcon' | 'extras'>
  dbBytes: Uint8Array<ArrayBuffer>
  /** Where the desktop process has found it. */
  path?: string
}

const SCRATCH_PATH = 'lost-found/inspection.db'

/** Brings the bytes up to date on a copy; throws when they are no database that this program can use. */
async function tryDatabase(bytes: Uint8Array<ArrayBuffer>, name: string): Promise<void> {
  if (!hasSqliteHeader(bytes))
    throw new Error('Failed to import recovered workspace database')
  const scratch = new WorkspaceDatabaseClient(SCRATCH_PATH)
  try {
    await scratch.overwriteDatabaseFile(bytes)
    const [[check] = []] = await scratch.executeSql('PRAGMA quick_check(1)').catch(() => [])
    const [[time] = []] = await scratch.executeSql('SELECT max(CAST(created_at AS INTEGER)) FROM __drizzle_migrations').catch(() => [])
    assertUsableDatabase({ isSound: check === 'ok', schemaTime: Number(time ?? 0), workspaces: [] }, name)
    await prepareWorkspaceDatabase(scratch)
  }
  finally {
    await scratch.deleteDatabaseFile().catch(error => logDebug('Failed to cleanup inspection db', error))
    await scratch.dispose().catch(() => {})
  }
}

/** Attachments and knowledge stacks lie beside the database. */
async function copySurroundings(path: string | undefined, slug: string): Promise<void> {
  if (path && isNativeWorkspaceStorageAvailable())
    await requireDesktopApi().sendAndReceive('lostWorkspaces:copySurroundings', { path, slug })
}

/** Makes a new workspace of a database file that was found. */
export async function recoverWorkspaceFromDbBytes({ workspace, dbBytes, path }: RecoveredWorkspace): Promise<Result<WorkspaceRow>> {
  const details = { workspaceId: workspace.id, workspaceSlug: workspace.slug, byteLength: dbBytes.byteLength }
  logInfo('Recovering workspace from database bytes', details)
  try {
    await tryDatabase(dbBytes, workspace.name)
    return Result.ok(
      await admitWorkspace(workspace, async (slug) => {
        const client = new WorkspaceDatabaseClient(fullWorkspaceDbPath(slug))
        await client.overwriteDatabaseFile(dbBytes).finally(() =>
          client.dispose().catch(error => logWarn('Failed to dispose recovered workspace db client', error)),
        )
        await copySurroundings(path, slug)
      }),
    )
  }
  catch (error) {
    logError('Failed to recover workspace from database bytes', { ...details, error })
    return Result.err(error)
  }
}

/** Replaces the open database with a found one. The old one is restored when the new one does not open. */
export async function restoreOpenDatabase(bytes: Uint8Array<ArrayBuffer>, { path, slug }: { path?: string, slug: string }): Promise<void> {
  await tryDatabase(bytes, '')
  await copySurroundings(path, slug)
  const { client } = getActiveWorkspaceDbHandle()
  // The default workspace's file also holds the list of all workspaces: the old list would bring deleted ones back and lose others.
  const workspaces = slug === DEFAULT_WORKSPACE_SLUG ? await fetchAllWorkspaces() : []
  const previous = await client.getDatabaseFile()
  try {
    await client.overwriteDatabaseFile(bytes)
    await prepareWorkspaceDatabase(client)
    const database = client.getDatabase()
    if (workspaces.length > 0)
      await database.batch([database.delete(schemaWorkspaces), database.insert(schemaWorkspaces).values(workspaces)])
  }
  catch (error) {
    await client.overwriteDatabaseFile(previous)
    throw error
  }
}
