import type { WorkspaceLocationInfo } from '#shared/channels/workspaceStorage.ts'
import { randomUUID } from 'node:crypto'
import { access, constants, mkdir, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { isAbsolute, join, parse, resolve } from 'node:path'
import { normalizeWorkspaceSlug } from './storagePaths.ts'

interface WorkspaceLocation { parentPath: string }

interface WorkspaceLocationsOptions {
  storageRoot: string
  log: { warn: (...args: unknown[]) => void }
}

export type WorkspaceLocations = ReturnType<typeof createWorkspaceLocations>

/** Where each workspace's folder lies: under the storage root, or in a parent folder that the user chose. */
export function createWorkspaceLocations({ storageRoot, log }: WorkspaceLocationsOptions) {
  const defaultParentPath = join(storageRoot, 'workspaces')
  const filePath = join(storageRoot, 'workspace-locations.json')
  const locations = new Map<string, WorkspaceLocation>()
  const locked = new Set<string>()
  let loading: Promise<void> | undefined
  let isLoaded = false

  async function readLocations(): Promise<void> {
    try {
      const stored: unknown = JSON.parse(await readFile(filePath, 'utf8'))
      for (const [slug, location] of Object.entries(stored ?? {})) {
        const parentPath = (location as Partial<WorkspaceLocation> | null)?.parentPath
        if (typeof parentPath === 'string' && isAbsolute(parentPath))
          locations.set(slug, { parentPath })
      }
    }
    catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT')
        log.warn('Failed to load workspace locations', error)
    }
  }

  /** Once, before anything else is asked. */
  const load = () => loading ??= readLocations().then(() => void (isLoaded = true))

  async function persist(): Promise<void> {
    const temporaryPath = `${filePath}.${randomUUID()}.tmp`
    try {
      await mkdir(storageRoot, { recursive: true })
      await writeFile(temporaryPath, JSON.stringify(Object.fromEntries(locations), null, 2))
      await rename(temporaryPath, filePath)
    }
    catch (error) {
      await rm(temporaryPath, { force: true }).catch(() => {})
      throw error
    }
  }

  /** Records a new parent, or none. When it cannot be saved, everything is as it was before. */
  async function set(slug: string, parentPath: string | undefined): Promise<void> {
    const previous = locations.get(slug)
    const apply = (location?: WorkspaceLocation) => location ? locations.set(slug, location) : locations.delete(slug)
    apply(parentPath && resolve(parentPath) !== resolve(defaultParentPath) ? { parentPath } : undefined)
    try {
      await persist()
    }
    catch (error) {
      apply(previous)
      throw error
    }
  }

  const parentOf = (slug: string) => locations.get(slug)?.parentPath ?? defaultParentPath
  const folderOf = (slug: string) => join(parentOf(slug), slug)

  function assertNotLocked(slug: string): void {
    if (locked.has(slug))
      throw new Error('Workspace storage operation is already in progress')
  }

  /** Refuses all other use of these workspaces while the operation runs. */
  async function withLock<T>(slugs: string[], operation: () => Promise<T>): Promise<T> {
    slugs.forEach(assertNotLocked)
    slugs.forEach(slug => locked.add(slug))
    try {
      return await operation()
    }
    finally {
      slugs.forEach(slug => locked.delete(slug))
    }
  }

  async function info(slugArgument: string): Promise<WorkspaceLocationInfo> {
    const slug = normalizeWorkspaceSlug(slugArgument)
    const workspacePath = folderOf(slug)
    const available = await access(workspacePath, constants.R_OK | constants.W_OK).then(() => true, () => false)
    const isCustom = locations.has(slug)
    return { available, configured: isCustom, isCustom, parentPath: parentOf(slug), workspacePath }
  }

  async function configure({ slug: slugArgument, parentPath }: { slug: string, parentPath: string }): Promise<WorkspaceLocationInfo> {
    const slug = normalizeWorkspaceSlug(slugArgument)
    assertNotLocked(slug)
    const parent = validateCustomParentPath(parentPath)
    const folder = join(parent, slug)
    const entries = await readdir(folder).catch((error: NodeJS.ErrnoException) => {
      if (error.code === 'ENOENT')
        return []
      throw error
    })
    if (entries.length > 0)
      throw new Error(`Workspace location already contains data: ${folder}`)
    await set(slug, parent)
    return info(slug)
  }

  async function remove(slugArgument: string): Promise<void> {
    const slug = normalizeWorkspaceSlug(slugArgument)
    assertNotLocked(slug)
    if (locations.has(slug))
      await set(slug, undefined)
  }

  /** Hands a custom location over to the workspace's new slug. */
  async function move(slug: string, newSlug: string): Promise<void> {
    const before = new Map(locations)
    const location = locations.get(slug)
    locations.delete(slug)
    if (location)
      locations.set(newSlug, location)
    try {
      await persist()
    }
    catch (error) {
      locations.clear()
      before.forEach((previous, key) => locations.set(key, previous))
      throw error
    }
  }

  async function clear(): Promise<void> {
    locations.clear()
    await persist()
  }

  return {
    load,
    isLoaded: () => isLoaded,
    set,
    info,
    configure,
    remove,
    move,
    clear,
    folderOf,
    parentOf,
    assertNotLocked,
    withLock,
    isAnyLocked: () => locked.size > 0,
    isCustom: (slug: string) => locations.has(slug),
    customFolders: () => [...locations.keys()].map(slug => ({ slug, folder: folderOf(slug) })),
  }
}

export function validateCustomParentPath(parentPath: string): string {
  if (!isAbsolute(parentPath))
    throw new Error('Workspace location must be an absolute path')
  const normalized = resolve(parentPath)
  if (normalized === parse(normalized).root)
    throw new Error('A filesystem root cannot be used as a workspace location')
  return normalized
}
