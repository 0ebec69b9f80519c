import type { Databases } from './databases.ts'
import type { WorkspaceLocations } from './workspaceLocations.ts'
import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, readFile, rm, rmdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { removeAll, renamePatiently } from '#main/shell/system/files.ts'
import { unfinishedPath } from './relocation.ts'
import { assertAnswers } from './silentDisks.ts'
import { holdsWorkspace } from './storageFiles.ts'

export interface Move { from: string, to: string }

/** A whole workspace that waits on the disk where it is to be. */
export interface IncomingWorkspace {
  slug: string
  folder: string
  /** A folder of the user's choice. */
  parentPath?: string
  /** What other areas keep of the workspace: where it waits, and where they look for it. */
  elsewhere: Move[]
}

interface Plan {
  moves: Move[]
  locations: Record<string, string>
  /** The old folders that the moves put aside. */
  remains: string[]
  /** No new workspaces come, and what other areas keep is deleted, too. */
  isClearing?: boolean
}

interface ReplacementOptions {
  storageRoot: string
  locations: WorkspaceLocations
  databases: Databases
  /** Ends all that is open in a workspace's folder. */
  closeWorkspace: (slug: string) => Promise<void>
  /** Deletes what belongs to a workspace outside its folder. */
  forgetWorkspace: (slug: string) => Promise<unknown>
  /** Clears what other areas keep for all workspaces. Answers why something stays. */
  clearAreas: () => Promise<string[]>
  log: { error: (...args: unknown[]) => void, warn: (...args: unknown[]) => void }
}

/**
 * Puts new workspaces, or none, in the place of all that exist. Everything is only renamed, by a plan that is
 * written down first: a start after the process was killed goes on with it, and a failure takes it all back.
 */
export function createReplacement({ storageRoot, locations, databases, closeWorkspace, forgetWorkspace, clearAreas, log }: ReplacementOptions) {
  const workspaces = join(storageRoot, 'workspaces')
  const planPath = join(storageRoot, 'replacement.json')
  const donePath = join(storageRoot, 'replacement-done.json')
  /** There from the moment when the workspaces are gone until the areas are cleared. */
  const clearingPath = join(storageRoot, 'clearing')

  async function makePlan(incoming: IncomingWorkspace[]): Promise<Plan> {
    // A place on the folder's own disk, since a rename reaches no other.
    const aside = (folder: string) => join(dirname(folder), `.replaced-${randomUUID()}`)
    const moves = [{ from: workspaces, to: aside(workspaces) }]
    for (const { slug, folder } of locations.customFolders()) {
      // A folder of the user's own choice is only removed when it holds a workspace. What lies on a disk that is away stays there.
      if (await holdsWorkspace(folder))
        moves.push({ from: folder, to: unfinishedPath(dirname(folder), slug) })
    }
    // Where an archive has nothing of other areas, their files stay. Shared files are listed once: else a start that goes on with the plan would take the new ones for the old.
    const arriving = [...new Map(incoming.flatMap(({ elsewhere }) => elsewhere).map(move => [move.to, move])).values()]
    moves.push(...arriving.filter(({ to }) => existsSync(to)).map(({ to }) => ({ from: to, to: aside(to) })))
    const remains = moves.map(({ to }) => to)
    moves.push(...arriving)
    for (const { slug, folder, parentPath } of incoming) {
      const to = join(parentPath ?? workspaces, slug)
      if (parentPath)
        await rmdir(to).catch(() => {})
      if (parentPath && existsSync(to) && !moves.some(({ from }) => from === to))
        throw new Error(`Workspace destination already exists: ${to}`)
      moves.push({ from: folder, to })
    }
    const kept = incoming.flatMap(({ slug, parentPath }) => parentPath ? [[slug, parentPath]] : [])
    return { moves, locations: Object.fromEntries(kept) as Record<string, string>, remains, isClearing: incoming.length === 0 }
  }

  async function carryOut({ moves, locations: kept, remains, isClearing }: Plan): Promise<string[]> {
    const done: Plan['moves'] = []
    try {
      for (const move of moves) {
        done.unshift(move)
        if (existsSync(move.to) || !existsSync(move.from))
          continue
        await mkdir(dirname(move.to), { recursive: true, mode: 0o700 })
        await renamePatiently(move.from, move.to)
      }
      await locations.replaceAll(kept)
    }
    catch (error) {
      for (const { from, to } of done.filter(({ to }) => existsSync(to))) {
        await rmdir(from).catch(() => {})
        await renamePatiently(to, from).catch(undoError => log.error('A workspace could not be put back', to, undoError))
      }
      await rm(planPath, { force: true })
      throw error
    }
    // On a full disk, clearing goes on without the note.
    if (isClearing)
      await writeFile(clearingPath, '', { flush: true }).catch(error => log.warn('A clearing could not be noted', error))
    // The plan's new name says that the old folders may be deleted: without it the next start would move the new ones aside. A rename needs no room on the disk.
    const isNoted = await renamePatiently(planPath, donePath).then(() => true, (error: NodeJS.ErrnoException) => error.code === 'ENOENT')
    return isNoted ? removeRemains(remains) : []
  }

  async function removeRemains(remains: string[]): Promise<string[]> {
    try {
      // A start waits for this function, so a silent disk may not hold it up.
      await Promise.all(remains.map(folder => assertAnswers(dirname(folder))))
      await removeAll(...remains)
      await rm(donePath, { force: true })
      return []
    }
    catch (error) {
      log.warn('Replaced data could not be removed; the next start tries again', error)
      return [(error as Error).message]
    }
  }

  /** Answers why something of the old workspaces stays. */
  async function replaceAll(incoming: IncomingWorkspace[]): Promise<string[]> {
    if (locations.isAnyLocked())
      throw new Error('A workspace storage operation is already in progress')
    const old = (await locations.allFolders()).map(({ slug }) => slug)
    const arriving = incoming.map(({ slug }) => slug)
    const remains = await locations.withLock([...new Set([...old, ...arriving])], async () => {
      await Promise.all(old.map(closeWorkspace))
      await databases.closeBelow('workspaces')
      return replaceFolders(incoming)
    })
    for (const slug of old) {
      if (!arriving.includes(slug))
        await forgetWorkspace(slug)
    }
    return remains
  }

  async function replaceFolders(incoming: IncomingWorkspace[]): Promise<string[]> {
    const plan = await makePlan(incoming)
    const unfinished = `${planPath}.tmp`
    try {
      await mkdir(storageRoot, { recursive: true })
      await writeFile(unfinished, JSON.stringify(plan), { flush: true })
      await renamePatiently(unfinished, planPath)
    }
    catch (error) {
      await rm(unfinished, { force: true }).catch(() => {})
      // Clearing goes on without a stored plan: users clear when the disk is full.
      if (incoming.length > 0)
        throw error
    }
    return carryOut(plan)
  }

  async function clearElsewhere(): Promise<string[]> {
    const remains = await clearAreas()
    // If the note stayed, each later start would delete what the user has made since.
    await rm(clearingPath, { force: true })
    return remains
  }

  /** The workspaces go first: if that fails, everything is still there. */
  async function clearAll(): Promise<string[]> {
    return [...await replaceAll([]), ...await clearElsewhere()]
  }

  /** Call this after a start, once the areas can work. */
  async function finishClearing(): Promise<void> {
    if (existsSync(clearingPath))
      await clearElsewhere()
  }

  async function readPlan(path: string): Promise<Plan | undefined> {
    return readFile(path, 'utf8').then(text => JSON.parse(text) as Plan, (error: NodeJS.ErrnoException) => {
      if (error.code !== 'ENOENT')
        log.error('An interrupted restore cannot be read', path, error)
      return undefined
    })
  }

  /** Call this after a start, before anything is opened. */
  async function finish(): Promise<void> {
    const done = await readPlan(donePath)
    if (done)
      await removeRemains(done.remains)
    const plan = await readPlan(planPath)
    if (!plan)
      return
    log.warn('Going on with a restore that was interrupted')
    await carryOut(plan).catch(error => log.error('The interrupted restore was taken back', error))
  }

  return { replaceAll, clearAll, finish, finishClearing }
}
