import type { DesktopArea } from '#main/shell/channelRegistry.ts'
import type { ThreadLog } from '#main/threads/threadService.ts'
import type { LostWorkspaceFile, WorkspaceArchiveRequests } from '#shared/channels/workspaceArchives.ts'
import type { Databases } from './databases.ts'
import type { WorkspaceLocations } from './workspaceLocations.ts'
import { existsSync } from 'node:fs'
import { cp, realpath, stat } from 'node:fs/promises'
import { basename, dirname, join, resolve, sep } from 'node:path'
import { comparablePath } from '#main/shell/system/nativePaths.ts'
import { DATABASE_FILE_NAME } from '#shared/channels/workspaceStorage.ts'
import { listArrivals } from './listArrivals.ts'
import { normalizeWorkspaceSlug } from './storagePaths.ts'

interface LostWorkspacesOptions {
  userDataPath: string
  storageRoot: string
  locations: WorkspaceLocations
  databases: Databases
  /** The areas that keep something of a workspace outside its folder. */
  areas: () => DesktopArea[]
  /** Databases of workspaces anywhere below a folder. */
  findFiles: (folder: string) => Promise<LostWorkspaceFile[]>
  log: ThreadLog
}

type LostWorkspaceChannel = Extract<keyof WorkspaceArchiveRequests, `lostWorkspaces:${string}`>
type Handlers = { [C in LostWorkspaceChannel]: (request: Parameters<WorkspaceArchiveRequests[C]>[0]) => unknown }

/** Looks for databases of workspaces that were lost, and brings back what lies around them. Reads only where it has searched. */
export function createLostWorkspaces({ userDataPath, storageRoot, locations, databases, areas, findFiles, log }: LostWorkspacesOptions): Handlers {
  /** Where the browser keeps its pages' files. */
  const browserFiles = join(userDataPath, 'browser', 'Default', 'File System')
  const comparable = (path: string) => comparablePath(resolve(path))
  const allowedRoots = new Set<string>([comparable(browserFiles)])

  function isUnderAllowedRoot(path: string): boolean {
    const wanted = comparable(path)
    return [...allowedRoots].some(root => wanted === root || wanted.startsWith(root.endsWith(sep) ? root : root + sep))
  }

  function assertScanned(path: string): void {
    if (!path || !isUnderAllowedRoot(path))
      throw new Error('Invalid workspace file path')
  }

  async function scanLostWorkspaceFiles(folder: string) {
    if (!await stat(folder).then(found => found.isDirectory(), () => false))
      return []
    allowedRoots.add(comparable(folder))
    return findFiles(resolve(folder))
  }

  async function readLostFile({ path }: { path: string }): Promise<Uint8Array> {
    assertScanned(path)
    return databases.readFile(path)
  }

  async function copySurroundings({ path, slug }: { path: string, slug: string }): Promise<void> {
    assertScanned(path)
    // A database that was put aside keeps this beginning. Any other name tells that the file was copied here alone, without its surroundings.
    if (!basename(path).startsWith(DATABASE_FILE_NAME))
      return
    const folder = dirname(path)
    const copies = [{ from: join(folder, 'attachments'), to: join(locations.folderOf(normalizeWorkspaceSlug(slug)), 'attachments'), verbatimSymlinks: false }]
    // "<user data>/data/workspaces/<slug>", here or on an older disk.
    const [lostSlug, lostUserData] = [basename(folder), resolve(folder, '../../..')]
    for (const area of areas()) {
      await area.releaseWorkspace?.(lostSlug)
      for (const [name, from] of Object.entries(area.foldersOfWorkspace?.(lostSlug, path, lostUserData) ?? {})) {
        const to = area.placeOfFolder?.(slug, name)
        if (to)
          copies.push({ from, to, verbatimSymlinks: true })
        // Of what all workspaces share, only the missing comes.
        const shared = to ? undefined : area.sharedFolder?.(name)
        const entries = shared && existsSync(from) ? await listArrivals(from) : []
        copies.push(
          ...entries.map(entry => ({ from: join(from, entry), to: join(shared!, entry), verbatimSymlinks: true })).filter(({ to }) => !existsSync(to)),
        )
      }
    }
    // Links among the attachments go on leading to the old folder: one to the old database must not lead to the new one.
    for (const { from, to, verbatimSymlinks } of copies) {
      // A copied link would be a link again, and both workspaces would have the same files.
      if (from !== to && existsSync(from))
        await cp(await realpath(from), to, { recursive: true, force: false, verbatimSymlinks })
    }
  }

  return {
    'lostWorkspaces:scan': async () => {
      log.info('Scanning File System directory for lost workspaces')
      return (await Promise.all([storageRoot, browserFiles].map(scanLostWorkspaceFiles))).flat()
    },
    'lostWorkspaces:scanCustom': ({ root }) => {
      if (typeof root !== 'string' || !root)
        return []
      log.info('Scanning custom directory for lost workspaces', root)
      return scanLostWorkspaceFiles(root)
    },
    'lostWorkspaces:readFile': readLostFile,
    'lostWorkspaces:copySurroundings': copySurroundings,
  }
}
