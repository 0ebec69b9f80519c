import type { Caller, NotifyToWindow } from '#main/shell/channelRegistry.ts'
import type { Thread } from '#main/threads/thread.ts'
import type { ThreadLog } from '#main/threads/threadService.ts'
import type { NativeDbInfo, NativeStatement, NativeStatementResult } from '#shared/channels/workspaceStorage.ts'
import type { DatabaseFunctions, ThreadResult } from './databaseService.ts'
import type { WorkspaceLocations } from './workspaceLocations.ts'
import { randomUUID } from 'node:crypto'
import { chmodSync, existsSync, mkdirSync, statSync } from 'node:fs'
import { mkdir, open, rm, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { renamePatiently } from '#main/shell/system/files.ts'
import { createRestingThread } from '#main/threads/restingThread.ts'
import { createThread } from '#main/threads/thread.ts'
import { PackedValue } from '#shared/bridgeFrames.ts'
import { DATABASE_FILE_NAME, DEFAULT_WORKSPACE_SLUG, WORKSPACE_MARKER_FILE_NAME } from '#shared/channels/workspaceStorage.ts'
import { createQuickReads } from './quickReads.ts'
import { doesAnswer } from './silentDisks.ts'
import { slugOfPath } from './storagePaths.ts'

interface DatabasesOptions {
  /** File path of a logical path; throws when the path may not be used now. */
  resolvePath: (logicalPath: string) => string
  locations: WorkspaceLocations
  log: ThreadLog
  notifyToWindow?: NotifyToWindow
}

interface OpenDatabase {
  path: string
  /** The file that lay there before the thread opened it. */
  fileId: number | undefined
  /** The thread has opened it, and no transaction is open. */
  isAtRest: boolean
  /** Statements on their way that may change something. */
  writes: number
  /** Set by the first search: from then on the thread for searches may have the file open, too. */
  searchable?: Promise<void>
  thread: DatabaseThread
  readers: DatabaseThread
  /** The file lies in a folder of the user's choice, whose disk may fall silent. Only the database's own threads may wait for that. */
  isElsewhere: boolean
}

type DatabaseThread = Pick<Thread<DatabaseFunctions>, 'ask' | 'stop'>

export type Databases = ReturnType<typeof createDatabases>

const OWN_THREAD_RESTS_AFTER_MS = 10 * 60_000
/** For so long after an answer, a disk is not asked again. */
const REACHED_MS = 1000

const COMPANIONS = ['-wal', '-shm', '-journal']

/** Nobody has a transaction open or is about to write. */
const isQuiet = ({ isAtRest, writes }: OpenDatabase) => isAtRest && writes === 0

const receive = (result: ThreadResult) => 'packed' in result ? new PackedValue(result.packed) : result

const isRead = (sql: string) => /^\s*select\b/i.test(sql) || (/^\s*with\b/i.test(sql) && !/\b(?:insert|update|delete|replace)\b/i.test(sql))

/** The databases by their logical paths. Threads do the work, so that no statement holds up what else the process does. */
export function createDatabases({ resolvePath, locations, log, notifyToWindow }: DatabasesOptions) {
  const options = { module: new URL('./databaseService.ts', import.meta.url), settings: undefined, log, notifyToWindow }
  const newThread = () => createThread<DatabaseFunctions>(options)
  const newOwnThread = () => createRestingThread<DatabaseFunctions>({ ...options, isProcess: true, restsAfterMs: OWN_THREAD_RESTS_AFTER_MS })
  /** Long work in a workspace does not hold up the settings of the device, and reading a whole file holds up neither. */
  const threads = { device: newThread(), workspaces: newThread(), readers: newThread() }
  const quickReads = createQuickReads(path => void leaveReplaced([...databases.values()].find(other => other.path === path)!))
  const databases = new Map<string, OpenDatabase>()
  /** When the disks of workspaces in folders of the user's choice have last answered. */
  const reachedAt = new Map<string, number>()
  const pages = new WeakMap<Caller, number>()
  let lastPage = 0

  const threadOf = (logicalPath: string) => slugOfPath(logicalPath) === DEFAULT_WORKSPACE_SLUG ? threads.device : threads.workspaces

  function numberOf(caller: Caller): number {
    const known = pages.get(caller)
    if (known !== undefined)
      return known
    const page = ++lastPage
    pages.set(caller, page)
    caller.gone.addEventListener('abort', () => {
      // Threads that rest are not asked: that would start them anew.
      for (const { thread } of [...databases.values()].filter(database => !isQuiet(database)))
        void thread.ask('leave', page).catch(error => log.warn('Failed to end the work of a page', error))
    })
    return page
  }

  function find(logicalPath: string): OpenDatabase {
    const known = databases.get(logicalPath)
    if (known)
      return known
    const path = resolvePath(logicalPath)
    const slug = slugOfPath(logicalPath)
    if (slug) {
      locations.assertAvailable(slug)
      assertNotLost(path)
    }
    makePrivateFolder(dirname(path))
    const isElsewhere = slug !== undefined && locations.isCustom(slug)
    const [thread, readers] = isElsewhere ? [newOwnThread(), newOwnThread()] : [threadOf(logicalPath), threads.readers]
    const fileId = statSync(path, { throwIfNoEntry: false })?.ino
    const database = { path, fileId, isAtRest: false, writes: 0, thread, readers, isElsewhere }
    databases.set(logicalPath, database)
    return database
  }

  /** Works only once the disk has answered. Opening a database asks the disk in the main loop, which must not wait for a silent one; nor may a request to an open database. */
  function onceReached<T>(logicalPath: string, work: () => T): T | Promise<Awaited<T>> {
    const slug = slugOfPath(logicalPath)
    if (!slug || !locations.isCustom(slug) || performance.now() - (reachedAt.get(slug) ?? -Infinity) < REACHED_MS)
      return work()
    return locations.assertAnswers(slug).then(() => {
      reachedAt.set(slug, performance.now())
      return work()
    }) as Promise<Awaited<T>>
  }

  /** The writing thread closes the old file first: until then no other may open the new one. */
  async function leaveReplaced(database: OpenDatabase): Promise<void> {
    const { path, thread, readers, searchable } = database
    database.writes++
    for (const user of searchable ? [thread, readers] : [thread])
      await user.ask('leaveReplaced', path).catch(error => log.warn('Failed to close a replaced database', path, error))
    database.writes--
  }

  /** The thread for searches knows of no replacement before its start, so the file is compared once it runs. The writing thread may be busy for long, and is asked only when the file was replaced. */
  async function prepareSearches(database: OpenDatabase): Promise<void> {
    const { path, fileId, readers } = database
    await readers.ask('close', path).catch(error => log.warn('Failed to prepare searches', path, error))
    if (fileId === undefined || await stat(path).then(({ ino }) => ino, () => undefined) !== fileId)
      await leaveReplaced(database)
  }

  async function search(database: OpenDatabase, statement: NativeStatement, triesLeft = 3): Promise<NativeStatementResult | PackedValue> {
    await (database.searchable ??= prepareSearches(database))
    const found = await database.readers.ask('search', database.path, statement)
    if (found)
      return receive(found)
    if (triesLeft === 0)
      throw new Error(`Other programs keep replacing the database: ${database.path}`)
    await leaveReplaced(database)
    return search(database, statement, triesLeft - 1)
  }

  async function settle<T>(database: OpenDatabase, isWrite: boolean, answer: Promise<{ result: T, isInTransaction: boolean }>): Promise<T> {
    database.writes += Number(isWrite)
    try {
      const { result, isInTransaction } = await answer
      database.isAtRest = !isInTransaction
      return result
    }
    finally {
      database.writes -= Number(isWrite)
    }
  }

  function query(caller: Caller, logicalPath: string, statement: NativeStatement): NativeStatementResult | Promise<NativeStatementResult | PackedValue> {
    const database = find(logicalPath)
    if (statement.isSearch)
      return search(database, statement)
    const reads = isRead(statement.sql)
    const quick = reads && !database.isElsewhere && isQuiet(database) ? quickReads.answer(database.path, statement) : undefined
    return quick ?? settle(database, !reads, database.thread.ask('query', database.path, numberOf(caller), statement)).then(receive)
  }

  function batch(caller: Caller, logicalPath: string, statements: NativeStatement[]): Promise<NativeStatementResult[]> {
    const database = find(logicalPath)
    return settle(database, true, database.thread.ask('batch', database.path, numberOf(caller), statements))
  }

  async function close(logicalPath: string): Promise<void> {
    const database = databases.get(logicalPath)
    if (!database)
      return
    databases.delete(logicalPath)
    quickReads.close(database.path)
    if (!database.isElsewhere || await doesAnswer(dirname(database.path)))
      await closeFile(logicalPath, database)
    if (database.isElsewhere)
      await Promise.all([database.thread.stop(), database.readers.stop()])
  }

  async function closeFile(logicalPath: string, { path, searchable, thread, readers }: OpenDatabase): Promise<void> {
    await searchable
    // Searches end first, so that the last thread to close the file can clear away what SQLite keeps beside it.
    if (searchable)
      await readers.ask('close', path).catch(error => log.warn('Failed to end the searches in a database', logicalPath, error))
    await thread.ask('close', path).catch(error => log.warn('Failed to close a database', logicalPath, error))
  }

  async function closeBelow(folder: string): Promise<void> {
    await Promise.all([...databases.keys()].filter(path => path.startsWith(`${folder}/`)).map(close))
  }

  const isSound = (path: string) => threads.readers.ask('isSound', path)

  /** True when the file is there but SQLite cannot vouch for it. */
  async function isDamaged(path: string): Promise<boolean> {
    const size = await stat(path).then(file => file.size, () => 0)
    return size > 0 && !await isSound(path)
  }

  /** Replaces the whole file in one step; a failed write leaves the old one. */
  async function replaceFile(logicalPath: string, bytes: Uint8Array): Promise<string> {
    const path = resolvePath(logicalPath)
    const newPath = `${path}.${randomUUID()}.new`
    try {
      await mkdir(dirname(path), { recursive: true, mode: 0o700 })
      const file = await open(newPath, 'w')
      try {
        await file.writeFile(bytes)
        await file.sync()
      }
      finally {
        await file.close()
      }
      await close(logicalPath)
      if (await isDamaged(path))
        await renamePatiently(path, `${path}.damaged-${Date.now()}`)
      await removeCompanions(path)
      await renamePatiently(newPath, path)
    }
    catch (error) {
      await rm(newPath, { force: true })
      throw error
    }
    return path
  }

  async function exportFile(logicalPath: string): Promise<{ name: string, data: Uint8Array }> {
    const path = resolvePath(logicalPath)
    await locations.assertAnswers(slugOfPath(logicalPath))
    return { name: basename(path), data: await threads.readers.ask('read', path) }
  }

  async function deleteFile(logicalPath: string): Promise<void> {
    const path = resolvePath(logicalPath)
    await close(logicalPath)
    await removeCompanions(path)
    await rm(path, { force: true })
  }

  async function info(logicalPath: string): Promise<NativeDbInfo> {
    const databasePath = resolvePath(logicalPath)
    const size = await stat(databasePath).then(file => file.size, () => undefined)
    return { databasePath, databaseSizeBytes: size ?? 0, persisted: size !== undefined, storageType: 'native' }
  }

  async function stop(): Promise<void> {
    quickReads.closeAll()
    const own = [...databases.values()].flatMap(({ isElsewhere, thread, readers }) => isElsewhere ? [thread, readers] : [])
    databases.clear()
    await Promise.all([...Object.values(threads), ...own].map(thread => thread.stop()))
  }

  /** The bytes of any database, also of one in use. */
  const readFile = (path: string) => threads.readers.ask('readForeign', path)
  const openPaths = () => [...databases.values()].map(({ path }) => path)

  return {
    start: threads.device.start,
    query(...request: Parameters<typeof query>) {
      const [, logicalPath, { isInTransaction }] = request
      // An open transaction does not wait for the disk's answer: if it could not end, it would hold up all others once the disk is back.
      return isInTransaction && databases.has(logicalPath) ? query(...request) : onceReached(logicalPath, () => query(...request))
    },
    batch: (...request: Parameters<typeof batch>) => onceReached(request[1], () => batch(...request)),
    closeBelow,
    isSound,
    readFile,
    openPaths,
    replaceFile,
    exportFile,
    deleteFile,
    info,
    stop,
  }
}

/** A new file in the place of one that a power cut or another program has taken would seem an empty workspace. */
function assertNotLost(path: string): void {
  const marker = join(dirname(path), WORKSPACE_MARKER_FILE_NAME)
  if (basename(path) === DATABASE_FILE_NAME && !statSync(path, { throwIfNoEntry: false })?.size && existsSync(marker))
    throw new Error(`The database of the workspace is missing: ${path}. Put a copy of it back. To begin with an empty one, delete ${marker}`)
}

function makePrivateFolder(folder: string): void {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  try {
    chmodSync(folder, 0o700)
  }
  catch {
    // Some disks know no rights, and a shared folder may belong to someone else.
  }
}

async function removeCompanions(path: string): Promise<void> {
  await Promise.all(COMPANIONS.map(ending => rm(path + ending, { force: true })))
}
