import type { EventChannel, Events } from '#shared/channels/channels.ts'
import type { KnowledgeStackItem, KnowledgeStackWatchMode } from '#ui/data/schema/knowledgeRecords.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { ItemList } from '../records/knowledgeStacks.ts'
import type { WatchComposeSchedule } from './composeSchedule.ts'
import { useEventBus } from '@vueuse/core'
import { watch } from 'vue'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { isRunningAsApp, requireDesktopApi } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError, logWarn } from '#ui/core/log/log.ts'
import { useNotificationLogger } from '#ui/core/log/notificationLogger.ts'
import { Result } from '#ui/core/result.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { needsProcessing } from '../records/indexState.ts'
import { isNextGenKnowledgeStack } from '../records/nextGenMarker.ts'
import { nameOfItem } from '../records/processingErrors.ts'
import { findIgnoreRules, listFolderFileItems, planFolder, readFolderManifest } from '../sources/folderFiles.ts'
import { useKnowledgeStackV2Store } from '../store/knowledgeStacksStore.ts'
import { useKnowledgeStackV2ProcessingStore } from '../store/processingStore.ts'
import { toWatchComposeSchedule, WATCH_COMPOSE_DELAYS } from './composeSchedule.ts'

type WatchedItem = KnowledgeStackItem & { watchMode?: KnowledgeStackWatchMode, path?: string, conversationId?: string, projectId?: string }

const isLocked = ({ processingStatus }: KnowledgeStackItem) => processingStatus === 'lockedTemporary' || processingStatus === 'lockedPermanent'
const isFollowed = (item: WatchedItem) => !item.ignored && !isLocked(item) && (item.watchMode === 'watchReprocess' || item.watchMode === 'watchCompose')

const syncFilesOf = ({ files }: KnowledgeStackRow) => (files ?? []).filter(file => file.loadMode === 'sync' && !file.ignored && !isLocked(file))
const followedFoldersOf = ({ folders }: KnowledgeStackRow) => (folders ?? []).filter(isFollowed)

let stopWatching: (() => void) | undefined

/** Lets the stacks follow their sources: files, folders and conversations. */
export async function startBackgroundWatch(): Promise<void> {
  if (stopWatching || !isRunningAsApp)
    return
  const desktop = requireDesktopApi()
  const store = useKnowledgeStackV2Store()
  const processing = useKnowledgeStackV2ProcessingStore()
  const timers = new Map<string, { timer: ReturnType<typeof setTimeout>, schedule: WatchComposeSchedule }>()
  /** What the desktop process watches now, with how to end it. */
  const watched = new Map<string, () => Promise<unknown>>()
  const stops: (() => void)[] = []
  stopWatching = () => {
    stops.forEach(stop => stop())
    timers.forEach(({ timer }) => clearTimeout(timer))
    watched.forEach(end => void end())
    stopWatching = undefined
  }

  /** Changes that come close together are composed together. */
  function queueCompose(stack: KnowledgeStackRow): boolean {
    const schedule = toWatchComposeSchedule(stack.composeSettings?.advanced?.watchComposeSchedule)
    const delay = WATCH_COMPOSE_DELAYS[schedule]
    const pending = timers.get(stack.id)
    if (pending && delay !== null && schedule !== 'immediate' && pending.schedule === schedule)
      return true
    clearTimeout(pending?.timer)
    timers.delete(stack.id)
    if (delay === null)
      return false
    const timer = setTimeout(async () => {
      timers.delete(stack.id)
      const status = processing.getKnowledgeStackStatus(stack.id)
      if (status === 'processing' || status === 'paused')
        return
      const composed = await store.composeKnowledgeStackV2ById(stack.id)
      if (composed.isErr)
        logWarn('[ks2] background compose failed', { knowledgeStackId: stack.id, schedule, error: composed.error })
    }, delay)
    timers.set(stack.id, { timer, schedule })
    return true
  }

  async function noteChange(stackId: string, list: ItemList, matches: (item: WatchedItem) => boolean, isQuiet = false): Promise<void> {
    const stack = store.knowledgeStacksById.get(stackId)
    const item = ((stack?.[list] ?? []) as WatchedItem[]).find(matches)
    if (!stack || !item || !(list === 'files' ? !item.ignored && !isLocked(item) : isFollowed(item)))
      return
    const isNew = !needsProcessing(item)
    if (isNew) {
      const marked = await store.markItemForReprocessing({ knowledgeStackId: stackId, itemId: item.id, itemType: list })
      if (marked.isErr)
        return logWarn('[ks2] a changed source could not be marked', marked.error)
    }
    const isQueued = (list === 'files' || item.watchMode === 'watchCompose') && queueCompose(stack)
    if (isNew && !isQuiet)
      await useNotificationLogger().exposeInfo({ message: t(isQueued ? 'knowledgeStack.watch.composeQueued' : 'knowledgeStack.watch.marked', { name: nameOfItem(item), stack: stack.title }), metadata: { knowledgeStackId: stackId, itemId: item.id, watchMode: item.watchMode } })
  }

  function listen<C extends EventChannel>(channel: C, hear: (payload: Events[C]) => unknown): void {
    const listener = (_: unknown, payload: Events[C]) => void hear(payload)
    desktop.on(channel, listener)
    stops.push(() => desktop.off(channel, listener))
  }
  listen('knowledgeStackV2:fileChanged', ({ knowledgeStackId, fileId }) => noteChange(knowledgeStackId, 'files', ({ id }) => id === fileId))
  listen('knowledgeStackV2:folderChanged', ({ knowledgeStackId, folderId }) => noteChange(knowledgeStackId, 'folders', ({ id }) => id === folderId))
  listen('knowledgeStackV2:folderWatchError', ({ knowledgeStackId, folderId, error }) => {
    const folder = store.knowledgeStacksById.get(knowledgeStackId)?.folders?.find(({ id }) => id === folderId)
    logError('[ks2] folder watch error', error)
    return useNotificationLogger().exposeError({ message: `Folder watch failed for "${folder ? nameOfItem(folder) : folderId}".`, metadata: { knowledgeStackId, folderId, error } })
  })

  const forAll = (list: ItemList, matches: (item: WatchedItem) => boolean) => Promise.all([...store.knowledgeStacksById.keys()].map(id => noteChange(id, list, matches)))
  stops.push(
    useEventBus(BUS_MESSAGES.CONVERSATION_UPDATED).on(async ({ conversationId, projectId, archivedAt }) => {
      if (archivedAt)
        return
      await forAll('conversations', item => item.conversationId === conversationId)
      if (projectId)
        await forAll('conversationProjects', item => item.projectId === projectId)
    }),
    useEventBus(BUS_MESSAGES.CONVERSATION_PROJECT_UPDATED).on(({ projectId }) => void forAll('conversationProjects', item => item.projectId === projectId)),
  )

  /** Begins and ends watches so that they match the stacks as they are now. */
  async function followStacks(): Promise<void> {
    const wanted = new Map<string, () => Promise<unknown>>()
    for (const stack of store.knowledgeStacksById.values()) {
      if (!isNextGenKnowledgeStack(stack))
        continue
      const knowledgeStackId = stack.id
      for (const { id: fileId, path: filePath } of syncFilesOf(stack))
        wanted.set(`${knowledgeStackId}/${fileId}/${filePath}`, () => desktop.sendAndReceive('knowledgeStackV2:startFileWatch', { knowledgeStackId, fileId, filePath }).then(() => () => desktop.sendAndReceive('knowledgeStackV2:stopFileWatch', { knowledgeStackId, fileId })))
      for (const { id: folderId, path: folderPath } of followedFoldersOf(stack))
        wanted.set(`${knowledgeStackId}/${folderId}/${folderPath}`, async () => desktop.sendAndReceive('knowledgeStackV2:startFolderWatch', { knowledgeStackId, folderId, folderPath, ignoreRules: await findIgnoreRules(stack.folderId) }).then(() => () => desktop.sendAndReceive('knowledgeStackV2:stopFolderWatch', { knowledgeStackId, folderId })))
    }
    for (const [key, end] of watched) {
      if (!wanted.has(key)) {
        watched.delete(key)
        await end()
      }
    }
    for (const [key, begin] of wanted) {
      if (!watched.has(key))
        watched.set(key, await begin() as () => Promise<unknown>)
    }
  }

  /** What has changed while the program did not run. */
  async function lookForMissedChanges(): Promise<void> {
    const workspaceSlug = useWorkspacesStore().activeWorkspace?.slug
    for (const stack of workspaceSlug ? store.knowledgeStacksById.values() : []) {
      for (const folder of followedFoldersOf(stack)) {
        const place = { workspaceSlug: workspaceSlug!, knowledgeStackId: stack.id, folderId: folder.id }
        const manifest = await readFolderManifest(place, folder.path)
        if (Object.keys(manifest.completed).length === 0)
          continue
        const { toCompose, removed } = planFolder(manifest, await listFolderFileItems(stack.id, folder, await findIgnoreRules(stack.folderId)))
        if (toCompose.length || removed.length)
          await noteChange(stack.id, 'folders', ({ id }) => id === folder.id)
      }
      for (const file of syncFilesOf(stack)) {
        const info = await desktop.sendAndReceive('knowledgeStackV2:fetchFileInfo', file.path)
        const modifiedAt = !info.error && info.mtimeMs ? new Date(info.mtimeMs).toISOString() : undefined
        if (!info.error && (info.size !== file.size || (file.lastModifiedAt && modifiedAt && modifiedAt !== file.lastModifiedAt)))
          await noteChange(stack.id, 'files', ({ id }) => id === file.id)
      }
    }
  }

  await store.load()
  let following: Promise<unknown> = Promise.resolve()
  stops.push(watch(() => store.knowledgeStacksById, () => {
    following = following.then(() => Result.from(followStacks))
  }, { immediate: true }))
  const missed = await Result.from(lookForMissedChanges)
  if (missed.isErr)
    logError('[ks2] startup watch scan failed', missed.error)
}

export function stopBackgroundWatch(): void {
  stopWatching?.()
}
