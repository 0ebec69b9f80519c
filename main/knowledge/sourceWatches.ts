import type { FSWatcher } from 'chokidar'
import type { Stats } from 'node:fs'
import type { WatchOutcome } from '#shared/channels/knowledgeSources.ts'
import type { NotifyToWindow } from '../shell/channelRegistry.ts'
import type { ThreadLog } from '../threads/threadService.ts'
import { existsSync, statSync } from 'node:fs'
import { dirname, relative, sep } from 'node:path'
import { watch } from 'chokidar'
import { createIgnore } from './ignoreRules.ts'

/** A file that is still being written is reported once, when it has kept its size for a while. */
const OPTIONS = { persistent: true, ignoreInitial: true, awaitWriteFinish: { stabilityThreshold: 1000, pollInterval: 100 } }

const RETURN_CHECK_MS = 5000

const CHANGES = { add: 'added', change: 'changed', unlink: 'deleted' } as const

/** Once a disk is away, its place lies on another device, or there is none. */
function deviceOf(folder: string): number | undefined {
  try {
    return statSync(folder).dev
  }
  catch {
    return undefined
  }
}

/** Tells the page when a stack's source changes. */
export function createSourceWatches({ log, notifyToWindow }: { log: ThreadLog, notifyToWindow: NotifyToWindow }) {
  const watchers = new Map<string, { stackId: string, kind: 'file' | 'folder', watcher: FSWatcher, returnCheck?: NodeJS.Timeout }>()
  const keyOf = (kind: 'file' | 'folder', stackId: string, id: string) => JSON.stringify([kind, stackId, id])

  async function stop(key: string): Promise<void> {
    const watched = watchers.get(key)
    watchers.delete(key)
    clearInterval(watched?.returnCheck)
    await watched?.watcher.close()
  }

  async function start(kind: 'file' | 'folder', stackId: string, id: string, open: () => FSWatcher): Promise<WatchOutcome> {
    const key = keyOf(kind, stackId, id)
    try {
      // Another start may have come first while the earlier watch ended.
      while (watchers.has(key))
        await stop(key)
      watchers.set(key, { stackId, kind, watcher: open() })
      return { success: true }
    }
    catch (error) {
      log.error('Failed to watch a source:', error)
      return { success: false, error: (error as Error).message }
    }
  }

  const stopWhere = async (matches: (watched: { stackId: string, kind: string }) => boolean) => {
    await Promise.all([...watchers].filter(([, watched]) => matches(watched)).map(([key]) => stop(key)))
  }

  /** A disk may be away for a while, and its watch ends with it. */
  function awaitReturn(key: string, folder: string, awayDevice: number | undefined, comeBack: () => void): void {
    const watched = watchers.get(key)
    if (!watched || watched.returnCheck)
      return
    watched.returnCheck = setInterval(() => {
      if ([undefined, awayDevice].includes(deviceOf(folder)))
        return
      clearInterval(watched.returnCheck)
      comeBack()
    }, RETURN_CHECK_MS)
  }

  return {
    async startFile(knowledgeStackId: string, fileId: string, path: string): Promise<WatchOutcome> {
      const key = keyOf('file', knowledgeStackId, fileId)
      const folder = dirname(path)
      const tell = (changeType: 'changed' | 'deleted' | 'returned') => notifyToWindow('knowledgeStackV2:fileChanged', { knowledgeStackId, fileId, changeType })
      const followReturn = (awayDevice?: number) => awaitReturn(key, folder, awayDevice, () => void begin().then(() => tell('returned')))
      const begin = () => start('file', knowledgeStackId, fileId, () => {
        const device = deviceOf(folder)
        return watch(path, OPTIONS)
          .on('change', () => tell('changed'))
          .on('unlink', () => {
            const current = deviceOf(folder)
            if (device !== undefined && current !== device)
              return followReturn(current)
            tell('deleted')
            void stop(key)
          })
          .on('error', error => notifyToWindow('knowledgeStackV2:fileWatchError', { knowledgeStackId, fileId, error: (error as Error).message }))
      })

      const outcome = await begin()
      if (!existsSync(path))
        followReturn(deviceOf(folder))
      return outcome
    },

    async startFolder(knowledgeStackId: string, folderId: string, folder: string, rules?: string): Promise<WatchOutcome> {
      const tell = (filePath: string, changeType: 'added' | 'changed' | 'deleted') => notifyToWindow('knowledgeStackV2:folderChanged', { knowledgeStackId, folderId, filePath, changeType })
      const isIgnored = createIgnore(rules)
      // Asked once before it is known what the path is, and again after.
      const ignored = (path: string, facts?: Stats) => {
        const below = relative(folder, path).split(sep).join('/')
        // When the folder goes away, the one that holds it is asked about, too.
        return below !== '' && !/^\.\.(?:\/|$)/.test(below) && isIgnored(below, facts?.isDirectory() ?? false)
      }
      const followReturn = (awayDevice?: number) => awaitReturn(keyOf('folder', knowledgeStackId, folderId), folder, awayDevice, () => void begin().then(() => tell(folder, 'added')))
      const begin = () => start('folder', knowledgeStackId, folderId, () => {
        const device = deviceOf(folder)
        const watcher = watch(folder, { ...OPTIONS, ignored })
        for (const event of ['add', 'change', 'unlink'] as const) {
          watcher.on(event, (path) => {
            const current = deviceOf(folder)
            if (device !== undefined && current !== undefined && current !== device)
              return followReturn(current)
            tell(path, CHANGES[event])
          })
        }
        return watcher
          .on('unlinkDir', path => path === folder && followReturn())
          .on('error', error => notifyToWindow('knowledgeStackV2:folderWatchError', { knowledgeStackId, folderId, error: (error as Error).message }))
      })

      const outcome = await begin()
      if (!existsSync(folder))
        followReturn()
      return outcome
    },

    stopFile: (stackId: string, fileId: string) => stop(keyOf('file', stackId, fileId)),
    stopFolder: (stackId: string, folderId: string) => stop(keyOf('folder', stackId, folderId)),
    stopFiles: (id: string) => stopWhere(({ stackId, kind }) => kind === 'file' && stackId === id),
    stopFolders: (id: string) => stopWhere(({ stackId, kind }) => kind === 'folder' && stackId === id),
    stopAll: () => stopWhere(() => true),
  }
}
