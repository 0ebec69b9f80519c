import { tryParseJson } from '#ui/core/json.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { ensureOpfsDirectory, readOpfsDirectory, readOpfsFile, removeOpfsDirectory, removeOpfsEntry, walkOpfsFiles, writeOpfsTextFile } from '../files/opfsFiles.ts'
import { findOpfsFileHandle } from './browserFiles.ts'

interface Move { from: string, to: string }
type MovableFile = FileSystemFileHandle & { move: (folder: FileSystemDirectoryHandle, name: string) => Promise<void> }

const PLAN = 'moves.json'
/** Folders of unfinished work, with the time when it began. */
const UNFINISHED = /^_(?:imported|replaced)_\d+$/
export const newImportFolder = () => `_imported_${Date.now()}`

/** While a page holds this lock, no other page takes unfinished work for left behind. Answers how to release it. */
export async function holdUnfinished(): Promise<() => void> {
  const held = Promise.withResolvers<void>()
  const released = Promise.withResolvers<void>()
  navigator.locks.request(PLAN, { mode: 'shared' }, () => {
    held.resolve()
    return released.promise
  }).catch(held.reject)
  await held.promise
  return released.resolve
}

async function moveFile({ from, to }: Move): Promise<void> {
  const file = await findOpfsFileHandle(from) as MovableFile | null
  if (!file || await findOpfsFileHandle(to))
    return
  const folders = to.split('/')
  const name = folders.pop()!
  await ensureOpfsDirectory(folders.join('/'))
  let folder = await navigator.storage.getDirectory()
  for (const segment of folders)
    folder = await folder.getDirectoryHandle(segment)
  await file.move(folder, name)
}

/** Moves the files. `folders` are those that get empty or begin to fill. Without the plan, the next start would take an empty folder for a workspace, and new files for old ones. */
async function carryOut(moves: Move[], folders: string[]): Promise<void> {
  const done: Move[] = []
  try {
    for (const move of moves) {
      done.unshift(move)
      await moveFile(move)
    }
  }
  catch (error) {
    for (const { from, to } of done)
      await moveFile({ from: to, to: from }).catch(undoError => logWarn('A file could not be put back', to, undoError))
    throw error
  }
  finally {
    await Promise.all(folders.map(removeEmptyFolders))
    await removeOpfsEntry(PLAN)
  }
}

async function removeEmptyFolders(path: string): Promise<void> {
  for (const entry of await readOpfsDirectory(path).catch(() => [])) {
    if (entry.kind === 'directory')
      await removeEmptyFolders(entry.path)
  }
  // The browser refuses to remove a folder that holds something.
  await removeOpfsEntry(path).catch(() => {})
}

const filesBelow = (folder: string) => walkOpfsFiles(folder).catch(() => [])

/**
 * Replaces folders of the browser's storage by others, as a whole or not at all. Folders cannot be renamed
 * there, so each file is, by a plan that is written down before: the next start goes on with it. No room is
 * needed.
 */
export async function replaceBrowserFolders(old: string[], arriving: Move[] = []): Promise<void> {
  const letGo = await holdUnfinished()
  await replace(old, arriving).finally(letGo)
}

async function replace(old: string[], arriving: Move[]): Promise<void> {
  const aside = `_replaced_${Date.now()}`
  const moves: Move[] = []
  for (const folder of old)
    moves.push(...(await filesBelow(folder)).map(from => ({ from, to: `${aside}/${from}` })))
  for (const { from: folder, to } of arriving)
    moves.push(...(await filesBelow(folder)).map(from => ({ from, to: to + from.slice(folder.length) })))
  await writeOpfsTextFile(PLAN, JSON.stringify(moves))
  await carryOut(moves, [...old, ...arriving.flatMap(({ from, to }) => [from, to])])
  await removeOpfsDirectory(aside).catch(error => logWarn('Replaced data could not be removed; the next start tries again', error))
}

/** Finishes what an earlier page could not. Call this before any database is opened. */
export async function finishBrowserMoves(): Promise<void> {
  if (!globalThis.navigator?.storage?.getDirectory || !navigator.locks)
    return
  await navigator.locks.request(PLAN, { ifAvailable: true }, async (lock) => {
    const left = (await readOpfsDirectory('/').catch(() => [])).map(({ name }) => name)
    if (!lock || !left.some(name => name === PLAN || UNFINISHED.test(name)))
      return
    const moves = tryParseJson(await (await readOpfsFile(PLAN))?.text() ?? '') as Move[] | undefined
    if (moves)
      await carryOut(moves, ['workspaces'])
    await Promise.all(left.filter(name => UNFINISHED.test(name)).map(removeOpfsDirectory))
  }).catch(error => logWarn('What an earlier page has left could not be finished', error))
}
