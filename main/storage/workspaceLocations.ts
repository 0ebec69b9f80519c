import type { WorkspaceLocationInfo } from '#shared/channels/workspaceStorage.ts'
import { randomUUID } from 'node:crypto'
import { existsSync, statSync } from 'node:fs'
import { access, constants, mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { isAbsolute, join, parse, resolve } from 'node:path'
import { pathExists, renamePatiently } from '#main/shell/system/files.ts'
import { DEFAULT_WORKSPACE_SLUG } from '#shared/channels/workspaceStorage.ts'
import { createOrder } from '#shared/createOrder.ts'
import { once } from '#shared/once.ts'
import { assertAnswers, doesAnswer } from './silentDisks.ts'
import { normalizeWorkspaceSlug } from './storagePaths.ts'

interface WorkspaceLocation {
  parentPath: string
  /** The workspace's old slug while its folder is renamed. */
  formerly?: string
}
type StoredLocation = Partial<WorkspaceLocation & { leftover: string, foreign: string }> | null

/** Beside the slugs: the data folder that the file was written for. */
const OWNER = '.dataFolder'

interface WorkspaceLocationsOptions {
  storageRoot: string
  log: { warn: (...args: unknown[]) => void }
}

export type WorkspaceLocations = ReturnType<typeof createWorkspaceLocations>

/** Where each workspace's folder lies: under the storage root, or in a parent folder that the user chose. */
export function createWorkspaceLocations({ storageRoot, log }: WorkspaceLocationsOptions) {
  const defaultParentPath = join(storageRoot, 'workspaces')
  const filePath = join(storageRoot, 'workspace-locations.json')
  /** The last version that was written whole, for a file that the disk or a power cut has damaged. */
  const backupPath = `${filePath}.backup`
  const locations = new Map<string, WorkspaceLocation>()
  /** A workspace's second folder while it moves: the unrecorded new one, then the old one that goes. */
  const leftovers = new Map<string, string>()
  /** Folders that belong to the data of which ours are a copy. */
  const foreign = new Map<string, string>()
  /** Workspaces that this process has placed: their folder is made with the database. */
  const configured = new Set<string>()
  const locked = new Set<string>()
  let isLoaded = false

  /** Whether these data are a copy of another data folder that still exists. The noted places still belong to that one, which may not lose them. */
  function isOther(owner: string): boolean {
    const [theirs, ours] = [owner, storageRoot].map(folder => statSync(folder, { throwIfNoEntry: false }))
    // One folder may have several paths.
    return existsSync(join(owner, 'workspace-locations.json')) && (theirs?.ino !== ours?.ino || theirs?.dev !== ours?.dev)
  }

  async function readFrom(path: string): Promise<void> {
    const { [OWNER]: owner, ...stored } = (JSON.parse(await readFile(path, 'utf8')) ?? {}) as Record<string, StoredLocation | string>
    const isCopy = typeof owner === 'string' && isOther(owner)
    for (const [slug, location] of Object.entries(stored)) {
      const { parentPath, formerly, leftover, foreign: foreignFolder } = location as StoredLocation ?? {}
      if (typeof foreignFolder === 'string')
        foreign.set(slug, foreignFolder)
      if (typeof parentPath === 'string' && isAbsolute(parentPath))
        isCopy ? foreign.set(slug, join(parentPath, slug)) : locations.set(slug, { parentPath, formerly })
      if (typeof leftover === 'string' && isAbsolute(leftover) && !isCopy)
        leftovers.set(slug, leftover)
    }
    settleRenames()
    if (isCopy)
      log.warn(`These data are a copy of those in ${owner}, to which some workspaces still belong:`, [...foreign.values()])
    if (owner !== storageRoot && locations.size + leftovers.size + foreign.size > 0)
      await persist().catch(error => log.warn('Failed to save the workspace locations', error))
  }

  /** After a rename that the end of the process cut off, the folder has one of its two names. */
  function settleRenames(): void {
    for (const [slug, { parentPath, formerly }] of [...locations]) {
      if (formerly && existsSync(join(parentPath, formerly))) {
        locations.delete(slug)
      }
      else if (formerly && existsSync(join(parentPath, slug))) {
        locations.delete(formerly)
        locations.set(slug, { parentPath })
      }
    }
  }

  async function readLocations(): Promise<void> {
    try {
      await readFrom(filePath)
    }
    catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT' && !existsSync(backupPath))
        return
      log.warn('Failed to load workspace locations', error)
      await readFrom(backupPath).catch(backupError => log.warn('Failed to load the backup of the workspace locations', backupError))
    }
  }

  /** Reads the file, once. Call this before all other functions. */
  const load = once(() => readLocations().then(() => void (isLoaded = true)))

  async function replaceFile(path: string, text: string): Promise<void> {
    const temporaryPath = `${path}.${randomUUID()}.tmp`
    try {
      await writeFile(temporaryPath, text, { flush: true })
      await renamePatiently(temporaryPath, path)
    }
    catch (error) {
      await rm(temporaryPath, { force: true }).catch(() => {})
      throw error
    }
  }

  async function persist(): Promise<void> {
    const slugs = new Set([...locations.keys(), ...leftovers.keys(), ...foreign.keys()])
    const places = [...slugs].map(slug => [slug, { ...locations.get(slug), leftover: leftovers.get(slug), foreign: foreign.get(slug) }])
    const text = JSON.stringify({ [OWNER]: storageRoot, ...Object.fromEntries(places) }, null, 2)
    await mkdir(storageRoot, { recursive: true })
    await replaceFile(filePath, text)
    await replaceFile(backupPath, text).catch(error => log.warn('Failed to back up the workspace locations', error))
  }

  const inOrder = createOrder()
  /** Changes are saved one after another, or an older map could be the last one written. */
  const change = (apply: () => void): Promise<void> => inOrder(() => saveChange(apply))

  /** When a change cannot be saved, everything is as it was before. */
  async function saveChange(apply: () => void): Promise<void> {
    const maps: Map<string, unknown>[] = [locations, leftovers, foreign]
    const before = maps.map(map => [...map])
    apply()
    try {
      await persist()
    }
    catch (error) {
      maps.forEach((map, index) => {
        map.clear()
        before[index]!.forEach(([slug, value]) => map.set(slug, value))
      })
      throw error
    }
  }

  function place(slug: string, parentPath: string | undefined): void {
    foreign.delete(slug)
    if (parentPath && resolve(parentPath) !== resolve(defaultParentPath))
      locations.set(slug, { parentPath })
    else
      locations.delete(slug)
  }

  const noteLeftover = (slug: string, folder: string) => change(() => leftovers.set(slug, folder))
  const forgetLeftover = async (slug: string, folder: string) => leftovers.get(slug) === folder ? change(() => leftovers.delete(slug)) : undefined

  /** Records the new folder as the workspace's and the old one as left over, in one step. */
  const moveTo = (slug: string, parentPath: string, oldFolder: string) => change(() => {
    place(slug, parentPath)
    leftovers.set(slug, oldFolder)
  })

  const parentOf = (slug: string) => locations.get(slug)?.parentPath ?? defaultParentPath
  const folderOf = (slug: string) => join(parentOf(slug), slug)

  function assertNotLocked(slug: string): void {
    if (locked.has(slug))
      throw new Error('Workspace storage operation is already in progress')
  }

  /**
   * A folder that is away must not be taken for a new workspace: its data would seem lost, and be hidden behind
   * an empty one. Only the default workspace comes into being by itself.
   */
  function assertAvailable(slug: string): void {
    const folder = folderOf(slug)
    if (existsSync(folder))
      configured.delete(slug)
    else if (foreign.has(slug))
      throw new Error(`Workspace location is unavailable: ${foreign.get(slug)} belongs to the data that these were copied from`)
    else if (slug !== DEFAULT_WORKSPACE_SLUG && !configured.has(slug))
      throw new Error(`Workspace location is unavailable: ${folder}`)
  }

  /** Workspaces that cannot be reached now: their disk is away or silent, or they belong to the data of which ours are a copy. */
  async function findUnavailable(): Promise<{ slug: string, folder: string }[]> {
    const slugs = [...(await allFolders()).map(({ slug }) => slug), ...foreign.keys()]
    const areThere = await Promise.all(slugs.map(async slug => await doesAnswer(folderOf(slug)) && pathExists(folderOf(slug))))
    return slugs.filter((_, index) => !areThere[index]).map(slug => ({ slug, folder: foreign.get(slug) ?? folderOf(slug) }))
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
    const available = await doesAnswer(workspacePath) && await access(workspacePath, constants.R_OK | constants.W_OK).then(() => true, () => false)
    const isCustom = locations.has(slug)
    return { available, configured: isCustom, isCustom, parentPath: parentOf(slug), workspacePath }
  }

  async function configure({ slug: slugArgument, parentPath }: { slug: string, parentPath: string }): Promise<WorkspaceLocationInfo> {
    const slug = normalizeWorkspaceSlug(slugArgument)
    assertNotLocked(slug)
    const parent = validateCustomParentPath(parentPath)
    const folder = join(parent, slug)
    await assertAnswers(folder)
    const entries = await readdir(folder).catch((error: NodeJS.ErrnoException) => {
      if (error.code === 'ENOENT')
        return []
      throw error
    })
    if (entries.length > 0)
      throw new Error(`Workspace location already contains data: ${folder}`)
    await change(() => place(slug, parent))
    configured.add(slug)
    return info(slug)
  }

  async function remove(slugArgument: string): Promise<void> {
    const slug = normalizeWorkspaceSlug(slugArgument)
    assertNotLocked(slug)
    if (locations.has(slug) || foreign.has(slug))
      await change(() => place(slug, undefined))
  }

  /** Call this before the folder is renamed, or nobody would find it if the process ended right then. */
  const beginRename = (slug: string, newSlug: string) => change(() => locations.set(newSlug, { parentPath: parentOf(slug), formerly: slug }))
  const cancelRename = (newSlug: string) => change(() => locations.delete(newSlug))
  /** Hands a custom location over to the workspace's new slug. */
  const finishRename = (slug: string, newSlug: string) => change(() => {
    place(newSlug, locations.get(slug)?.parentPath)
    locations.delete(slug)
  })

  /** Records the places of the workspaces that have replaced all others. */
  async function replaceAll(parentPaths: Record<string, string>): Promise<void> {
    if (locations.size + leftovers.size + foreign.size + Object.keys(parentPaths).length === 0)
      return
    await change(() => {
      locations.clear()
      leftovers.clear()
      foreign.clear()
      Object.entries(parentPaths).forEach(([slug, parentPath]) => place(slug, parentPath))
    })
  }

  /** The folders of all workspaces, also those that the user has put on another disk, behind a link. */
  async function allFolders(): Promise<{ slug: string, folder: string }[]> {
    const entries = await readdir(defaultParentPath, { withFileTypes: true }).catch(() => [])
    const slugs = entries.filter(entry => (entry.isDirectory() || entry.isSymbolicLink()) && /^[\w-]+$/.test(entry.name)).map(({ name }) => name)
    return [...new Set([...slugs, ...locations.keys()])].map(slug => ({ slug, folder: folderOf(slug) }))
  }

  return {
    load,
    isLoaded: () => isLoaded,
    info,
    configure,
    remove,
    beginRename,
    cancelRename,
    finishRename,
    replaceAll,
    folderOf,
    parentOf,
    assertNotLocked,
    assertAvailable,
    /** Whether the workspace lies in a folder of the user's choice, whose disk does not answer. */
    isSilent: async (slug?: string) => slug !== undefined && locations.has(slug) && !await doesAnswer(folderOf(slug)),
    /** Call this before anything that would wait for a silent disk. */
    assertAnswers: async (slug?: string) => slug !== undefined && locations.has(slug) ? assertAnswers(folderOf(slug)) : undefined,
    noteLeftover,
    forgetLeftover,
    moveTo,
    leftoverOf: (slug: string) => leftovers.get(slug),
    leftoverNames: () => [...leftovers.keys()],
    withLock,
    isAnyLocked: () => locked.size > 0,
    isCustom: (slug: string) => locations.has(slug),
    findUnavailable,
    allFolders,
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
