import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { FollowedList, WatchedItem } from './changedSources.ts'
import { promiseTimeout, useDebounceFn, useEventBus, useEventListener } from '@vueuse/core'
import { watch } from 'vue'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { onDeleted } from '#ui/core/deletions.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { getActiveWorkspaceDbHandle } from '#ui/data/database/workspaceDb.ts'
import { useNotificationLogger } from '#ui/data/notifications/notificationLogger.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { needsProcessing } from '../records/indexState.ts'
import { nameOfItem } from '../records/processingErrors.ts'
import { listen } from '../sources/stackFiles.ts'
import { useKnowledgeStackV2Store } from '../store/knowledgeStacksStore.ts'
import { FOLLOWED_LISTS, followedItemsOf, isFollowing } from './changedSources.ts'
import { createChangeNotes } from './changeNotes.ts'
import { FIRST_LOOK_MS, FOLDER_LOOK, scheduleOf } from './composeSchedule.ts'
import { createComposeTimers } from './composeTimers.ts'
import { forgetConversations } from './forgetConversations.ts'
import { forgetMessages } from './forgetMessages.ts'
import { tellChanges } from './tellChanges.ts'
import { createWatchRequests } from './watchRequests.ts'

/** One look at the conversations for all that is written close together. */
const CONVERSATIONS_DELAY = 1000

/** Sources with these statuses were read or tried before. New ones wait for the user's first compose. */
const RETRIED = ['error', 'paused', 'needsReprocessing']

interface LookOptions { stacks?: KnowledgeStackRow[], isMeant?: (item: WatchedItem) => boolean, triesAgain?: boolean }

/** Lets the stacks follow their sources: files, folders and conversations. Answers how to end that, which the program leaves to the page's end: another workspace opens with a new page. */
export async function startBackgroundWatch(): Promise<() => void> {
  const store = useKnowledgeStackV2Store()
  const workspaces = useWorkspacesStore()
  const stops: (() => void)[] = []
  let isOn = true

  await workspaces.ensureLoaded()
  const { dbPath } = getActiveWorkspaceDbHandle()
  /** Another workspace may hold a stack of the same id. After a switch that failed, this one is open again. */
  const isInWorkspace = () => isOn && !workspaces.workspaceDbTransitionInProgress && getActiveWorkspaceDbHandle().dbPath === dbPath

  const followingStacks = () => [...store.knowledgeStacksById.values()].filter(isFollowing)
  const { queueCompose, queueWaiting, stop: stopTimers } = createComposeTimers(isInWorkspace)
  const requests = createWatchRequests(followingStacks)
  stops.push(stopTimers, requests.stop)
  const { findItem, noteChange, noteIfChanged, noteDeletedFile, collectNotes } = createChangeNotes({ isInWorkspace, queueCompose, requests })

  function tellWatchError(knowledgeStackId: string, list: FollowedList, itemId: string, error: string): Promise<void> {
    const name = nameOfItem(findItem(knowledgeStackId, list, itemId)?.item ?? { id: itemId, processingStatus: 'error' })
    logError('[ks2] watch error', { knowledgeStackId, itemId, error })
    return useNotificationLogger().exposeError({
      message: t(list === 'files' ? 'knowledgeStack.watch.fileFailed' : 'knowledgeStack.watch.folderFailed', { name }),
      metadata: { knowledgeStackId, itemId, error },
    })
  }

  /** What is queued already need not be compared, unless it failed: a new file beside an unreadable one is news. */
  function lookAtFolder(stackId: string, folderId: string): Promise<void> {
    const item = findItem(stackId, 'folders', folderId)?.item
    return item && needsProcessing(item) && item.processingStatus !== 'error'
      ? noteChange(stackId, 'folders', folderId)
      : noteIfChanged(stackId, 'folders', folderId)
  }
  const folderLooks = new Map<string, () => unknown>()
  stops.push(
    listen('knowledgeStackV2:fileChanged', ({ knowledgeStackId, fileId, changeType }) => {
      if (changeType === 'deleted')
        return noteDeletedFile(knowledgeStackId, fileId)
      // Compared first when its disk comes back: most files are as they were.
      return changeType === 'returned' ? noteIfChanged(knowledgeStackId, 'files', fileId) : noteChange(knowledgeStackId, 'files', fileId)
    }),
    listen('knowledgeStackV2:folderChanged', ({ knowledgeStackId, folderId }) => {
      const key = `${knowledgeStackId} ${folderId}`
      const look = folderLooks.get(key) ?? useDebounceFn(() => lookAtFolder(knowledgeStackId, folderId), FOLDER_LOOK.delay, { maxWait: FOLDER_LOOK.maxWait })
      folderLooks.set(key, look)
      return look()
    }),
    listen('knowledgeStackV2:fileWatchError', ({ knowledgeStackId, fileId, error }) => tellWatchError(knowledgeStackId, 'files', fileId, error)),
    listen('knowledgeStackV2:folderWatchError', ({ knowledgeStackId, folderId, error }) => tellWatchError(knowledgeStackId, 'folders', folderId, error)),
  )

  /** Looks for changes in all followed sources of these kinds, and tries again what has failed. */
  async function lookForChanges(
    lists: readonly FollowedList[],
    { stacks = followingStacks(), isMeant = () => true, triesAgain = true }: LookOptions = {},
  ): Promise<void> {
    for (const stack of stacks) {
      for (const list of lists) {
        for (const item of followedItemsOf(stack, list).filter(isMeant))
          await noteIfChanged(stack.id, list, item.id, triesAgain)
      }
    }
  }

  // These events also come when a message is folded or a model chosen, so the sources are compared. A project gets no event for the conversations in it, so theirs count. What has failed is not tried again: with a wrong key, each message would cost several requests in vain.
  const lookAtConversations = useDebounceFn(() => lookForChanges(['conversations', 'conversationProjects'], { triesAgain: false }), CONVERSATIONS_DELAY)
  stops.push(
    useEventBus(BUS_MESSAGES.CONVERSATION_UPDATED).on(() => void lookAtConversations()),
    useEventBus(BUS_MESSAGES.CONVERSATION_PROJECT_UPDATED).on(() => void lookAtConversations()),
    ...(['message', 'split'] as const).map(kind => onDeleted(kind, (_, rows) => {
      void lookAtConversations()
      void forgetMessages(rows)
    })),
    onDeleted('conversation', forgetConversations),
  )

  await store.load()
  stops.push(watch(() => [store.knowledgeStacksById, store.folders], requests.update, { immediate: true }))
  // A stack may have missed changes while it was archived, and a source while it was locked or not followed.
  stops.push(watch(followingStacks, (now, before) => {
    const known = new Map(before.map(stack => [stack.id, stack]))
    void lookForChanges(FOLLOWED_LISTS, { stacks: now.filter(({ id }) => !known.has(id)) })
    for (const stack of now) {
      const earlier = known.get(stack.id)
      if (!earlier || earlier === stack)
        continue
      if (scheduleOf(earlier) !== scheduleOf(stack))
        queueWaiting(stack)
      const followed = new Set(FOLLOWED_LISTS.flatMap(list => followedItemsOf(earlier, list).map(({ id }) => id)))
      void lookForChanges(FOLLOWED_LISTS, { stacks: [stack], isMeant: item => !followed.has(item.id) && !needsProcessing(item) })
    }
  }))

  // Sources that failed without a network are tried again.
  stops.push(useEventListener(window, 'online', async () => {
    for (const stack of followingStacks()) {
      for (const list of FOLLOWED_LISTS) {
        for (const { id } of followedItemsOf(stack, list).filter(({ processingStatus }) => RETRIED.includes(processingStatus)))
          await noteChange(stack.id, list, id, { isKnown: true })
      }
    }
  }))

  /** Finds what has changed in a stack while the program did not run, and composes what had waited for it. */
  async function catchUp(stackId: string): Promise<void> {
    const notes = await collectNotes(stackId, () => lookForChanges(FOLLOWED_LISTS, { stacks: followingStacks().filter(({ id }) => id === stackId) }))
    const stack = followingStacks().find(({ id }) => id === stackId)
    if (stack && notes.length > 0)
      await tellChanges(stack, notes)
    if (stack)
      queueWaiting(stack)
  }
  // Not all at once: the lists of many large folders would fill the memory.
  for (const { id } of followingStacks())
    await Promise.race([catchUp(id), promiseTimeout(FIRST_LOOK_MS)])

  return () => {
    isOn = false
    stops.forEach(stop => stop())
  }
}
