import type { DatabaseBackend } from '#ui/data/database/databaseBackend.ts'
import type { WorkspaceDatabase } from '#ui/data/database/workspaceDatabase.ts'
import { randomUUID } from 'node:crypto'
import { DatabaseSync } from 'node:sqlite'
import { addSearchFunctions } from '#main/storage/searchFunctions.ts'
import { runBatch, runStatement } from '#main/storage/statements.ts'
import { WorkspaceDatabaseClient } from '#ui/data/database/workspaceDatabaseClient.ts'
import { activateWorkspaceDatabaseClient, prepareWorkspaceDatabase } from '#ui/data/database/workspaceDb.ts'

let migrated: Uint8Array | undefined

/** Runs statements on a database of this process, as the desktop process would. */
function backendOf(db: DatabaseSync): DatabaseBackend {
  addSearchFunctions(db)
  const replace = (data: Uint8Array) => {
    db = addSearchFunctions(new DatabaseSync(':memory:'))
    db.deserialize(data)
    db.exec('PRAGMA foreign_keys = ON')
  }
  return {
    query: async statement => runStatement(db, statement),
    batch: async statements => runBatch(db, statements),
    info: async () => ({ databasePath: ':memory:', databaseSizeBytes: 0, persisted: false, storageType: 'native' }),
    exportFile: async () => new File([Uint8Array.from(db.serialize())], 'vorn.cloud.db'),
    importFile: async data => replace(new Uint8Array(data)),
    deleteFile: async () => replace(new DatabaseSync(':memory:').serialize()),
    close: async () => {},
  }
}

/** A client over a database in memory that nothing was done to yet. */
export function openTestClient(db = new DatabaseSync(':memory:')): WorkspaceDatabaseClient {
  return new WorkspaceDatabaseClient(`test/${randomUUID()}.db`, { openBackend: () => backendOf(db) })
}

/** Makes `getWorkspaceDb` answer a fresh database with the whole schema and its seed; it lives in memory. */
export async function openTestWorkspaceDb(): Promise<WorkspaceDatabase> {
  const db = new DatabaseSync(':memory:')
  if (migrated)
    db.deserialize(migrated)
  db.exec('PRAGMA foreign_keys = ON')
  const client = openTestClient(db)
  if (!migrated) {
    await prepareWorkspaceDatabase(client)
    migrated = db.serialize()
  }
  activateWorkspaceDatabaseClient(client)
  return client.getDatabase()
}
