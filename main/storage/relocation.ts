import type { WorkspaceLocationInfo } from '#shared/channels/workspaceStorage.ts'
import type { DatabaseConnections } from './databaseConnections.ts'
import type { WorkspaceLocations } from './workspaceLocations.ts'
import { randomUUID } from 'node:crypto'
import { access, constants, cp, mkdir, readdir, rename, rm, stat } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { isSoundDatabase } from './databaseConnections.ts'
import { DATABASE_FILE_NAME, holdsWorkspace } from './storageFiles.ts'
import { normalizeWorkspaceSlug } from './storagePaths.ts'
import { validateCustomParentPath } from './workspaceLocations.ts'

interface RelocationOptions {
  locations: WorkspaceLocations
  connections: DatabaseConnections
  log: { warn: (...args: unknown[]) => void }
}

/** Moves a workspace's folder: copy beside the target, verify, rename, record, and only then remove the old one. */
export function createRelocation({ locations, connections, log }: RelocationOptions) {
  return async function relocateWorkspace({ slug: slugArgument, parentPath }: { slug: string, parentPath: string }): Promise<WorkspaceLocationInfo> {
    const slug = normalizeWorkspaceSlug(slugArgument)
    return locations.withLock([slug], async () => {
      const parent = validateCustomParentPath(parentPath)
      const current = locations.folderOf(slug)
      const destination = join(parent, slug)
      if (resolve(current) === resolve(destination))
        return locations.info(slug)
      if (!await holdsWorkspace(current))
        throw new Error('Workspace database was not found at the current location')
      if (await stat(destination).then(() => true, () => false))
        throw new Error(`Workspace destination already exists: ${destination}`)
      await mkdir(parent, { recursive: true })
      await access(parent, constants.R_OK | constants.W_OK)
      connections.closeBelow(`workspaces/${slug}`)

      const stagingName = `.${slug}.vorn-moving-`
      await removeLeftovers(parent, stagingName)
      await copyVerified(current, destination, join(parent, stagingName + randomUUID()))
      try {
        await locations.set(slug, parent)
      }
      catch (error) {
        await rm(destination, { recursive: true, force: true }).catch(() => {})
        throw error
      }
      await rm(current, { recursive: true }).catch(error =>
        log.warn('Workspace moved but the previous location could not be removed', current, error))
      return locations.info(slug)
    })
  }
}

/** What a move that was cut off by the end of the process has left behind. */
async function removeLeftovers(parent: string, stagingName: string): Promise<void> {
  const leftovers = (await readdir(parent)).filter(name => name.startsWith(stagingName))
  await Promise.all(leftovers.map(name => rm(join(parent, name), { recursive: true, force: true })))
}

async function copyVerified(source: string, destination: string, staging: string): Promise<void> {
  try {
    await cp(source, staging, { recursive: true, force: false, errorOnExist: true })
    if (!isSoundDatabase(join(staging, DATABASE_FILE_NAME)))
      throw new Error('Workspace database verification failed')
    await rename(staging, destination)
  }
  catch (error) {
    await rm(staging, { recursive: true, force: true }).catch(() => {})
    throw error
  }
}
