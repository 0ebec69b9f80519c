import type { WorkspaceLocationInfo } from '#shared/channels/workspaceStorage.ts'
import type { Databases } from './databases.ts'
import type { WorkspaceLocations } from './workspaceLocations.ts'
import { randomUUID } from 'node:crypto'
import { access, constants, cp, mkdir, readdir, realpath, rm, stat } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { isSamePlace, removeAll, renamePatiently } from '#main/shell/system/files.ts'
import { DATABASE_FILE_NAME } from '#shared/channels/workspaceStorage.ts'
import { assertAnswers } from './silentDisks.ts'
import { holdsWorkspace } from './storageFiles.ts'
import { normalizeWorkspaceSlug } from './storagePaths.ts'
import { validateCustomParentPath } from './workspaceLocations.ts'

interface RelocationOptions {
  locations: WorkspaceLocations
  databases: Databases
  /** Ends all that is open in a workspace's folder. */
  closeWorkspace: (slug: string) => Promise<void>
  log: { warn: (...args: unknown[]) => void }
}

/** Moves a workspace's folder: copy beside the target, verify, rename, record, and only then remove the old one. */
export function createRelocation({ locations, databases, closeWorkspace, log }: RelocationOptions) {
  async function relocateWorkspace({ slug: slugArgument, parentPath }: { slug: string, parentPath: string }): Promise<WorkspaceLocationInfo> {
    const slug = normalizeWorkspaceSlug(slugArgument)
    return locations.withLock([slug], async () => {
      const parent = validateCustomParentPath(parentPath)
      const current = locations.folderOf(slug)
      const destination = join(parent, slug)
      await assertAnswers(parent)
      if (resolve(current) === resolve(destination) || await isSamePlace(current, destination))
        return locations.info(slug)
      if (!await holdsWorkspace(current))
        throw new Error('Workspace database was not found at the current location')
      await removeLeftover(slug)
      if (await stat(destination).then(() => true, () => false))
        throw new Error(`Workspace destination already exists: ${destination}`)
      await mkdir(parent, { recursive: true })
      await access(parent, constants.R_OK | constants.W_OK)
      await closeWorkspace(slug)

      await removeUnfinished(parent, slug)
      const staging = unfinishedPath(parent, slug)
      try {
        // A copied link would only be another link to the old disk.
        await cp(await realpath(current), staging, { recursive: true, force: false, errorOnExist: true })
        if (!await databases.isSound(join(staging, DATABASE_FILE_NAME)))
          throw new Error('Workspace database verification failed')
        // Noted before the rename: if the process ends after it, a second whole workspace stays behind.
        await locations.noteLeftover(slug, destination)
        await renamePatiently(staging, destination)
      }
      catch (error) {
        await rm(staging, { recursive: true, force: true }).catch(() => {})
        throw error
      }
      try {
        await locations.moveTo(slug, parent, current)
      }
      catch (error) {
        await rm(destination, { recursive: true, force: true }).catch(() => {})
        throw error
      }
      await removeLeftover(slug)
      return locations.info(slug)
    })
  }

  /** After a move, removes the workspace's other folder, once the one in use is there. */
  async function removeLeftover(slug: string): Promise<void> {
    const folder = locations.leftoverOf(slug)
    const current = locations.folderOf(slug)
    if (!folder || !await holdsWorkspace(current))
      return
    try {
      // A new workspace of the same name may use that folder by now.
      if (resolve(folder) !== resolve(current) && !await isSamePlace(folder, current) && await holdsWorkspace(folder)) {
        // A half removed folder must not stand in the way of the next move.
        const removed = unfinishedPath(dirname(folder), slug)
        await renamePatiently(folder, removed)
        await rm(removed, { recursive: true, force: true })
      }
      await locations.forgetLeftover(slug, folder)
    }
    catch (error) {
      log.warn('Workspace moved but the previous location could not be removed', folder, error)
    }
  }

  /** Takes a workspace's folder away as a whole, or fails and leaves it. Its files may take their time after that. */
  async function removeFolder(slug: string, folder: string): Promise<void> {
    const removed = unfinishedPath(dirname(folder), slug)
    // The slug is free again, so the note goes by the name of the folder. On a full disk the folder is removed without a note.
    const name = basename(removed)
    await locations.noteLeftover(name, removed).catch(error => log.warn('A deletion could not be noted', folder, error))
    try {
      await renamePatiently(folder, removed)
    }
    catch (error) {
      await locations.forgetLeftover(name, removed).catch(() => {})
      throw error
    }
    void removeRemains(name, removed)
  }

  async function removeRemains(name: string, removed: string): Promise<void> {
    try {
      await removeAll(removed)
      await locations.forgetLeftover(name, removed)
    }
    catch (error) {
      log.warn('Files of a deleted workspace stay behind; the next start tries again', removed, error)
    }
  }

  /** After a start: removes what interrupted moves and deletions have left. */
  async function removeLeftovers(): Promise<void> {
    await locations.load()
    await Promise.all(locations.leftoverNames().map(name => name.startsWith('.') ? removeRemains(name, locations.leftoverOf(name)!) : removeLeftover(name)))
  }

  return { relocateWorkspace, removeFolder, removeLeftovers }
}

const unfinishedName = (slug: string) => `.${slug}.vorn-moving-`
/** The next move to that folder clears away what lies there. */
export const unfinishedPath = (parent: string, slug: string) => join(parent, unfinishedName(slug) + randomUUID())

export async function removeUnfinished(parent: string, slug: string): Promise<void> {
  const names = (await readdir(parent)).filter(name => name.startsWith(unfinishedName(slug)))
  await Promise.all(names.map(name => rm(join(parent, name), { recursive: true, force: true })))
}
