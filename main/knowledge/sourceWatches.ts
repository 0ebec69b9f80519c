import type { FSWatcher } from 'chokidar'
import type { Stats } from 'node:fs'
import type { ThreadSurroundings } from '#main/threads/threadService.ts'
import type { WatchOutcome } from '#shared/channels/knowledgeSources.ts'
import { stat } from 'node:fs/promises'
import { dirname, relative, sep } from 'node:path'
import { watch } from 'chokidar'
import { createIgnore, isOwnData } from './ignoreRules.ts'

/** A file that is still being written is reported once, when it has kept its size for a while. */
const OPTIONS = { persistent: true, ignoreInitial: true, ignorePermissionErrors: true, awaitWriteFinish: { stabilityThreshold: 1000, pollInterval: 100 } }

const RETURN_CHECK_MS = 5000

const CHANGES = { add: 'added', change: 'changed', unlink: 'deleted' } as const

interface Watched { stackId: string, kind: 'file' | 'folder', watcher?: FSWatcher, returnCheck?: NodeJS.Timeout }

const questions = new Map<string, Promise<number | undefined>>()

/** The device on which a folder lies. It is another one, or none, while the folder's disk is away. Asked once at a time: a silent drive holds each question until it answers. */
function deviceOf(folder: string): Promise<number | undefined> {
  const asked = questions.get(folder) ?? stat(folder).then(({ dev }) => dev, () => undefined).finally(() => questions.delete(folder))
  questions.set(folder, asked)
  return asked
}

export type SourceSurroundings = ThreadSurroundings<{ userDataPath: string }>

/** Tells the page when a stack's source changes. */
export function createSourceWatches({ settings: { userDataPath }, log, notifyToWindow }: SourceSurroundings) {
  const watchers = new Map<string, Watched>()
  const keyOf = (kind: 'file' | 'folder', stackId: string, id: string) => JSON.stringify([kind, stackId, id])

  async function stop(key: string): Promise<void> {
    const watched = watchers.get(key)
    watchers.delete(key)
    clearInterval(watched?.returnCheck)
    await watched?.watcher?.close()
  }

  async function start(kind: 'file' | 'folder', stackId: string, id: string, folder: string, open: (device?: number) => FSWatcher): Promise<WatchOutcome> {
    const key = keyOf(kind, stackId, id)
    try {
      // While the earlier watch ends, another start may set a new one.
      while (watchers.has(key))
        await stop(key)
      const watched: Watched = { stackId, kind }
      watchers.set(key, watched)
      // Not awaited, since the drive may be silent. Until it answers, nothing else is asked of it.
      void deviceOf(folder).then((device) => {
        if (watchers.get(key) === watched)
          watched.watcher = open(device)
      }).catch(error => log.error('Failed to watch a source:', error))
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

  /** Waits for a disk that is away: the watch has ended with it, and has to be started anew. */
  function awaitReturn(key: string, folder: string, awayDevice: number | undefined, comeBack: () => void): void {
    const watched = watchers.get(key)
    if (!watched || watched.returnCheck)
      return
    watched.returnCheck = setInterval(async () => {
      if ([undefined, awayDevice].includes(await deviceOf(folder)) || watchers.get(key) !== watched)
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
      const begin = () => start('file', knowledgeStackId, fileId, folder, (device) => {
        void stat(path).catch(() => followReturn(device))
        const watcher = watch(path, OPTIONS)
        return watcher
          .on('change', () => tell('changed'))
          .on('unlink', async () => {
            const current = await deviceOf(folder)
            if (watcher.closed)
              return
            if (device !== undefined && current !== device)
              return followReturn(current)
            tell('deleted')
            void stop(key)
          })
          .on('error', error => notifyToWindow('knowledgeStackV2:fileWatchError', { knowledgeStackId, fileId, error: (error as Error).message }))
      })

      return begin()
    },

    async startFolder(knowledgeStackId: string, folderId: string, folder: string, rules?: string): Promise<WatchOutcome> {
      const tell = (filePath: string, changeType: 'added' | 'changed' | 'deleted') =>
        notifyToWindow('knowledgeStackV2:folderChanged', { knowledgeStackId, folderId, filePath, changeType })
      const isIgnored = createIgnore(rules)
      // The watcher asks once without `facts`, and again when it has them.
      const ignored = (path: string, facts?: Stats) => {
        const below = relative(folder, path).split(sep).join('/')
        // When the folder goes away, the watcher also asks about its parent folder.
        // Composing reads no links, and one may lead to the whole disk. The followed folder may be a link itself.
        return below !== '' && !/^\.\.(?:\/|$)/.test(below)
          && (facts?.isSymbolicLink() || isIgnored(below, facts?.isDirectory() ?? false) || isOwnData(path, userDataPath))
      }
      const followReturn = (awayDevice?: number) =>
        awaitReturn(keyOf('folder', knowledgeStackId, folderId), folder, awayDevice, () => void begin().then(() => tell(folder, 'added')))
      const begin = () => start('folder', knowledgeStackId, folderId, folder, (device) => {
        if (device === undefined)
          followReturn()
        const watcher = watch(folder, { ...OPTIONS, ignored })
        for (const event of ['add', 'change', 'unlink'] as const) {
          watcher.on(event, async (path) => {
            const current = await deviceOf(folder)
            if (watcher.closed)
              return
            if (device !== undefined && current !== undefined && current !== device)
              return followReturn(current)
            tell(path, CHANGES[event])
          })
        }
        return watcher
          .on('unlinkDir', path => path === folder && followReturn())
          .on('error', error => notifyToWindow('knowledgeStackV2:folderWatchError', { knowledgeStackId, folderId, error: (error as Error).message }))
      })

      return begin()
    },

    stopFile: (stackId: string, fileId: string) => stop(keyOf('file', stackId, fileId)),
    stopFolder: (stackId: string, folderId: string) => stop(keyOf('folder', stackId, folderId)),
    stopFiles: (id: string) => stopWhere(({ stackId, kind }) => kind === 'file' && stackId === id),
    stopFolders: (id: string) => stopWhere(({ stackId, kind }) => kind === 'folder' && stackId === id),
    stopAll: () => stopWhere(() => true),
  }
}
