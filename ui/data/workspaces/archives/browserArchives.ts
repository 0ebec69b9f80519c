import type { DatabaseDescription } from '#shared/channels/workspaceArchives.ts'
import type { ArchiveStorage, OpenedArchive } from './archiveStorage.ts'
import { fullWorkspaceDbPath, fullWorkspacePath } from '#ui/core/constants/workspaces.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { openBrowserDatabase } from '#ui/data/database/browserDatabase.ts'
import { packFiles, unzipToOpfsDirectory } from '#ui/data/files/fileArchives.ts'
import { moveOpfsDirectory, readOpfsDirectory, readOpfsFile, removeOpfsDirectory, walkOpfsFiles } from '#ui/data/files/opfsFiles.ts'

const DATABASE = 'vorn.cloud.db'

/** Workspaces that the browser keeps; none where it has no such storage. */
export async function listBrowserWorkspaces(): Promise<string[]> {
  if (!globalThis.navigator?.storage?.getDirectory)
    return []
  const entries = await readOpfsDirectory('workspaces').catch(() => [])
  return entries.filter(({ kind }) => kind === 'directory').map(({ name }) => name)
}

export async function removeBrowserWorkspaces(): Promise<void> {
  for (const slug of await listBrowserWorkspaces()) {
    await openBrowserDatabase(fullWorkspaceDbPath(slug)).close()
    await removeOpfsDirectory(fullWorkspacePath(slug))
  }
}

/** The files of a workspace with their paths in its folder; its database as it stands now. */
export async function* readBrowserWorkspace(slug: string): AsyncGenerator<{ path: string, file: Blob }> {
  const folder = fullWorkspacePath(slug)
  for (const fullPath of await walkOpfsFiles(folder)) {
    const path = fullPath.slice(folder.length + 1)
    if (path.startsWith(`${DATABASE}-`))
      continue
    const file = path === DATABASE ? await openBrowserDatabase(fullPath).exportFile() : await readOpfsFile(fullPath)
    if (file)
      yield { path, file }
  }
}

export async function describeBrowserDatabase(path: string): Promise<DatabaseDescription> {
  const database = openBrowserDatabase(path)
  const ask = async (sql: string) => (await database.query({ sql, method: 'all' }).catch(() => ({ rows: [] }))).rows as unknown[][]
  try {
    const [[check] = [], [time] = []] = [(await ask('PRAGMA quick_check(1)'))[0], (await ask('SELECT max(CAST(created_at AS INTEGER)) FROM __drizzle_migrations'))[0]]
    const rows = await ask('SELECT id, name, slug, colorIcon, extras FROM workspaces')
    return { isSound: check === 'ok', schemaTime: Number(time ?? 0), workspaces: rows.map(([id, name, slug, colorIcon, extras]) => ({ id, name, slug, colorIcon, extras })) }
  }
  finally {
    await database.close()
  }
}

async function open(archive: Blob, signal?: AbortSignal): Promise<OpenedArchive> {
  const folder = `_imported_${Date.now()}`
  const close = () => removeOpfsDirectory(folder).catch(error => logWarn('Failed to remove temporary restore data', folder, error))
  const place = (name: string, slug: string) => moveOpfsDirectory(`${folder}/${name}`, fullWorkspacePath(slug))
  try {
    await unzipToOpfsDirectory(archive, folder)
    signal?.throwIfAborted()
    const names = (await readOpfsDirectory(folder).catch(() => [])).filter(({ kind }) => kind === 'directory').map(({ name }) => name)
    const folders = []
    for (const name of names) {
      const path = `${folder}/${name}/${DATABASE}`
      folders.push({ name, database: await readOpfsFile(path) && await describeBrowserDatabase(path) })
    }
    return {
      folders,
      readText: async (name, file) => (await readOpfsFile(`${folder}/${name}/${file}`))?.text(),
      place,
      async replaceAll(names) {
        await removeBrowserWorkspaces()
        for (const name of names)
          await place(name, name)
      },
      close,
    }
  }
  catch (error) {
    await close()
    throw error
  }
}

export const browserArchives: ArchiveStorage = {
  async pack({ slugs, added = {}, signal }) {
    const files = Object.fromEntries(Object.entries(added).map(([path, text]) => [path, new TextEncoder().encode(text)]))
    for (const slug of slugs ?? await listBrowserWorkspaces()) {
      for await (const { path, file } of readBrowserWorkspace(slug)) {
        signal?.throwIfAborted()
        files[`${slug}/${path}`] = new Uint8Array(await file.arrayBuffer())
      }
    }
    const archive = await packFiles(files)
    signal?.throwIfAborted()
    return archive
  },
  open,
  clear: removeBrowserWorkspaces,
}
