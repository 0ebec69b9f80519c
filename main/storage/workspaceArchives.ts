import type { WorkspaceArchiveRequests } from '#shared/channels/workspaceArchives.ts'
import type { RequestHandlers } from '../shell/channelRegistry.ts'
import type { Uploads } from '../shell/uploads.ts'
import type { ThreadLog } from '../threads/threadService.ts'
import type { ArchiveFunctions } from './archiveService.ts'
import type { Databases } from './databases.ts'
import type { createReplacement, IncomingWorkspace } from './replacement.ts'
import type { WorkspaceLocations } from './workspaceLocations.ts'
import { existsSync } from 'node:fs'
import { access, constants, cp, mkdir, open, readdir, rename, rm, stat, writeFile } from 'node:fs/promises'
import { dirname, join, resolve, sep } from 'node:path'
import { createThread } from '../threads/thread.ts'
import { unfinishedPath } from './relocation.ts'
import { normalizeWorkspaceSlug } from './storagePaths.ts'

interface WorkspaceArchivesOptions {
  userDataPath: string
  storageRoot: string
  locations: WorkspaceLocations
  databases: Databases
  replaceAll: ReturnType<typeof createReplacement>['replaceAll']
  uploads: Uploads
  log: ThreadLog
  platform?: NodeJS.Platform
}

const PIECE = 4 << 20

/** Workspaces on their way in and out of archives, and databases that were lost and are looked for. */
export function createWorkspaceArchives({ userDataPath, storageRoot, locations, databases, replaceAll, uploads, log, platform = process.platform }: WorkspaceArchivesOptions) {
  const thread = createThread<ArchiveFunctions>({ module: new URL('./archiveService.ts', import.meta.url), settings: undefined, log })
  const root = join(storageRoot, 'archives')
  /** Where the browser keeps its pages' files. */
  const FILE_SYSTEM_ROOT = join(userDataPath, 'browser', 'Default', 'File System')

  function pathsOf(id: string) {
    const folder = join(root, normalizeWorkspaceSlug(id))
    return { folder, archive: join(folder, 'archive.zip'), added: join(folder, 'added'), unpacked: join(folder, 'unpacked') }
  }

  async function allSlugs(): Promise<string[]> {
    const entries = await readdir(join(storageRoot, 'workspaces'), { withFileTypes: true }).catch(() => [])
    const slugs = entries.filter(entry => entry.isDirectory() && /^[\w-]+$/.test(entry.name)).map(({ name }) => name)
    return [...new Set([...slugs, ...locations.customFolders().map(({ slug }) => slug)])]
  }

  async function pack({ id, slugs }: { id: string, slugs?: string[] }): Promise<number> {
    const { folder, archive, added } = pathsOf(id)
    const named = slugs?.map(normalizeWorkspaceSlug) ?? await allSlugs()
    const folders = named.map(slug => ({ name: slug, folder: locations.folderOf(slug) }))
    named.forEach(locations.assertNotLocked)
    for (const { folder } of folders) {
      if (!existsSync(folder))
        throw new Error(`Workspace location is unavailable: ${folder}`)
    }
    const more = await readdir(added).catch(() => [])
    await mkdir(folder, { recursive: true, mode: 0o700 })
    await thread.ask('pack', [...folders, ...more.map(name => ({ name, folder: join(added, name) }))], archive)
    return (await stat(archive)).size
  }

  async function read({ id, offset }: { id: string, offset: number }): Promise<Uint8Array> {
    const file = await open(pathsOf(id).archive, 'r')
    try {
      const piece = new Uint8Array(PIECE)
      const { bytesRead } = await file.read(piece, 0, PIECE, offset)
      return piece.slice(0, bytesRead)
    }
    finally {
      await file.close()
    }
  }

  async function receive(id: string, bytes: AsyncIterable<Uint8Array>): Promise<void> {
    const { folder, archive } = pathsOf(id)
    await mkdir(folder, { recursive: true, mode: 0o700 })
    await writeFile(archive, bytes)
  }

  async function place({ id, folder, slug }: { id: string, folder: string, slug: string }): Promise<void> {
    const target = locations.folderOf(normalizeWorkspaceSlug(slug))
    if (existsSync(target))
      throw new Error(`Workspace destination already exists: ${target}`)
    await mkdir(dirname(target), { recursive: true, mode: 0o700 })
    await rename(join(pathsOf(id).unpacked, unpackedName(folder)), target)
  }

  /** Brings a folder to the disk that its workspace had; another one would be too late to find full. */
  async function bringHome(slug: string, folder: string): Promise<IncomingWorkspace> {
    const { parentPath, workspacePath } = await locations.info(slug)
    await mkdir(parentPath, { recursive: true }).catch((error: Error) => {
      throw new Error(`Saved workspace location could not be recreated: ${workspacePath}: ${error.message}`)
    })
    await access(parentPath, constants.R_OK | constants.W_OK).catch(() => {
      throw new Error(`Saved workspace location is unavailable: ${workspacePath}`)
    })
    const staging = unfinishedPath(parentPath, slug)
    await cp(folder, staging, { recursive: true }).catch(async (error) => {
      await rm(staging, { recursive: true, force: true }).catch(() => {})
      throw error
    })
    return { slug, folder: staging, parentPath }
  }

  async function restoreAll({ id, folders, keepsLocations }: { id: string, folders: string[], keepsLocations: boolean }): Promise<void> {
    const { unpacked } = pathsOf(id)
    const incoming: IncomingWorkspace[] = []
    try {
      for (const slug of folders.map(normalizeWorkspaceSlug)) {
        const folder = join(unpacked, slug)
        incoming.push(keepsLocations && locations.isCustom(slug) ? await bringHome(slug, folder) : { slug, folder })
      }
      await replaceAll(incoming)
    }
    catch (error) {
      for (const { folder, parentPath } of incoming)
        parentPath && await rm(folder, { recursive: true, force: true }).catch(() => {})
      throw error
    }
  }

  const ignoresCase = platform === 'win32' || platform === 'darwin'
  const comparable = (path: string) => ignoresCase ? resolve(path).toLowerCase() : resolve(path)
  const allowedRoots = new Set<string>([comparable(FILE_SYSTEM_ROOT)])

  function isUnderAllowedRoot(path: string): boolean {
    const wanted = comparable(path)
    return [...allowedRoots].some(root => wanted === root || wanted.startsWith(root.endsWith(sep) ? root : root + sep))
  }

  async function scanLostWorkspaceFiles(folder: string) {
    if (!await stat(folder).then(found => found.isDirectory(), () => false))
      return []
    allowedRoots.add(comparable(folder))
    return thread.ask('scan', resolve(folder), databases.openPaths())
  }

  const handlers: RequestHandlers & { [C in keyof WorkspaceArchiveRequests]: unknown } = {
    'workspaceArchives:pack': pack,
    'workspaceArchives:read': read,
    'workspaceArchives:upload': ({ id }) => uploads.expect(bytes => receive(id, bytes)),
    'workspaceArchives:unpack': ({ id }) => thread.ask('unpack', pathsOf(id).archive, pathsOf(id).unpacked),
    'workspaceArchives:place': place,
    'workspaceArchives:replaceAll': restoreAll,
    'workspaceArchives:discard': ({ id }) => rm(pathsOf(id).folder, { recursive: true, force: true }),
    'lostWorkspaces:scan': async () => {
      log.info('Scanning File System directory for lost workspaces')
      return (await Promise.all([storageRoot, FILE_SYSTEM_ROOT].map(scanLostWorkspaceFiles))).flat()
    },
    'lostWorkspaces:scanCustom': ({ root }) => {
      if (typeof root !== 'string' || !root)
        return []
      log.info('Scanning custom directory for lost workspaces', root)
      return scanLostWorkspaceFiles(root)
    },
    'lostWorkspaces:readFile': ({ path }) => {
      if (!path || !isUnderAllowedRoot(path))
        throw new Error('Invalid workspace file path')
      return databases.readFile(path)
    },
  }

  return { handlers, stop: thread.stop, /** What the end of the process left. */ removeUnfinished: () => rm(root, { recursive: true, force: true }) }
}

function unpackedName(name: string): string {
  if (!name || name === '.' || name === '..' || /[/\\\0]/.test(name))
    throw new Error('Invalid storage path')
  return name
}
