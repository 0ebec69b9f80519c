import type { NativeDbInfo } from '#shared/channels/workspaceStorage.ts'
import { randomUUID } from 'node:crypto'
import { accessSync, constants, mkdirSync } from 'node:fs'
import { mkdir, open, readFile, rename, rm, stat } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { backup, DatabaseSync } from 'node:sqlite'
import { slugOfPath } from './storagePaths.ts'

interface DatabaseConnectionsOptions {
  /** File path of a logical path; throws when the path may not be used now. */
  resolvePath: (logicalPath: string) => string
  /** Throws when the workspace's disk is not there. */
  assertAvailable: (slug: string) => void
  log: { warn: (...args: unknown[]) => void }
}

export type DatabaseConnections = ReturnType<typeof createDatabaseConnections>

const COMPANIONS = ['-wal', '-shm', '-journal']

/** One open connection per database, kept until the file is replaced, moved or deleted. */
export function createDatabaseConnections({ resolvePath, assertAvailable, log }: DatabaseConnectionsOptions) {
  const connections = new Map<string, { db: DatabaseSync, path: string }>()

  function get(logicalPath: string): DatabaseSync {
    const cached = connections.get(logicalPath)
    if (cached)
      return cached.db
    const path = resolvePath(logicalPath)
    const slug = slugOfPath(logicalPath)
    if (slug)
      assertAvailable(slug)
    mkdirSync(dirname(path), { recursive: true })
    const db = new DatabaseSync(path)
    try {
      db.exec('PRAGMA journal_mode = WAL')
      db.exec('PRAGMA foreign_keys = ON')
      // In WAL mode "normal" keeps the file whole after a crash and does not wait for the disk at every commit.
      db.exec('PRAGMA synchronous = NORMAL')
    }
    catch (error) {
      db.close()
      // SQLite says only that it cannot open the file; this names a folder that cannot be written.
      accessSync(dirname(path), constants.W_OK)
      throw error
    }
    foldWriteAheadLog(db, logicalPath)
    connections.set(logicalPath, { db, path })
    return db
  }

  /** After a crash the log still holds older pages, and in them secrets that were encrypted since. */
  function foldWriteAheadLog(db: DatabaseSync, logicalPath: string): void {
    try {
      db.exec('PRAGMA wal_checkpoint(TRUNCATE)')
    }
    catch (error) {
      log.warn('Failed to fold in the write-ahead log', logicalPath, error)
    }
  }

  function close(logicalPath: string): void {
    const connection = connections.get(logicalPath)
    connections.delete(logicalPath)
    try {
      connection?.db.close()
    }
    catch (error) {
      log.warn('Failed to close native workspace database', logicalPath, error)
    }
  }

  function closeBelow(folder: string): void {
    for (const logicalPath of [...connections.keys()]) {
      if (logicalPath === folder || logicalPath.startsWith(`${folder}/`))
        close(logicalPath)
    }
  }

  function closeAll(): void {
    [...connections.keys()].forEach(close)
  }

  /** Replaces the whole file in one step; a failed write leaves the old one. */
  async function replaceFile(logicalPath: string, bytes: Uint8Array): Promise<string> {
    const path = resolvePath(logicalPath)
    const newPath = `${path}.${randomUUID()}.new`
    try {
      await mkdir(dirname(path), { recursive: true })
      const file = await open(newPath, 'w')
      try {
        await file.writeFile(bytes)
        await file.sync()
      }
      finally {
        await file.close()
      }
      close(logicalPath)
      if (await isDamaged(path))
        await rename(path, `${path}.damaged-${Date.now()}`)
      await removeCompanions(path)
      await rename(newPath, path)
    }
    catch (error) {
      await rm(newPath, { force: true })
      throw error
    }
    return path
  }

  async function exportFile(logicalPath: string): Promise<{ name: string, data: Uint8Array }> {
    const path = resolvePath(logicalPath)
    const open = connections.get(logicalPath)
    if (!open)
      return { name: basename(path), data: await readFile(path) }
    const snapshotPath = `${path}.${Date.now()}.snapshot`
    try {
      await backup(open.db, snapshotPath)
      return { name: basename(path), data: await readFile(snapshotPath) }
    }
    finally {
      await rm(snapshotPath, { force: true })
    }
  }

  async function deleteFile(logicalPath: string): Promise<void> {
    const path = resolvePath(logicalPath)
    close(logicalPath)
    await removeCompanions(path)
    await rm(path, { force: true })
  }

  async function info(logicalPath: string): Promise<NativeDbInfo> {
    const databasePath = resolvePath(logicalPath)
    const size = await stat(databasePath).then(file => file.size, () => undefined)
    return { databasePath, databaseSizeBytes: size ?? 0, persisted: size !== undefined, storageType: 'native' }
  }

  return { get, closeBelow, closeAll, replaceFile, exportFile, deleteFile, info }
}

async function removeCompanions(path: string): Promise<void> {
  await Promise.all(COMPANIONS.map(ending => rm(path + ending, { force: true })))
}

/** True when the file is there but SQLite cannot vouch for it. */
async function isDamaged(path: string): Promise<boolean> {
  const size = await stat(path).then(file => file.size, () => 0)
  return size > 0 && !isSoundDatabase(path)
}

export function isSoundDatabase(path: string): boolean {
  let db: DatabaseSync | undefined
  try {
    db = new DatabaseSync(path, { readOnly: true })
    return db.prepare('PRAGMA quick_check(1)').get()?.quick_check === 'ok'
  }
  catch {
    return false
  }
  finally {
    db?.close()
  }
}
