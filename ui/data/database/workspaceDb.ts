import type { WorkspaceDatabase } from './workspaceDatabase.ts'
import { eq } from 'drizzle-orm'
import { DEFAULT_WORKSPACE_SLUG } from '#shared/channels/workspaceStorage.ts'
import { logDebug, logNotice } from '#ui/core/log/log.ts'
import { careForWorkspaceSchema } from '../migrations/careForWorkspaceSchema.ts'
import { schemaWorkspaces } from '../schema/schema.ts'
import { fullWorkspaceDbPath } from '../workspaces/workspacePaths.ts'
import { finishBrowserMoves } from './browserMoves.ts'
import { copyTableBetweenDatabases } from './copyTableBetweenDatabases.ts'
import { moveDatabase } from './databaseLocation.ts'
import { WorkspaceDatabaseClient } from './workspaceDatabaseClient.ts'

/** The default workspace's own file, which also keeps what belongs to the whole device. */
export const MASTER_DB_PATH = fullWorkspaceDbPath(DEFAULT_WORKSPACE_SLUG)

/** Stands for the database that is active until the next switch. */
export interface WorkspaceDbHandle {
  readonly dbPath: string
  readonly client: WorkspaceDatabaseClient
}

/** What a writer keeps while it awaits, to see afterwards whether the workspace is still the same. */
export interface WorkspaceDbContext {
  workspaceId: string
  workspaceEpoch: number
  database: WorkspaceDbHandle
}

type WorkspaceIdentity = typeof schemaWorkspaces.$inferInsert

let master: WorkspaceDbHandle | undefined
let masterOpening: Promise<void> | undefined
let active: WorkspaceDbHandle | undefined

function masterHandle(): WorkspaceDbHandle {
  return master ??= { dbPath: MASTER_DB_PATH, client: new WorkspaceDatabaseClient(MASTER_DB_PATH) }
}

/** The active workspace's database. Ask for it at the moment of the query, never keep it. */
export function getWorkspaceDb(): WorkspaceDatabase {
  return getActiveWorkspaceDbHandle().client.getDatabase()
}

/** The same for searches, which may take long. */
export function getWorkspaceSearchDb(): ReturnType<WorkspaceDatabaseClient['getSearchDatabase']> {
  return getActiveWorkspaceDbHandle().client.getSearchDatabase()
}

/** The device-wide database: the list of workspaces and the settings that hold in all of them. */
export function getMasterWorkspaceDb(): WorkspaceDatabase {
  return masterHandle().client.getDatabase()
}

/** The master database until the first switch. */
export function getActiveWorkspaceDbHandle(): WorkspaceDbHandle {
  return active ??= masterHandle()
}

export function isWorkspaceDbHandleCurrent(handle: WorkspaceDbHandle): boolean {
  return handle === active
}

/** Brings the master database up to date; the program does it before its first query. */
export function openMasterDatabase(): Promise<void> {
  return masterOpening ??= finishBrowserMoves().then(() => prepareWorkspaceDatabase(masterHandle().client)).catch((error) => {
    masterOpening = undefined
    throw error
  })
}

/** Brings a database of any build to the current schema; for clients that stay inactive too. */
export async function prepareWorkspaceDatabase(client: WorkspaceDatabaseClient): Promise<void> {
  await client.runMigration()
  await careForWorkspaceSchema(client.getDatabase())
}

/** Replaces the default workspace's row, with which a new file is seeded, by the workspace's own: it says whose data a file holds that is found alone. */
async function writeWorkspaceIdentity(client: WorkspaceDatabaseClient, newWorkspace?: WorkspaceIdentity): Promise<void> {
  const slug = /^workspaces\/([^/]+)\//.exec(client.dbName)?.[1]
  const identity = newWorkspace ?? (slug && await getMasterWorkspaceDb().query.schemaWorkspaces.findFirst({ where: eq(schemaWorkspaces.slug, slug) }))
  if (!identity)
    return
  const database = client.getDatabase()
  await database.batch([database.delete(schemaWorkspaces), database.insert(schemaWorkspaces).values(identity)])
}

/** The desktop process opens no workspace without its folder: that may lie on a disk that is away. */
async function makeFolderOf(client: WorkspaceDatabaseClient): Promise<void> {
  if (await client.getStorageMode() === 'native')
    await globalThis.desktopApi!.sendAndReceive('workspaceStorage:dirCreate', { path: client.dbName.replace(/\/[^/]+$/, '') })
}

/** Brings a workspace's database up to date while another one stays active; tables are copied from that one. A new workspace is not in the list yet. */
export async function openWorkspaceClient(dbPath: string, tablesToCopy: string[] = [], newWorkspace?: WorkspaceIdentity): Promise<WorkspaceDatabaseClient> {
  await openMasterDatabase()
  const source = getActiveWorkspaceDbHandle().client
  const client = new WorkspaceDatabaseClient(dbPath)
  try {
    if (newWorkspace)
      await makeFolderOf(client)
    await prepareWorkspaceDatabase(client)
    await writeWorkspaceIdentity(client, newWorkspace)
    for (const table of tablesToCopy) {
      logNotice('Copying table %s...', table)
      await copyTableBetweenDatabases(source, client, table, table === 'settings')
    }
    return client
  }
  catch (error) {
    await client.dispose()
    throw error
  }
}

/** Makes another database the active one. On a failure the previous one stays. */
export async function switchWorkspaceDatabase(dbPath: string, tablesToCopy: string[] = []): Promise<void> {
  await openMasterDatabase()
  if (dbPath === MASTER_DB_PATH) {
    logDebug('Switching to master db', dbPath)
    active = masterHandle()
    return
  }
  active = { dbPath, client: await openWorkspaceClient(dbPath, tablesToCopy) }
}

/**
 * Runs a move of the database's folder while its statements wait, and lets every client
 * of the old path follow to the new one.
 */
export async function moveWorkspaceDatabase(dbPath: string, newDbPath: string, move: () => Promise<void>): Promise<void> {
  await moveDatabase(dbPath, newDbPath, move)
  // A new handle, so that handles captured before the move no longer count as current.
  if (active?.dbPath === dbPath)
    active = { dbPath: newDbPath, client: active.client }
}

/** Makes one client both the active and the master database, as a test needs it. */
export function activateWorkspaceDatabaseClient(client: WorkspaceDatabaseClient): void {
  active = master = { dbPath: client.dbName, client }
  masterOpening = Promise.resolve()
}
