/*
 * Answers the page's requests about workspace folders, files and databases, and keeps the other
 * areas in step when a workspace is closed, renamed or deleted. A single `locations` object is
 * handed to the path resolver, the databases and the helpers that move, replace, archive and
 * delete, so they all agree on where a workspace lies. Channels can be registered at once, but a
 * request waits until the recorded locations are loaded and `replacement.finish` has run. `init`
 * does the same preparation and then clears up what earlier operations left behind.
 */
import type { Caller, ChannelRegistry, DesktopArea, NotifyToWindow } from '#main/shell/channelRegistry.ts'
import type { Uploads } from '#main/shell/uploads.ts'
import type { ThreadLog } from '#main/threads/threadService.ts'
import type { PackedValue } from '#shared/bridgeFrames.ts'
import type { WorkspaceStorageRequests } from '#shared/channels/workspaceStorage.ts'
import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { createUploads } from '#main/shell/uploads.ts'
import { DATABASE_FILE_NAME } from '#shared/channels/workspaceStorage.ts'
import { once } from '#shared/once.ts'
import { normalizeBinaryPayload } from './binaryPayload.ts'
import { createDatabases } from './databases.ts'
import { withLinkedFolders } from './linkedFolders.ts'
import { createRelocation } from './relocation.ts'
import { createReplacement } from './replacement.ts'
import { createStoragePathResolver } from './resolveStoragePath.ts'
import { createStorageFiles, holdsWorkspace } from './storageFiles.ts'
import { ensureRelativeStoragePath, slugOfPath } from './storagePaths.ts'
import { createWorkspaceArchives } from './workspaceArchives.ts'
import { createWorkspaceLocations } from './workspaceLocations.ts'

/**
 * `areas` is a function and is called anew at each use, so areas that are created after this one
 * are still reached.
 */
interface WorkspaceStorageOptions {
  userDataPath: string
  uploads?: Uploads
  log: ThreadLog
  notifyToWindow?: NotifyToWindow
  /** The areas that hold something of a workspace, too. */
  areas?: () => DesktopArea[]
}

/** The databases of all workspaces, for an area that keeps something for several of them. */
export type ListDatabases = () => Promise<{ slug: string, path: string, /** False when the database's disk is away or silent. */ isThere: boolean }[]>

/**
 * A handler may answer at once or with a promise, and only a promised answer may be a
 * `PackedValue`.
 */
type Handlers = {
  [C in keyof WorkspaceStorageRequests]: (
    caller: Caller,
    ...args: Parameters<WorkspaceStorageRequests[C]>
  ) => ReturnType<WorkspaceStorageRequests[C]> | Promise<ReturnType<WorkspaceStorageRequests[C]> | PackedValue>
}

const done = { success: true } as const

/** A larger message would hold up the replies that come over the same bridge, and take up the page's memory. */
const LARGE_FILE = 256 * 1024

/** The workspaces' folders and databases, served to the page. */
export function createWorkspaceStorageArea(
  { userDataPath, uploads = createUploads(), log, notifyToWindow, areas = () => [] }: WorkspaceStorageOptions,
): DesktopArea & { listDatabases: ListDatabases } {
  const storageRoot = join(userDataPath, 'data')
  // There must be one instance for this storage root: a second would hold its own maps and locks,
  // and its next save would overwrite the places that the first had recorded.
  const locations = createWorkspaceLocations({ storageRoot, log })
  const resolvePath = createStoragePathResolver({ storageRoot, locations })
  const databases = createDatabases({ resolvePath, locations, log, notifyToWindow })

  /** Nobody may write into a folder that is about to be moved or deleted. An area that fails to release the workspace does not hold up the others. */
  async function closeWorkspace(slug: string): Promise<void> {
    // Each failure is caught on its own promise, so the databases below are closed only when every
    // release has ended, well or badly. An area without `releaseWorkspace` counts as done.
    await Promise.all(areas().map(area => area.releaseWorkspace?.(slug).catch(error => log.warn(`Something still holds the workspace "${slug}":`, error))))
    await databases.closeBelow(`workspaces/${slug}`)
  }

  /** Lets each area remove something. Answers why something stays. */
  async function removeFromAreas(remove: (area: DesktopArea) => Promise<void> | undefined): Promise<string[]> {
    // A failure becomes a message instead of a rejection. With one area that lacks the method, one
    // that succeeds and one that fails with "busy", the answers are `undefined`, `[]` and
    // `['busy']`, which flatten to `['busy']`.
    const reasons = await Promise.all(areas().map(area => remove(area)?.then(() => [], (error: Error) => {
      log.warn('Something stays behind of what was deleted:', error)
      return [error.message]
    })))
    return reasons.flatMap(reason => reason ?? [])
  }

  const forgetWorkspace = (slug: string) => removeFromAreas(area => area.forgetWorkspace?.(slug))
  const clearAreas = () => removeFromAreas(area => area.clearData?.())

  // Comes before the archives and the files, which take `replaceAll` and `clearAll` from it.
  const replacement = createReplacement({ storageRoot, locations, databases, closeWorkspace, forgetWorkspace, clearAreas, log })
  const archives = createWorkspaceArchives({ userDataPath, storageRoot, locations, databases, replaceAll: replacement.replaceAll, uploads, areas, log })
  const { relocateWorkspace, removeFolder, removeLeftovers } = createRelocation({ locations, databases, closeWorkspace, log })
  const files = createStorageFiles({
    locations,
    closeWorkspace,
    removeFolder,
    // Here a failure is passed on, unlike in `closeWorkspace`: the areas after the failing one are
    // not asked, and the caller learns of it.
    async renameElsewhere(slug, newSlug) {
      for (const area of areas())
        await area.renameWorkspace?.(slug, newSlug)
    },
    forgetWorkspace,
    async removeAllWorkspaces() {
      const folders = await locations.allFolders()
      // A folder on a silent disk is left out, since work on it might never end. With folder A
      // answering and B silent, `[[A], []]` flattens to `[A]`.
      const answering = await Promise.all(folders.map(async ({ slug, folder }) => await locations.isSilent(slug) ? [] : [folder]))
      return withLinkedFolders([userDataPath, storageRoot, ...answering.flat()], replacement.clearAll)
    },
    resolvePath,
    log,
  })

  async function findFoldersElsewhere(): Promise<{ slug: string, folder: string }[]> {
    // The check is asynchronous, so `filter` would not do: it would take every promise for a yes.
    // An empty list stands for a place that is dropped.
    const found = await Promise.all(locations.customFolders().map(async place => await holdsWorkspace(place.folder) ? [place] : []))
    return found.flat()
  }

  async function readFile(request: Parameters<typeof files.read>[0]) {
    const path = resolvePath(request.path)
    // Has to come before `stat`, which would itself wait for a silent disk.
    await locations.assertAnswers(slugOfPath(ensureRelativeStoragePath(request.path)))
    // A file of exactly 262144 bytes still travels in the reply; one byte more and the page gets
    // an address to fetch it from. A request with an encoding is read directly whatever the size,
    // and skips `stat`.
    return !request.encoding && (await stat(path)).size > LARGE_FILE ? { address: uploads.offer(path).address } : files.read(request)
  }

  const handlers: Handlers = {
    'workspaceStorage:dbQuery': (caller, { dbPath, ...statement }) => databases.query(caller, ensureRelativeStoragePath(dbPath), statement),
    'workspaceStorage:dbBatch': (caller, { dbPath, statements }) => databases.batch(caller, ensureRelativeStoragePath(dbPath), statements),
    'workspaceStorage:dbImport': async (_, { dbPath, data }) => ({
      ...done,
      path: await databases.replaceFile(ensureRelativeStoragePath(dbPath), normalizeBinaryPayload(data)),
    }),
    'workspaceStorage:dbExport': (_, { dbPath }) => databases.exportFile(ensureRelativeStoragePath(dbPath)),
    'workspaceStorage:dbDelete': (_, { dbPath }) => databases.deleteFile(ensureRelativeStoragePath(dbPath)).then(() => done),
    'workspaceStorage:dbInfo': (_, { dbPath }) => databases.info(ensureRelativeStoragePath(dbPath)),
    'workspaceStorage:exists': (_, { path }) => files.exists(path),
    'workspaceStorage:resolvePath': (_, { path }) => resolvePath(path),
    'workspaceStorage:fileRead': (_, request) => readFile(request),
    'workspaceStorage:fileWrite': (_, { path, data }) => files.write(path, normalizeBinaryPayload(data)).then(() => done),
    'workspaceStorage:fileUpload': (_, { path }) => uploads.expect(bytes => files.write(path, bytes)),
    'workspaceStorage:fileDelete': (_, { path, recursive = false }) => files.remove(path, recursive).then(remains => ({ ...done, remains })),
    'workspaceStorage:fileCopy': (_, { sourcePath, destinationPath }) => files.copy(sourcePath, destinationPath).then(() => done),
    'workspaceStorage:pathMove': (_, { sourcePath, destinationPath }) => files.move(sourcePath, destinationPath).then(() => done),
    'workspaceStorage:list': (_, { path }) => files.list(path),
    'workspaceStorage:dirCreate': (_, { path }) => files.createFolder(path).then(() => done),
    'workspaceStorage:unavailable': locations.findUnavailable,
    'workspaceStorage:foldersElsewhere': findFoldersElsewhere,
    'workspaceStorage:locationGet': (_, { slug }) => locations.info(slug),
    'workspaceStorage:locationConfigure': (_, request) => locations.configure(request),
    'workspaceStorage:locationRemove': (_, { slug }) => locations.remove(slug).then(() => done),
    'workspaceStorage:relocate': (_, request) => relocateWorkspace(request),
  }

  // Turns true only after both steps have succeeded. The locations come first, because nothing
  // else may use them before they are loaded.
  let isPrepared = false
  /** Comes before any request is answered. */
  const prepare = once(() => locations.load().then(replacement.finish).then(() => void (isPrepared = true)))

  // The archive handlers take the request first and the caller second, so they are wrapped to fit
  // the order used here.
  const allHandlers = Object.entries<(caller: Caller, request: unknown) => unknown>({
    ...handlers,
    ...Object.fromEntries(
      Object.entries(archives.handlers).map(([channel, handler]) => [channel, (caller: Caller, request: never) => handler(request, caller)]),
    ),
  } as never)

  function register(channels: ChannelRegistry): void {
    databases.start()
    // The first requests wait for `prepare`; later ones are answered at once.
    for (const [channel, handler] of allHandlers) {
      // The flag is read at each request, not at registration. If the preparation fails, the
      // request fails with it and its handler does not run.
      channels.handleFrom(
        channel as keyof Handlers,
        ((caller: Caller, request: unknown) => isPrepared ? handler(caller, request) : prepare().then(() => handler(caller, request))) as never,
      )
    }
  }

  async function listDatabases(): ReturnType<ListDatabases> {
    // Other areas may call this before `init`, so it loads the locations itself; `once` keeps that
    // from reading the file again.
    await locations.load()
    const [folders, unavailable] = await Promise.all([locations.allFolders(), locations.findUnavailable()])
    // `isThere` tells whether the workspace's folder can be reached, not whether the database file
    // exists in it.
    return folders.map(({ slug, folder }) => ({ slug, path: join(folder, DATABASE_FILE_NAME), isThere: !unavailable.some(other => other.slug === slug) }))
  }

  async function init(): Promise<void> {
    await prepare()
    // Needs the loaded locations, which name the leftover folders. Requests may already be
    // answered while this runs.
    await Promise.all([removeLeftovers(), archives.removeUnfinished(), replacement.finishClearing()])
  }

  async function stop(): Promise<void> {
    await Promise.all([databases.stop(), archives.stop()])
  }

  return { register, init, stop, listDatabases }
}
