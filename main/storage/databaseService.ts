import type { ThreadService, ThreadSurroundings } from '#main/threads/threadService.ts'
import type { NativeStatement, NativeStatementResult } from '#shared/channels/workspaceStorage.ts'
import { accessSync, constants, readFileSync, rmSync, statfsSync } from 'node:fs'
import { dirname } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { packValue } from '#shared/bridgeFrames.ts'
import { hasSqliteHeader } from '#shared/sqliteFiles.ts'
import { createConnectionPool, createReaderPool, ReplacedError } from './connectionPool.ts'
import { dropRunnable, hasRules, listRunnable } from './foreignSchema.ts'
import { runBatch, runStatement } from './statements.ts'
import { createTransactionTurns } from './transactionTurns.ts'

/** An answer, and whether a transaction is open after it. */
interface Settled<T> { result: T, isInTransaction: boolean }

/** Many rows are packed here already for their way to the page. */
export type ThreadResult = NativeStatementResult | { packed: Uint8Array<ArrayBuffer> }

/** What the thread does with database files. Pages are known by a number. */
export interface DatabaseFunctions {
  query: (path: string, page: number, statement: NativeStatement) => Settled<ThreadResult>
  batch: (path: string, page: number, statements: NativeStatement[]) => Settled<NativeStatementResult[]>
  /** Reads what is stored while another thread may write. Answers nothing when the file was replaced: the writing thread has to close the old one first. */
  search: (path: string, statement: NativeStatement) => ThreadResult | undefined
  /** Closes a file that another program has replaced. */
  leaveReplaced: (path: string) => void
  /** The whole database, also while it is in use. */
  read: (path: string) => Uint8Array
  /** The same for a file from elsewhere, without the commands that its schema would run. */
  readForeign: (path: string) => Uint8Array
  isSound: (path: string) => boolean
  /** Ends what the page has left open. */
  leave: (page: number) => void
  close: (path: string) => void
}

/** Another program may hold the file for a moment, as backups do. */
const LOCKED_MS = 5000
/** How often to wait for readers of a file that was replaced: a log that stays would be written into the new file. */
const PATIENCE_WHEN_REPLACED = 12
const PACKED_FROM_ROWS = 200

const packMany = (result: NativeStatementResult): ThreadResult => (result.rows?.length ?? 0) < PACKED_FROM_ROWS ? result : { packed: packValue(result) }

export function createService({ log, notifyToWindow }: ThreadSurroundings): ThreadService<DatabaseFunctions> {
  const pool = createConnectionPool(openDatabase, (db, path, hasGone) => {
    if (hasGone)
      keepLostChanges(db, path)
    // While others have the file open, closing alone would leave the last changes beside it, where a copy of the file misses them.
    foldWriteAheadLog(db, path, hasGone)
  })
  const readers = createReaderPool(LOCKED_MS)
  const turns = createTransactionTurns({ log })

  function openDatabase(path: string): DatabaseSync {
    const db = new DatabaseSync(path, { timeout: LOCKED_MS })
    try {
      db.exec('PRAGMA journal_mode = WAL')
      db.exec('PRAGMA foreign_keys = ON')
      // Else deleted texts stay readable in the file until their place is used again.
      db.exec('PRAGMA secure_delete = ON')
      // In WAL mode "normal" keeps the file whole after a crash and does not wait for the disk at every commit.
      db.exec('PRAGMA synchronous = NORMAL')
    }
    catch (error) {
      db.close()
      // SQLite says only that it cannot open the file; this names a folder that cannot be written.
      accessSync(dirname(path), constants.W_OK)
      throw error
    }
    foldWriteAheadLog(db, path)
    return db
  }

  /** After a crash the log still holds older pages, and in them secrets that were encrypted since. */
  function foldWriteAheadLog(db: DatabaseSync, path: string, hasGone = false): void {
    try {
      let triesLeft = hasGone ? PATIENCE_WHEN_REPLACED : 1
      while (triesLeft > 0 && db.prepare('PRAGMA wal_checkpoint(TRUNCATE)').get()?.busy)
        triesLeft--
      // Readers of the old file keep its index of the log open. The new file must get an index of its own.
      if (hasGone)
        rmSync(`${path}-shm`, { force: true })
    }
    catch (error) {
      log.warn('Failed to fold in the write-ahead log', path, error)
    }
  }

  /** A sync or a restored backup replaces the file, without the changes that were only in its log. */
  function keepLostChanges(db: DatabaseSync, path: string): void {
    const copy = `${path}.replaced-${Date.now()}`
    try {
      if (db.isTransaction)
        db.exec('ROLLBACK')
      if (!db.prepare('PRAGMA wal_checkpoint').get()?.log)
        return
      db.prepare('VACUUM INTO ?').run(copy)
      notifyToWindow('workspaceStorage:dbReplaced', { copy })
    }
    catch (error) {
      log.warn('The last changes of a database that was replaced could not be kept', path, error)
      // A full disk needs the room that the unfinished copy takes.
      for (const part of [copy, `${copy}-journal`])
        rmSync(part, { force: true })
    }
  }

  async function run<T>(path: string, page: number, isContinued: boolean, work: (db: DatabaseSync) => T): Promise<Settled<T>> {
    try {
      return await turns.take(page, isContinued, () => pool.get(path), db => ({ result: work(db), isInTransaction: db.isTransaction }))
    }
    catch (error) {
      throw explain(error as Error, path)
    }
  }

  return {
    query: (path, page, statement) => run(path, page, statement.isInTransaction ?? false, db => packMany(runStatement(db, statement))),
    batch: (path, page, statements) => run(path, page, false, db => runBatch(db, statements)),
    search(path, statement) {
      try {
        return packMany(runStatement(readers.get(path), statement))
      }
      catch (error) {
        if (error instanceof ReplacedError)
          return undefined
        throw error
      }
    },
    leaveReplaced(path) {
      readers.closeReplaced(path)
      pool.closeReplaced(path)
    },
    read,
    readForeign(path) {
      const bytes = read(path)
      if (!hasSqliteHeader(bytes))
        return bytes
      const journalMode = bytes.slice(18, 20)
      let isForeign = false
      try {
        using db = new DatabaseSync(':memory:')
        // These two bytes say whether there is a write-ahead log. In memory there is none.
        db.deserialize(bytes.fill(1, 18, 20))
        isForeign = hasRules(db)
        if (!isForeign && listRunnable(db).length > 0) {
          dropRunnable(db)
          return db.serialize()
        }
      }
      catch (error) {
        log.warn('A damaged database is taken as it is', path, error)
      }
      if (isForeign)
        throw new Error('The file holds commands that would run by themselves')
      bytes.set(journalMode, 18)
      return bytes
    },
    isSound(path) {
      try {
        return readOnly(path, db => db.prepare('PRAGMA quick_check(1)').get()?.quick_check === 'ok')
      }
      catch {
        return false
      }
    },
    leave: page => turns.leave(page, pool.all()),
    close(path) {
      readers.close(path)
      pool.close(path)
    },
    stop() {
      readers.closeAll()
      pool.closeAll()
    },
  }
}

function read(path: string): Uint8Array {
  try {
    return readOnly(path, db => db.serialize())
  }
  catch {
    // Even a damaged file is worth keeping.
    return readFileSync(path)
  }
}

/** For work on the whole file, also while it is in use. */
function readOnly<T>(path: string, work: (db: DatabaseSync) => T): T {
  const db = new DatabaseSync(path, { readOnly: true, timeout: LOCKED_MS })
  try {
    return work(db)
  }
  finally {
    db.close()
  }
}

/** SQLite's codes for an unreadable, a full and a damaged file. */
const [IO_ERROR, CORRUPT, FULL, NO_DATABASE] = [10, 11, 13, 26]

/** Adds which file is damaged, and says when the disk is full: SQLite often calls that a "disk I/O error". */
function explain(error: Error & { errcode?: number }, path: string): Error {
  const code = (error.errcode ?? 0) & 0xFF
  if (code === CORRUPT || code === NO_DATABASE)
    return new Error(`${error.message}: ${path}`)
  // The page knows these words and translates them.
  if (code === FULL || (code === IO_ERROR && isDiskFull(dirname(path))))
    return new Error('The disk is full', { cause: error })
  return error
}

function isDiskFull(folder: string): boolean {
  const { bavail, bsize } = statfsSync(folder)
  return bavail * bsize < 1 << 20
}
