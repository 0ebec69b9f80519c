/*
 * Packs, opens and clears the workspaces that lie in the browser's own file system. Packing reads
 * each workspace file by file, rewrites its database without deleted content and zips everything
 * in memory. Opening unpacks an archive into a temporary folder, describes the databases in it and
 * answers functions that move its folders into place. Whoever opens an archive must close it,
 * since only that removes the folder and ends the hold taken on it.
 */
import type { DatabaseDescription } from '#shared/channels/workspaceArchives.ts'
import type { ArchiveStorage, OpenedArchive, PackRequest } from './archiveStorage.ts'
import { DATABASE_FILE_NAME, WORKSPACE_MARKER_FILE_NAME } from '#shared/channels/workspaceStorage.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { downloadBlobAsFile } from '#ui/core/system/downloads.ts'
import { openBrowserDatabase, withoutWriteAheadLog } from '../../database/browserDatabase.ts'
import { holdUnfinished, newImportFolder, replaceBrowserFolders } from '../../database/browserMoves.ts'
import { packFiles, unzipToOpfsDirectory } from '../../files/fileArchives.ts'
import { readOpfsDirectory, readOpfsFile, removeOpfsDirectory, walkOpfsFiles, writeOpfsFile } from '../../files/opfsFiles.ts'
import { fullWorkspaceDbPath, fullWorkspacePath } from '../workspacePaths.ts'

/**
 * One path for every database that is packed, so they must be rewritten one after the other, as
 * the loop in packBrowserWorkspaces does.
 */
const SCRATCH_PATH = 'lost-found/packed.db'

/** Workspaces that the browser keeps; none where it has no such storage. */
export async function listBrowserWorkspaces(): Promise<string[]> {
  if (!globalThis.navigator?.storage?.getDirectory)
    return []
  // A directory that cannot be read, for instance because it does not exist yet, counts as empty.
  const entries = await readOpfsDirectory('workspaces').catch(() => [])
  return entries.filter(({ kind }) => kind === 'directory').map(({ name }) => name)
}

/** Puts the folders of an archive, or none, in the place of all workspaces. */
async function replaceBrowserWorkspaces(folder = '', names: string[] = []): Promise<void> {
  const old = await listBrowserWorkspaces()
  // The databases are closed before their folders move, as an open one would still hold its file.
  await Promise.all(old.map(slug => openBrowserDatabase(fullWorkspaceDbPath(slug)).close()))
  // Without names nothing moves in, and the old workspaces are just taken away.
  await replaceBrowserFolders(old.map(fullWorkspacePath), names.map(name => ({ from: `${folder}/${name}`, to: fullWorkspacePath(name) })))
}

export async function removeBrowserWorkspaces(): Promise<void> {
  if ((await listBrowserWorkspaces()).length > 0)
    await replaceBrowserWorkspaces()
}

/** The files of a workspace with their paths in its folder; its database as it stands now. */
export async function* readBrowserWorkspace(slug: string): AsyncGenerator<{ path: string, file: Blob }> {
  const folder = fullWorkspacePath(slug)
  for (const fullPath of await walkOpfsFiles(folder)) {
    // Cuts off the folder and the slash: in the folder "x/home", "x/home/files/a.png" becomes
    // "files/a.png".
    const path = fullPath.slice(folder.length + 1)
    // Leaves out SQLite's side files, such as those ending in -wal or -journal. The export below
    // stands for the database as a whole.
    if (path.startsWith(`${DATABASE_FILE_NAME}-`))
      continue
    const file = path === DATABASE_FILE_NAME ? await openBrowserDatabase(fullPath).exportFile() : await readOpfsFile(fullPath)
    if (file)
      yield { path, file }
  }
}

export async function describeBrowserDatabase(path: string): Promise<DatabaseDescription> {
  const database = openBrowserDatabase(path)
  // A query that fails counts as one without rows, so a damaged file gets a description instead of
  // ending the whole opening. Each row is an array in the order of the selected columns.
  const ask = async (sql: string) => (await database.query({ sql, method: 'all' }).catch(() => ({ rows: [] }))).rows as unknown[][]
  try {
    // Triggers and views in a file from elsewhere may run forever. The program makes its own triggers anew.
    for (const [type, name] of await ask(`SELECT type, format('"%w"', name) FROM sqlite_schema WHERE type IN ('trigger', 'view')`))
      await ask(`DROP ${type} IF EXISTS ${name}`)
    // If the check gives no row, its result is undefined and the database is not sound. A missing
    // or empty migrations table gives the time 0.
    const [[check] = [], [time] = []] = [
      (await ask('PRAGMA quick_check(1)'))[0],
      (await ask('SELECT max(CAST(created_at AS INTEGER)) FROM __drizzle_migrations'))[0],
    ]
    const rows = await ask('SELECT id, name, slug, colorIcon, extras FROM workspaces')
    return {
      isSound: check === 'ok',
      schemaTime: Number(time ?? 0),
      workspaces: rows.map(([id, name, slug, colorIcon, extras]) => ({ id, name, slug, colorIcon, extras })),
    }
  }
  finally {
    await database.close()
  }
}

async function open(archive: Blob, signal?: AbortSignal): Promise<OpenedArchive> {
  const folder = newImportFolder()
  // Taken before anything is unpacked and let go in close, even when removing the folder fails,
  // which is only logged.
  const letGo = await holdUnfinished()
  const close = () => removeOpfsDirectory(folder).catch(error => logWarn('Failed to remove temporary restore data', folder, error)).finally(letGo)
  async function place(name: string, slug: string): Promise<void> {
    // With its marker, the workspace would pass for whole if the page ended before everything in it is put to rest.
    await removeOpfsDirectory(`${folder}/${name}/${WORKSPACE_MARKER_FILE_NAME}`)
    // The first list is empty because a new workspace replaces no folder.
    await replaceBrowserFolders([], [{ from: `${folder}/${name}`, to: fullWorkspacePath(slug) }])
  }
  try {
    await unzipToOpfsDirectory(archive, folder)
    // An abort throws into the catch below, so the unpacked files are removed.
    signal?.throwIfAborted()
    // Files at the top of the archive belong to no workspace and are passed over.
    const names = (await readOpfsDirectory(folder).catch(() => [])).filter(({ kind }) => kind === 'directory').map(({ name }) => name)
    const folders = []
    for (const name of names) {
      const path = `${folder}/${name}/${DATABASE_FILE_NAME}`
      const file = await readOpfsFile(path)
      // The file is rewritten before describeBrowserDatabase opens it. A folder without a database
      // stays in the list with an undefined description, and openBackup leaves it out.
      if (file)
        await writeOpfsFile(path, withoutWriteAheadLog(await file.arrayBuffer()))
      folders.push({ name, database: file && await describeBrowserDatabase(path) })
    }
    return {
      folders,
      readText: async (name, file) => (await readOpfsFile(`${folder}/${name}/${file}`))?.text(),
      place,
      replaceAll: names => replaceBrowserWorkspaces(folder, names),
      close,
    }
  }
  catch (error) {
    await close()
    throw error
  }
}

/** Writes a database without what was deleted from it, since archives are given away. A damaged one is kept as it is. */
async function forgetDeleted(file: Blob): Promise<Blob> {
  const scratch = openBrowserDatabase(SCRATCH_PATH)
  try {
    // Works on a copy, so the workspace's own database is not changed.
    await scratch.importFile(await file.arrayBuffer())
    // Merging the search index drops what it still keeps of deleted rows. It must come before
    // VACUUM, which then rebuilds the file without the pages this has freed.
    await scratch.query({ sql: `INSERT INTO search (search) VALUES ('optimize')`, method: 'run' })
    await scratch.query({ sql: 'VACUUM', method: 'run' })
    return await scratch.exportFile()
  }
  catch (error) {
    logWarn('A database goes into the archive with what was deleted', error)
    return file
  }
  finally {
    // Also runs after a failure, so no copy of the data stays behind.
    await scratch.deleteFile()
  }
}

/**
 * Without slugs all workspaces are packed; an empty list packs none. A workspace file replaces an
 * added one with the same path.
 */
export async function packBrowserWorkspaces({ slugs, added = {}, signal }: Omit<PackRequest, 'fileName'>): Promise<Blob> {
  const files = Object.fromEntries(Object.entries(added).map(([path, text]) => [path, new TextEncoder().encode(text)]))
  for (const slug of slugs ?? await listBrowserWorkspaces()) {
    for await (const { path, file } of readBrowserWorkspace(slug)) {
      signal?.throwIfAborted()
      files[`${slug}/${path}`] = new Uint8Array(await (path === DATABASE_FILE_NAME ? await forgetDeleted(file) : file).arrayBuffer())
    }
  }
  const archive = await packFiles(files)
  // Zipping takes time, so the signal is asked once more before the archive can be offered as a
  // download.
  signal?.throwIfAborted()
  return archive
}

export const browserArchives: ArchiveStorage = {
  async pack({ fileName, ...request }) {
    downloadBlobAsFile(await packBrowserWorkspaces(request), fileName)
    return []
  },
  open,
  // A failed removal rejects; it is not answered as a reason in the list.
  clear: () => removeBrowserWorkspaces().then(() => []),
}
