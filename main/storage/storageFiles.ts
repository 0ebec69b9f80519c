import type { NativeStorageEntry } from '#shared/channels/workspaceStorage.ts'
import type { ResolveStoragePath } from './resolveStoragePath.ts'
import type { WorkspaceLocations } from './workspaceLocations.ts'
import { copyFile, lstat, mkdir, open, readdir, readFile, rm, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { renamePatiently } from '#main/shell/system/files.ts'
import { DATABASE_FILE_NAME } from '#shared/channels/workspaceStorage.ts'
import { withLinkedFolders } from './linkedFolders.ts'
import { doesAnswer } from './silentDisks.ts'
import { decodeWindowsPathSegment, ensureRelativeStoragePath, slugOfPath } from './storagePaths.ts'

interface StorageFilesOptions {
  locations: WorkspaceLocations
  /** Ends all that is open in a workspace's folder. */
  closeWorkspace: (slug: string) => Promise<void>
  /** Takes a workspace's folder away as a whole, or fails and leaves it. */
  removeFolder: (slug: string, folder: string) => Promise<void>
  /** Renames what belongs to a workspace outside its folder. */
  renameElsewhere: (slug: string, newSlug: string) => Promise<void>
  /** Deletes what belongs to a workspace outside its folder. Answers why something stays. */
  forgetWorkspace: (slug: string) => Promise<string[]>
  removeAllWorkspaces: () => Promise<string[]>
  resolvePath: ResolveStoragePath
  log: { error: (...args: unknown[]) => void }
  platform?: NodeJS.Platform
}

/** The files below the storage root and in the workspaces' folders, by their logical paths. */
export function createStorageFiles(options: StorageFilesOptions) {
  const { locations, closeWorkspace, removeFolder, renameElsewhere, forgetWorkspace, removeAllWorkspaces, resolvePath, log } = options
  const { platform = process.platform } = options
  const displayName = (name: string) => platform === 'win32' ? decodeWindowsPathSegment(name) : name

  async function exists(path: string): Promise<boolean> {
    const logicalPath = ensureRelativeStoragePath(path)
    if (logicalPath === 'workspaces' && locations.customFolders().length > 0)
      return true
    // Whatever lies on a silent disk counts as there, so that nobody writes over it.
    return await locations.isSilent(slugOfPath(logicalPath)) || stat(resolvePath(logicalPath)).then(() => true, () => false)
  }

  async function read({ path, encoding }: { path: string, encoding?: BufferEncoding }) {
    const filePath = resolvePath(path)
    if (encoding)
      return { content: await readFile(filePath, encoding) }
    return { data: await readFile(filePath), name: displayName(basename(filePath)) }
  }

  async function write(path: string, content: Uint8Array | AsyncIterable<Uint8Array>): Promise<void> {
    const filePath = resolvePath(path)
    await mkdir(dirname(filePath), { recursive: true })
    const file = await open(filePath, 'w')
    try {
      await file.writeFile(content)
    }
    catch (error) {
      // Half a file is worth nothing.
      await rm(filePath, { force: true }).catch(() => {})
      throw (error as NodeJS.ErrnoException).code === 'ENOSPC' ? new Error('The disk is full', { cause: error }) : error
    }
    finally {
      await file.close()
    }
  }

  async function copy(sourcePath: string, destinationPath: string): Promise<void> {
    const destination = resolvePath(destinationPath)
    await mkdir(dirname(destination), { recursive: true })
    await copyFile(resolvePath(sourcePath), destination)
  }

  async function list(path: string): Promise<NativeStorageEntry[]> {
    const logicalPath = ensureRelativeStoragePath(path)
    const folder = resolvePath(logicalPath)
    const isWorkspaces = logicalPath === 'workspaces'
    const found = await readdir(folder, { withFileTypes: true }).catch((error: NodeJS.ErrnoException) => {
      if (error.code === 'ENOENT')
        return []
      throw error
    })
    // Leaves out workspaces that are being deleted, whose folders begin with a dot.
    const entries = await Promise.all(found.filter(({ name }) => !isWorkspaces || !name.startsWith('.')).map(async (entry): Promise<NativeStorageEntry> => ({
      name: isWorkspaces ? entry.name : displayName(entry.name),
      kind: entry.isDirectory() ? 'directory' : 'file',
      ...await measure(join(folder, entry.name)),
    })))
    return isWorkspaces ? [...entries, ...listCustomWorkspaces(entries)] : entries
  }

  /** Workspaces in folders of the user's choice, also on disks that are away: no other workspace may get their name. */
  function listCustomWorkspaces(known: NativeStorageEntry[]): NativeStorageEntry[] {
    const missing = locations.customFolders().filter(({ slug }) => !known.some(entry => entry.name === slug))
    return missing.map(({ slug }) => ({ name: slug, kind: 'directory' }))
  }

  /** Answers why something outside the folder stays. */
  async function remove(path: string, recursive: boolean): Promise<string[]> {
    const logicalPath = ensureRelativeStoragePath(path)
    const slug = slugOfPath(logicalPath)
    if (logicalPath === 'workspaces' && recursive)
      return removeAllWorkspaces()
    if (slug && logicalPath === `workspaces/${slug}` && recursive)
      return removeWorkspace(slug)
    await removeTarget(resolvePath(logicalPath), recursive)
    return []
  }

  async function removeWorkspace(slug: string): Promise<string[]> {
    const folder = resolvePath(`workspaces/${slug}`)
    await locations.assertAnswers(slug)
    await closeWorkspace(slug)
    return withLinkedFolders([folder], async () => {
      // A folder of the user's own choice is only deleted when it holds a workspace. What lies on a disk that is away stays there.
      if (locations.isCustom(slug) ? await holdsWorkspace(folder) : await lstat(folder).then(() => true, () => false))
        await removeFolder(slug, folder)
      await locations.remove(slug)
      return forgetWorkspace(slug)
    })
  }

  async function move(sourcePath: string, destinationPath: string): Promise<void> {
    const source = ensureRelativeStoragePath(sourcePath)
    const destination = ensureRelativeStoragePath(destinationPath)
    const from = resolvePath(source)
    const to = resolvePath(destination)
    const sourceSlug = slugOfPath(source)
    const destinationSlug = slugOfPath(destination)
    if (sourceSlug && destinationSlug && source === `workspaces/${sourceSlug}` && destination === `workspaces/${destinationSlug}`)
      return renameWorkspace(sourceSlug, destinationSlug)
    await mkdir(dirname(to), { recursive: true })
    await renamePatiently(from, to)
  }

  /** A workspace keeps its parent folder under its new slug. */
  async function renameWorkspace(slug: string, newSlug: string): Promise<void> {
    await locations.assertAnswers(slug)
    locations.assertAvailable(slug)
    await locations.withLock([...new Set([slug, newSlug])], async () => {
      const from = locations.folderOf(slug)
      const customParent = locations.isCustom(slug) ? locations.parentOf(slug) : undefined
      const to = join(customParent ?? locations.parentOf(newSlug), newSlug)
      await closeWorkspace(slug)
      await mkdir(dirname(to), { recursive: true })
      const undo: (() => Promise<void>)[] = []
      try {
        if (customParent) {
          await locations.beginRename(slug, newSlug)
          undo.unshift(() => locations.cancelRename(newSlug))
        }
        await renamePatiently(from, to)
        undo.unshift(() => renamePatiently(to, from))
        await renameElsewhere(slug, newSlug)
        undo.unshift(() => renameElsewhere(newSlug, slug))
        if (customParent)
          await locations.finishRename(slug, newSlug)
      }
      catch (error) {
        for (const step of undo)
          await step().catch(rollbackError => log.error('Failed to roll back workspace rename', rollbackError))
        throw error
      }
    })
  }

  return { exists, read, write, copy, list, remove, move, createFolder: (path: string) => mkdir(resolvePath(path), { recursive: true }) }
}

function measure(path: string): Promise<Pick<NativeStorageEntry, 'size' | 'lastModified'>> {
  return stat(path).then(({ size, mtimeMs }) => ({ size, lastModified: mtimeMs }), () => ({}))
}

/** As far as can be known: a disk may be away, or silent. */
export async function holdsWorkspace(folder: string): Promise<boolean> {
  return await doesAnswer(folder) && stat(join(folder, DATABASE_FILE_NAME)).then(file => file.isFile(), () => false)
}

async function removeTarget(path: string, recursive: boolean): Promise<void> {
  await rm(path, { recursive }).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'ENOENT')
      throw error
  })
}
