/*
 * Packs workspaces into a zip that is offered for download, and brings the content of an uploaded
 * zip back to disk. Each request names an id, and its zip and unpacked folders lie together in one
 * folder below `archives`. On the way out pack comes before awaitDownload; on the way in
 * expectArchive comes first, then unpack, then place for one workspace or restoreAll for a
 * replacement. discard ends both ways. Packing and unpacking run on a thread, while folders reach
 * their places here by rename, after a copy where the target is on another disk.
 */
import type { Caller, DesktopArea } from '#main/shell/channelRegistry.ts'
import type { Download, Uploads } from '#main/shell/uploads.ts'
import type { ThreadLog } from '#main/threads/threadService.ts'
import type { UnpackedFolder, WorkspaceArchiveRequests } from '#shared/channels/workspaceArchives.ts'
import type { ArchiveFunctions, PackedFolder } from './archiveService.ts'
import type { Databases } from './databases.ts'
import type { createReplacement, IncomingWorkspace, Move } from './replacement.ts'
import type { WorkspaceLocations } from './workspaceLocations.ts'
import { existsSync } from 'node:fs'
import { access, constants, cp, mkdir, readdir, realpath, rm, stat, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { ensureRoom, renamePatiently, whenFull } from '#main/shell/system/files.ts'
import { createRestingThread } from '#main/threads/restingThread.ts'
import { DATABASE_FILE_NAME, DEFAULT_WORKSPACE_SLUG, WORKSPACE_MARKER_FILE_NAME } from '#shared/channels/workspaceStorage.ts'
import { ELSEWHERE } from './archiveService.ts'
import { listArrivals } from './listArrivals.ts'
import { createLostWorkspaces } from './lostWorkspaces.ts'
import { removeUnfinished, unfinishedPath } from './relocation.ts'
import { normalizeWorkspaceSlug } from './storagePaths.ts'

interface WorkspaceArchivesOptions {
  userDataPath: string
  storageRoot: string
  locations: WorkspaceLocations
  databases: Databases
  replaceAll: ReturnType<typeof createReplacement>['replaceAll']
  uploads: Uploads
  /** The areas that keep something of a workspace outside its folder. */
  areas: () => DesktopArea[]
  log: ThreadLog
}

/** The thread ends soon after its work: cleaning a folder may take 100 MB of memory. */
const RESTS_AFTER_MS = 60_000

/** Workspaces on their way in and out of archives. */
export function createWorkspaceArchives({ userDataPath, storageRoot, locations, databases, replaceAll, uploads, areas, log }: WorkspaceArchivesOptions) {
  const thread = createRestingThread<ArchiveFunctions>({
    module: new URL('./archiveService.ts', import.meta.url),
    settings: undefined,
    log,
    restsAfterMs: RESTS_AFTER_MS,
  })
  const root = join(storageRoot, 'archives')
  // By archive id, from the end of pack until discard.
  const downloads = new Map<string, Download & { unreadable: string[] }>()

  function pathsOf(id: string) {
    // The id becomes a folder name, so it has to pass as a slug: `../x` throws before a path is
    // built from it.
    const folder = join(root, normalizeWorkspaceSlug(id))
    return {
      folder,
      archive: join(folder, 'archive.zip'),
      added: join(folder, 'added'),
      unpacked: join(folder, 'unpacked'),
      elsewhere: join(folder, ELSEWHERE),
    }
  }

  // With `slugs` just these are packed, and `without` has no effect. Otherwise it is every
  // workspace except those in `without`.
  async function pack({ id, slugs, without = [] }: { id: string, slugs?: string[], without?: string[] }, caller: Caller): Promise<string> {
    caller.gone.addEventListener('abort', () => void discard({ id }).catch(error => log.warn('An archive that nobody waits for stays behind', error)))
    const { folder, archive, added } = pathsOf(id)
    const named = slugs?.map(normalizeWorkspaceSlug) ?? (await locations.allFolders()).map(({ slug }) => slug).filter(slug => !without.includes(slug))
    const folders = named.map(slug => ({ name: slug, folder: locations.folderOf(slug), isShared: slugs !== undefined }))
    named.forEach(locations.assertNotLocked)
    // Comes before existsSync, which blocks the whole process for as long as a silent disk keeps
    // it waiting.
    await Promise.all(named.map(locations.assertAnswers))
    for (const { folder } of folders) {
      if (!existsSync(folder))
        throw new Error(`Workspace location is unavailable: ${folder}`)
    }
    // Whatever lies in `added` by now is packed under its own name; without that folder there is
    // nothing more to pack.
    const more = await readdir(added).catch(() => [])
    await mkdir(folder, { recursive: true, mode: 0o700 })
    const elsewhere = named.flatMap(slug => foldersElsewhere(slug, area => area.foldersOfWorkspace?.(slug, join(locations.folderOf(slug), DATABASE_FILE_NAME))))
    // Folders that no workspace names any more are packed, too: they would be lost when all data are cleared.
    const others = slugs
      ? []
      : foldersElsewhere(DEFAULT_WORKSPACE_SLUG, area => area.foldersOfAll?.()).filter(({ folder }) => !elsewhere.some(known => known.folder === folder))
    const unreadable = await thread.ask('pack', [...folders, ...elsewhere, ...others, ...more.map(name => ({ name, folder: join(added, name) }))], archive)
    const download = uploads.offer(archive)
    downloads.set(id, { ...download, unreadable })
    return download.address
  }

  // Names each folder as a part of its workspace: folder `x` of workspace `notes` is packed as
  // `notes/`, then ELSEWHERE, then `/x`. unpack relies on this level to find them again. Folders
  // that do not exist are left out.
  function foldersElsewhere(slug: string, listFolders: (area: DesktopArea) => Record<string, string> | undefined): PackedFolder[] {
    return areas().flatMap(area => Object.entries(listFolders(area) ?? {})
      .filter(([, folder]) => existsSync(folder))
      .map(([name, folder]) => ({ name: `${slug}/${ELSEWHERE}/${name}`, folder, cleaner: area.cleanerOfFolder?.(name)?.href })))
  }

  // Waits for the fetch, then answers the list that packing gave as unreadable. An unknown or
  // discarded id gets an empty list at once.
  async function awaitDownload({ id }: { id: string }): Promise<string[]> {
    const download = downloads.get(id)
    await download?.fetched
    return download?.unreadable ?? []
  }

  async function expectArchive({ id, size }: { id: string, size: number }): Promise<string> {
    const { folder, archive } = pathsOf(id)
    await mkdir(folder, { recursive: true, mode: 0o700 })
    // Runs before an address is given out, so when it fails nothing is uploaded.
    await ensureRoom(folder, size)
    // A failed write takes its partial zip with it, so that unpack does not meet half an archive.
    return uploads.expect(bytes => writeFile(archive, bytes).catch(async (error) => {
      await rm(archive, { force: true })
      throw whenFull(error) ?? error
    }))
  }

  async function unpack({ id }: { id: string }): Promise<UnpackedFolder[]> {
    const { archive, unpacked, elsewhere } = pathsOf(id)
    const folders = await thread.ask('unpack', archive, unpacked)
    await mkdir(elsewhere, { recursive: true, mode: 0o700 })
    // Takes the areas' folders out of each workspace, into `elsewhere` under the workspace's name.
    // Left inside, they would travel into the workspace's folder when place renames it.
    for (const { name } of folders) {
      const own = join(unpacked, name, ELSEWHERE)
      if (existsSync(own))
        await renamePatiently(own, join(elsewhere, name))
    }
    return folders
  }

  /** The moves that bring what an archive holds of other areas to where they look for it. */
  async function arrivalsElsewhere(id: string, folder: string, findPlace: (area: DesktopArea, name: string) => string | undefined): Promise<Move[]> {
    // `folder` must be checked by the caller: place does it with unpackedName, restoreAll with
    // normalizeWorkspaceSlug.
    const source = join(pathsOf(id).elsewhere, folder)
    const names = await listArrivals(source).catch(() => [])
    // A name for which no area has a place yields no move. It stays in the archive's folder and
    // goes with it on discard.
    const moves = names.flatMap(name => areas().flatMap(area => findPlace(area, name) ?? []).map(to => ({ from: join(source, name), to })))
    // What the user keeps on another disk, behind a link, stays there.
    return Promise.all(moves.map(async ({ from, to }) => ({ from, to: await realpath(to).catch(() => to) })))
  }

  /** The same for each entry of the folders that all workspaces share. */
  async function sharedArrivals(id: string, folder: string): Promise<Move[]> {
    const shared = await arrivalsElsewhere(id, folder, (area, name) => area.sharedFolder?.(name))
    // Goes one level deeper, because place skips a target that exists. If a shared folder already
    // holds `a` and the archive brings `a` and `b`, `b` still arrives; as one move the whole
    // folder would be skipped.
    const entries = await Promise.all(
      shared.map(async ({ from, to }) => (await listArrivals(from)).map(name => ({ from: join(from, name), to: join(to, name) }))),
    )
    return entries.flat()
  }

  async function place({ id, folder: name, slug }: { id: string, folder: string, slug: string }): Promise<void> {
    const folder = unpackedName(name)
    const target = locations.folderOf(normalizeWorkspaceSlug(slug))
    if (existsSync(target))
      throw new Error(`Workspace destination already exists: ${target}`)
    // With its marker the workspace would pass for whole, should the program end before the import has.
    await rm(join(pathsOf(id).unpacked, folder, WORKSPACE_MARKER_FILE_NAME), { force: true })
    // Existing files stay: they belong to the workspace that the archive was made of, too.
    const elsewhere = await arrivalsElsewhere(id, folder, (area, name) => area.placeOfFolder?.(slug, name))
    const arriving = [...elsewhere, ...await sharedArrivals(id, folder)].filter(({ to }) => !existsSync(to))
    // The workspace's own folder moves last, so it appears under its slug only when its folders
    // elsewhere are in place. Moves made before a failure are not undone.
    for (const move of [...arriving, { from: join(pathsOf(id).unpacked, folder), to: target }]) {
      const { from, to } = await bringNear(move)
      await renamePatiently(from, to).catch(async (error) => {
        await remove(from)
        throw error
      })
      // After the rename nothing lies at `from` any more, so a note about it has no use.
      await forgetCopy(from)
    }
  }

  const forgetCopy = (folder: string) => locations.forgetLeftover(basename(folder), folder).catch(error => log.warn('The note of a copy stays', folder, error))
  // Failing to delete is only logged, so that callers can still throw the error that brought them
  // here. The note is dropped only after the folder is gone; otherwise the next start still needs
  // it.
  const remove = (folder: string) =>
    rm(folder, { recursive: true, force: true }).then(() => forgetCopy(folder), error => log.warn('A copy stays behind', folder, error))

  /** A copy beside the place where it is to be. */
  async function copyBeside(folder: string, parent: string, name: string): Promise<string> {
    // Lies in the target's own parent folder, so that the last step can be a rename on one disk.
    const staging = unfinishedPath(parent, name)
    // By this note the next start removes the copy, should the process end before it has its place.
    await locations.noteLeftover(basename(staging), staging).catch(error => log.warn('A copy could not be noted', staging, error))
    // Without verbatimSymlinks, relative links would be rewritten to point into the source folder,
    // which is deleted later.
    await cp(folder, staging, { recursive: true, verbatimSymlinks: true }).catch(async (error) => {
      await remove(staging)
      throw error
    })
    return staging
  }

  /** A rename reaches no other disk, such as that of a folder behind a link. */
  async function bringNear({ from, to }: Move): Promise<Move> {
    const parent = dirname(to)
    await mkdir(parent, { recursive: true, mode: 0o700 })
    // Equal `dev` numbers mean one file system, where the folder can be renamed as it is. The
    // parent is asked, as `to` itself may not exist yet; that is why mkdir comes first.
    if ((await stat(from)).dev === (await stat(parent)).dev)
      return { from, to }
    // Removes an interrupted copy that the last start could not reach.
    await removeUnfinished(parent, basename(to))
    return { from: await copyBeside(from, parent, basename(to)), to }
  }

  // May run twice for an id, by request and when the caller goes: an unknown download is skipped
  // and a missing folder is no error.
  async function discard({ id }: { id: string }): Promise<void> {
    const { folder, archive } = pathsOf(id)
    downloads.get(id)?.withdraw()
    downloads.delete(id)
    // The thread has to answer before the folder is deleted, as it may still be at work on this
    // archive.
    await thread.ask('abandon', archive)
    await rm(folder, { recursive: true, force: true })
  }

  /** Brings a folder to the disk that its workspace had, so that a full disk is noticed in time. Without that disk the folder stays here. */
  async function bringHome(slug: string, folder: string): Promise<Omit<IncomingWorkspace, 'elsewhere'>> {
    const parentPath = locations.parentOf(slug)
    try {
      await mkdir(parentPath, { recursive: true })
      // An existing folder is not enough: the copy has to be written there, so a read-only disk
      // also leads to the usual folder.
      await access(parentPath, constants.R_OK | constants.W_OK)
    }
    catch (error) {
      log.warn(`The workspace "${slug}" comes back to the usual folder, as its own is not available:`, error)
      return { slug, folder }
    }
    // `parentPath` is set only here, where the copy really lies on the workspace's own disk.
    return { slug, folder: await copyBeside(folder, parentPath, slug), parentPath }
  }

  async function restoreAll({ id, folders, keepsLocations }: { id: string, folders: string[], keepsLocations: boolean }): Promise<void> {
    const { unpacked } = pathsOf(id)
    const incoming: IncomingWorkspace[] = []
    /** The unpacked folders, and their copies on other disks. */
    const copies: string[] = []
    // Every copy is made before replaceAll is called. A disk that fills up on the way therefore
    // fails while the present workspaces are still untouched.
    try {
      for (const slug of folders.map(normalizeWorkspaceSlug)) {
        const folder = join(unpacked, slug)
        const elsewhere: Move[] = []
        for (const move of await arrivalsElsewhere(id, slug, (area, name) => area.placeOfFolder?.(slug, name))) {
          elsewhere.push(await bringNear(move))
          // After bringNear this is either the copy or, on the same disk, the unpacked folder
          // itself.
          copies.push(elsewhere.at(-1)!.from)
        }
        const home = keepsLocations && locations.isCustom(slug) ? await bringHome(slug, folder) : { slug, folder }
        copies.push(home.folder)
        incoming.push({ elsewhere, ...home })
      }
      await replaceAll(incoming)
    }
    catch (error) {
      // Deletes the unpacked folders along with the copies, so another try has to begin with
      // unpack.
      await Promise.all(copies.map(remove))
      throw error
    }
  }

  const handlers: { [C in keyof WorkspaceArchiveRequests]: (request: Parameters<WorkspaceArchiveRequests[C]>[0], caller: Caller) => unknown } = {
    'workspaceArchives:pack': pack,
    'workspaceArchives:fetched': awaitDownload,
    'workspaceArchives:upload': expectArchive,
    'workspaceArchives:unpack': unpack,
    'workspaceArchives:place': place,
    'workspaceArchives:replaceAll': restoreAll,
    'workspaceArchives:discard': discard,
    ...createLostWorkspaces({
      userDataPath,
      storageRoot,
      locations,
      databases,
      areas,
      log,
      // The paths are asked for anew at each scan, since databases open and close in between.
      findFiles: folder => thread.ask('scan', folder, databases.openPaths()),
    }),
  }

  return {
    handlers,
    stop: thread.stop,
    /** Removes what an interrupted process has left. */
    removeUnfinished: () => rm(root, { recursive: true, force: true }),
  }
}

/**
 * Allows more than a slug, but only a single path part: `My notes` passes, while `a/b`, `..` and
 * an empty name throw.
 */
function unpackedName(name: string): string {
  if (!name || name === '.' || name === '..' || /[/\\\0]/.test(name))
    throw new Error('Invalid storage path')
  return name
}
