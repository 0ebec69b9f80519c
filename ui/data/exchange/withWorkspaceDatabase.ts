/*
 * Lends a workspace's database to a callback and passes on its result or its error. The master
 * path gets the database from getMasterWorkspaceDb; for another path a client is opened just for
 * the length of the work.
 */
import type { WorkspaceDatabase } from '../database/workspaceDatabase.ts'
import type { WorkspaceRow } from '../schema/schema.ts'
import { getMasterWorkspaceDb, MASTER_DB_PATH, openWorkspaceClient } from '../database/workspaceDb.ts'
import { fullWorkspaceDbPath } from '../workspaces/workspacePaths.ts'

export type WorkspaceTarget = Pick<WorkspaceRow, 'name' | 'slug'>

/** Runs work on a workspace's own database; the open one stays the active one. */
export type WithWorkspaceDatabase = <T>(workspace: Pick<WorkspaceRow, 'slug'>, work: (database: WorkspaceDatabase) => Promise<T>) => Promise<T>

export const withWorkspaceDatabase: WithWorkspaceDatabase = async ({ slug }, work) => {
  const dbPath = fullWorkspaceDbPath(slug)
  if (dbPath === MASTER_DB_PATH)
    return work(getMasterWorkspaceDb())
  const client = await openWorkspaceClient(dbPath)
  try {
    // Without this await, the client would be disposed of while the work is still running.
    return await work(client.getDatabase())
  }
  finally {
    await client.dispose()
  }
}
