import type { Dirent } from 'node:fs'
import type { ZipSource } from '#main/shell/system/zipFiles.ts'
import type { ThreadService, ThreadSurroundings } from '#main/threads/threadService.ts'
import type { DatabaseDescription, LostWorkspaceFile, UnpackedFolder } from '#shared/channels/workspaceArchives.ts'
import { existsSync } from 'node:fs'
import { access, constants, copyFile, open, readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { backup, DatabaseSync } from 'node:sqlite'
import { pathToFileURL } from 'node:url'
import { listFiles, readZip, writeZip } from '#main/shell/system/zipFiles.ts'
import { DATABASE_FILE_NAME } from '#shared/channels/workspaceStorage.ts'
import { decodeBytes, hasSqliteHeader, hasVornWorkspaceMarkers } from '#shared/sqliteFiles.ts'
import { dropRunnable, hasRules, listRunnable, shortenNames } from './foreignSchema.ts'
import { forgetDeleted } from './forgetDeleted.ts'

export interface PackedFolder {
  name: string
  folder: string
  /** The module whose `copyCleaned` copies the folder without what was deleted from it, or answers false when the folder can only be packed as it is. */
  cleaner?: string
  /** The archive may be given to somebody else. */
  isShared?: boolean
}

export interface ArchiveFunctions {
  /** Packs folders under their names; databases go in as they stand at this moment. Answers what could not be read. */
  pack: (folders: PackedFolder[], archive: string) => string[]
  unpack: (archive: string, folder: string) => UnpackedFolder[]
  /** Ends what is being done with an archive, and answers when nothing touches its files any more. */
  abandon: (archive: string) => void
  /** Databases of workspaces anywhere below a folder, but for those that are in use. */
  scan: (root: string, inUse: string[]) => LostWorkspaceFile[]
}

/** Where an archive has what other areas keep of a workspace, below the workspace's own folder. */
export const ELSEWHERE = 'elsewhere'
/** Folders of other areas. Each gets a place of its own later, so its links may not leave it. */
const FOLDER_ELSEWHERE = new RegExp(`^[^/]+/${ELSEWHERE}/[^/]+(?=/)`)
const DATABASE_PATTERN = RegExp.escape(DATABASE_FILE_NAME)
/** The databases in an archive, and the files that SQLite keeps beside them while they are in use. */
const DATABASE_FILE = new RegExp(`^[^/]+/(?:(?:.+/)?${DATABASE_PATTERN}|${ELSEWHERE}/.+\\.db)(-wal|-shm|-journal)?$`)
/** Databases that the program alone writes. Others are copied as they are: to write one anew may change the numbers of its rows. */
const OWN_DATABASE = new RegExp(`/(?:${DATABASE_PATTERN}|knowledge-stores/[^/]+)$`)
/** Copies of a workspace's database. They still hold what was deleted since. */
const PUT_ASIDE = new RegExp(`^[^/]+/${DATABASE_PATTERN}\\.(?:damaged|replaced)-`)
const LOST_WORKSPACES_SCAN_MAX_BYTES = 65_536

export function createService({ log }: ThreadSurroundings): ThreadService<ArchiveFunctions> {
  const running = new Map<string, { stopper: AbortController, ended: Promise<void> }>()

  async function runFor<T>(archive: string, work: (signal: AbortSignal) => Promise<T>): Promise<T> {
    const stopper = new AbortController()
    const ended = Promise.withResolvers<void>()
    running.set(archive, { stopper, ended: ended.promise })
    try {
      return await work(stopper.signal)
    }
    finally {
      running.delete(archive)
      ended.resolve()
    }
  }

  /** Lists the files of a cleaned copy, or of the folder itself where that is damaged. */
  async function* listCleaned({ name, folder, cleaner }: PackedFolder, archive: string, signal: AbortSignal): AsyncGenerator<ZipSource> {
    const copy = `${archive}.cleaned`
    try {
      const { copyCleaned } = await import(cleaner!)
      const isClean: boolean = await copyCleaned(folder, copy, log)
      // The archive may need the room that the useless copy takes.
      if (!isClean)
        await rm(copy, { recursive: true, force: true })
      yield* listFiles(isClean ? copy : folder, `${name}/`, signal)
    }
    finally {
      await rm(copy, { recursive: true, force: true })
    }
  }

  /** Databases are packed first, so that the files which they name are there. Each is copied only when it is packed: all copies together may need more room than the disk has. */
  async function* collect(allFolders: PackedFolder[], archive: string, signal: AbortSignal, onUnreadable: (path: string) => void): AsyncGenerator<ZipSource> {
    const snapshot = `${archive}.db`
    const folders = allFolders.filter(({ cleaner }) => !cleaner)
    for await (const { name, path, link } of filesOf(folders, signal, onUnreadable)) {
      const [isDatabase, companion] = DATABASE_FILE.exec(name) ?? []
      if (!isDatabase || companion || link)
        continue
      // An unreadable database is left out; only one of the program's own makes the archive fail.
      if (!OWN_DATABASE.test(name) && !await access(path, constants.R_OK).then(() => true, () => false)) {
        onUnreadable(String(path))
        continue
      }
      try {
        await copyDatabase(path, snapshot)
        // An archive is given away: it may hold nothing that was deleted, and no other workspace's name, which older versions have copied.
        if (OWN_DATABASE.test(name)) {
          change(snapshot, db => db.exec(`DELETE FROM settings WHERE key = 'workspaces.unfinished'`))
          change(snapshot, forgetDeleted)
        }
        yield { name, path: snapshot }
      }
      finally {
        await rm(snapshot, { force: true })
      }
    }
    for await (const file of filesOf(folders, signal, onUnreadable)) {
      if (file.link || !DATABASE_FILE.test(file.name))
        yield file
    }
    for (const folder of allFolders.filter(({ cleaner }) => cleaner))
      yield* listCleaned(folder, archive, signal)
  }

  async function inspect(path: string): Promise<LostWorkspaceFile | undefined> {
    try {
      const { size, mtimeMs } = await stat(path)
      const head = await readHead(path)
      if (!hasSqliteHeader(head))
        return undefined
      return { path, size, mtimeMs, hasVornMarkers: hasVornWorkspaceMarkers(decodeBytes(head)), workspaces: readWorkspaces(path) }
    }
    catch (error) {
      log.warn('Failed to inspect candidate workspace file', path, error)
      return undefined
    }
  }

  return {
    pack: (folders, archive) => runFor(archive, async (signal) => {
      const unreadable = new Set<string>()
      const note = (path: string) => void unreadable.add(path)
      await writeZip(archive, collect(folders, archive, signal, note), signal, note)
      return [...unreadable]
    }),
    unpack: (archive, folder) => runFor(archive, async (signal) => {
      await readZip(archive, folder, {
        isWanted: name => !DATABASE_FILE.exec(name)?.[1] && !name.startsWith('__MACOSX/'),
        // Links in a workspace's own folder are not restored: an attachment could lead to the database.
        linksWithin: name => FOLDER_ELSEWHERE.exec(name)?.[0],
        signal,
      })
      for await (const { name } of listFiles(folder, '', signal)) {
        if (!OWN_DATABASE.test(name))
          continue
        let isForeign = false
        change(join(folder, name), (db) => {
          isForeign = hasRules(db)
          dropRunnable(db)
          if (!isForeign)
            shortenNames(db)
        })
        if (isForeign)
          throw new Error('The archive holds a database with commands that would run by themselves')
      }
      const entries = await readdir(folder, { withFileTypes: true })
      return entries.filter(entry => entry.isDirectory()).map(({ name }) => {
        const database = join(folder, name, DATABASE_FILE_NAME)
        return { name, database: existsSync(database) ? describe(database) : undefined }
      })
    }),
    async abandon(archive) {
      const work = running.get(archive)
      work?.stopper.abort()
      await work?.ended
    },
    async scan(root, inUse) {
      const found: LostWorkspaceFile[] = []
      const folders = [root]
      for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
        const entries: Dirent[] = await readdir(folder, { withFileTypes: true }).catch((error) => {
          log.debug('Skipping directory during lost workspace scan', folder, error)
          return []
        })
        for (const entry of entries) {
          const path = join(folder, entry.name)
          if (entry.isDirectory())
            folders.push(path)
          const file = entry.isFile() && !inUse.includes(path) ? await inspect(path) : undefined
          if (file)
            found.push(file)
        }
      }
      return found
    },
  }
}

/** Links are only followed in the workspaces' own folders, where nobody but the program has written. */
async function* filesOf(folders: PackedFolder[], signal: AbortSignal, onUnreadable: (path: string) => void): AsyncGenerator<ZipSource> {
  for (const { name, folder, isShared } of folders) {
    const isOwn = !name.includes('/')
    for await (const file of listFiles(folder, `${name}/`, signal, {
      followsLinks: isOwn,
      keepsLinks: !isOwn,
      onUnreadable: isOwn ? undefined : onUnreadable,
    })) {
      if (!isShared || !PUT_ASIDE.test(file.name))
        yield file
    }
  }
}

async function readHead(path: string): Promise<Uint8Array> {
  const file = await open(path, 'r')
  try {
    const head = new Uint8Array(LOST_WORKSPACES_SCAN_MAX_BYTES)
    const { bytesRead } = await file.read(head, 0, head.length, 0)
    return head.subarray(0, bytesRead)
  }
  finally {
    await file.close()
  }
}

/** SQLite's codes for an unreadable and a full file. */
const [IO_ERROR, FULL] = [10, 13]
const codeOf = (error: unknown) => (error as { errcode: number }).errcode & 0xFF

/** The whole database also while it is written to. Even a damaged file is worth keeping. */
async function copyDatabase(path: string | Buffer, target: string): Promise<void> {
  try {
    const db = new DatabaseSync(path, { readOnly: true, timeout: 5000 })
    try {
      await backup(db, target, { rate: 1e9 })
    }
    finally {
      db.close()
    }
  }
  catch (error) {
    // On a full disk this fails: a plain copy would miss the last changes, which lie beside the file.
    if (codeOf(error) === FULL)
      throw error
    await copyFile(path, target)
  }
}

/** Changes a database that nobody uses. A damaged one stays as it is. */
function change(path: string, work: (db: DatabaseSync, path: string) => void): void {
  try {
    using db = new DatabaseSync(path)
    work(db, path)
  }
  catch (error) {
    if ([IO_ERROR, FULL].includes(codeOf(error)))
      throw error
  }
}

/** Reads a database that nobody uses. SQLite makes no files beside one that is marked as `immutable`. */
function read<T>(path: string, work: (ask: (sql: string) => Record<string, unknown>[]) => T): T {
  const { host, pathname } = pathToFileURL(path)
  // SQLite refuses addresses with a host, which Windows' network folders have.
  const address = new URL(`file://${host && `//${host}`}${pathname}?immutable=1`)
  const db = new DatabaseSync(address, { readOnly: true })
  try {
    return work((sql) => {
      try {
        // A view that seems a table could count without end.
        const isForeign = listRunnable(db).some(({ type }) => type === 'view') || hasRules(db)
        return isForeign ? [] : db.prepare(sql).all().map(row => ({ ...row }))
      }
      catch {
        return []
      }
    })
  }
  finally {
    db.close()
  }
}

const readWorkspaces = (path: string) => read(path, ask => ask('SELECT * FROM workspaces'))

function describe(path: string): DatabaseDescription {
  return read(path, ask => ({
    isSound: ask('PRAGMA quick_check(1)')[0]?.quick_check === 'ok',
    schemaTime: Number(ask('SELECT max(CAST(created_at AS INTEGER)) AS time FROM __drizzle_migrations')[0]?.time ?? 0),
    workspaces: ask('SELECT * FROM workspaces'),
  }))
}
