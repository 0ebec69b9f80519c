/*
 * Keeps the desktop process's file and folder watches in step with the stacks that are followed.
 * Each run builds a map of wanted watches, ends those no longer wanted, then begins the missing
 * ones. Both maps share one kind of key, so comparing keys is enough to find the difference.
 */
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { WatchedItem } from './changedSources.ts'
import { createOrder } from '#shared/createOrder.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { Result } from '#ui/core/result.ts'
import { findIgnoreRules } from '../sources/folderFiles.ts'
import { followedItemsOf } from './changedSources.ts'

/**
 * Ignore rules belong to the key, so a folder whose rules change counts as a new watch: the old
 * one ends and another begins.
 */
const keyOf = (stackId: string, { id, path }: WatchedItem, rules = '') => [stackId, id, path, rules].join('\n')

/** Tells the desktop process which files and folders to watch. */
export function createWatchRequests(followingStacks: () => KnowledgeStackRow[]) {
  const desktop = requireDesktopApi()
  /** What the desktop process watches now, with how to end it. */
  const watched = new Map<string, () => Promise<unknown>>()
  const inOrder = createOrder()
  let isOn = true

  async function followStacks(): Promise<void> {
    const wanted = new Map<string, () => Promise<() => Promise<unknown>>>()
    for (const stack of followingStacks()) {
      const knowledgeStackId = stack.id
      for (const file of followedItemsOf(stack, 'files')) {
        wanted.set(keyOf(knowledgeStackId, file), async () => {
          await desktop.sendAndReceive('knowledgeStackV2:startFileWatch', { knowledgeStackId, fileId: file.id, filePath: file.path! })
          return () => desktop.sendAndReceive('knowledgeStackV2:stopFileWatch', { knowledgeStackId, fileId: file.id })
        })
      }
      const folders = followedItemsOf(stack, 'folders')
      // Rules are looked up only for a stack that has folders to follow.
      const ignoreRules = folders.length ? await findIgnoreRules(stack.folderId) : ''
      for (const folder of folders) {
        wanted.set(keyOf(knowledgeStackId, folder, ignoreRules), async () => {
          await desktop.sendAndReceive('knowledgeStackV2:startFolderWatch', { knowledgeStackId, folderId: folder.id, folderPath: folder.path!, ignoreRules })
          return () => desktop.sendAndReceive('knowledgeStackV2:stopFolderWatch', { knowledgeStackId, folderId: folder.id })
        })
      }
    }
    // Ending comes before beginning. A stop request names only stack and item, not path or rules,
    // so sent later it would also hit the new watch of the same folder.
    for (const [key, end] of watched) {
      if (!wanted.has(key)) {
        watched.delete(key)
        await end()
      }
    }
    // `isOn` is read again before each begin, since `stop` can run during an await. A begin that
    // rejects leaves no entry, so a later update tries it again.
    for (const [key, begin] of wanted) {
      if (!watched.has(key) && isOn)
        watched.set(key, await begin())
    }
  }

  return {
    /** Begins and ends watches so that they match the stacks as they are now. */
    update: () => void inOrder(() => Result.from(followStacks)),
    /** The desktop process has ended this watch by itself. */
    forget: (stackId: string, item: WatchedItem) => void watched.delete(keyOf(stackId, item)),
    stop(): void {
      isOn = false
      watched.forEach(end => void end())
    },
  }
}
