import type { FollowedList, SourceChange } from './changedSources.ts'
import type { createComposeTimers } from './composeTimers.ts'
import type { ChangeNote } from './tellChanges.ts'
import type { createWatchRequests } from './watchRequests.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError, logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { useNotificationLogger } from '#ui/data/notifications/notificationLogger.ts'
import { needsProcessing } from '../records/indexState.ts'
import { nameOfItem } from '../records/processingErrors.ts'
import { removeStackItems } from '../store/itemActions.ts'
import { useKnowledgeStackV2Store } from '../store/knowledgeStacksStore.ts'
import { useKnowledgeStackV2ProcessingStore } from '../store/processingStore.ts'
import { findSourceChange, followedItemsOf, isFollowing } from './changedSources.ts'
import { FILE_RETURN_DELAY } from './composeSchedule.ts'
import { tellChanges } from './tellChanges.ts'

interface Surroundings {
  isInWorkspace: () => boolean
  queueCompose: ReturnType<typeof createComposeTimers>['queueCompose']
  requests: ReturnType<typeof createWatchRequests>
}

/** What a change of a source leads to: it is marked, composed and told. */
export function createChangeNotes({ isInWorkspace, queueCompose, requests }: Surroundings) {
  const desktop = requireDesktopApi()
  const store = useKnowledgeStackV2Store()
  const processing = useKnowledgeStackV2ProcessingStore()

  const findItem = (stackId: string, list: FollowedList, itemId: string) => {
    const stack = store.knowledgeStacksById.get(stackId)
    const item = stack && isFollowing(stack) ? followedItemsOf(stack, list).find(({ id }) => id === itemId) : undefined
    return stack && item && isInWorkspace() ? { stack, item } : undefined
  }

  /** What the first look at a stack has found until now. It is told all at once, since it may be very much. */
  const firstNotes = new Map<string, ChangeNote[]>()

  /** Sources that changed while their stack was composed. */
  const deferred = new Set<string>()

  async function noteChange(stackId: string, list: FollowedList, itemId: string, { members, isKnown }: SourceChange = {}): Promise<void> {
    const run = store.whenComposed(stackId)
    if (run) {
      const key = `${stackId} ${itemId}`
      if (deferred.has(key))
        return
      deferred.add(key)
      await run
      deferred.delete(key)
      // Compared again, since the run may have read the source before the change or after.
      return noteIfChanged(stackId, list, itemId)
    }
    const found = findItem(stackId, list, itemId)
    if (!found)
      return
    const { stack, item } = found
    const isNew = !isKnown && (!needsProcessing(item) || item.processingStatus === 'error')
    if (isNew) {
      const marked = await store.markItemForReprocessing({ knowledgeStackId: stackId, itemId, itemType: list })
      if (marked.isErr)
        return logWarn('[ks2] a changed source could not be marked', marked.error)
    }
    const isQueued = (list === 'files' || item.watchMode === 'watchCompose') && queueCompose(stackId)
    const note = { item, isQueued, members }
    const notes = firstNotes.get(stackId)
    if (isNew && notes)
      notes.push(note)
    else if (isNew)
      await tellChanges(stack, [note])
  }

  async function noteIfChanged(stackId: string, list: FollowedList, itemId: string, triesAgain = true): Promise<void> {
    const found = findItem(stackId, list, itemId)
    if (!found)
      return
    // A source that cannot be looked at, such as a folder on a disk that is away, does not stop the others.
    const changed = await Result.from(() => findSourceChange(found.stack, list, found.item))
    processing.noteWhetherAway(itemId, changed.isErr)
    if (changed.isErr)
      logWarn('[ks2] a watched source could not be compared', { knowledgeStackId: stackId, itemId, error: changed.error })
    else if (changed.value && (triesAgain || !changed.value.isKnown))
      await noteChange(stackId, list, itemId, changed.value)
  }

  /** Removes a followed file from its stack when the source was deleted, unless a program is only writing it anew. If its whole folder is gone, its disk is away. */
  async function noteDeletedFile(stackId: string, fileId: string): Promise<void> {
    const watchedItem = findItem(stackId, 'files', fileId)?.item
    if (!watchedItem)
      return
    // The desktop process has ended this watch already.
    requests.forget(stackId, watchedItem)
    await new Promise(resolve => setTimeout(resolve, FILE_RETURN_DELAY))
    const item = findItem(stackId, 'files', fileId)?.item
    if (!item)
      return
    if (!(await desktop.sendAndReceive('knowledgeStackV2:fetchFileInfo', item.path!)).error) {
      requests.update()
      return noteIfChanged(stackId, 'files', fileId)
    }
    if (!await desktop.isDirectory(item.path!.replace(/[\\/][^\\/]*$/, '') || '/'))
      return processing.noteWhetherAway(fileId, true)
    const removed = await removeStackItems(stackId, 'files', [fileId])
    if (removed.isErr)
      return logError('[ks2] sync mode remove failed', removed.error)
    store.applyUpdatedStack(removed.value)
    await useNotificationLogger().exposeInfo({
      message: t('knowledgeStack.watch.removed', { name: nameOfItem(item), stack: removed.value.title }),
      metadata: { knowledgeStackId: stackId, fileId },
    })
  }

  /** Answers what `look` finds in a stack, which is then told by nobody else. */
  async function collectNotes(stackId: string, look: () => Promise<void>): Promise<ChangeNote[]> {
    const notes: ChangeNote[] = []
    firstNotes.set(stackId, notes)
    await look()
    firstNotes.delete(stackId)
    return notes
  }

  return { findItem, noteChange, noteIfChanged, noteDeletedFile, collectNotes }
}
