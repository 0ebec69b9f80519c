import type { KnowledgeStackConversation, KnowledgeStackFile, KnowledgeStackFolderItem, KnowledgeStackItem, KnowledgeStackItemStatus, KnowledgeStackProcessingError, KnowledgeStackProject, KnowledgeStackWatchMode, KnowledgeStackWebLink } from '#ui/data/schema/knowledgeRecords.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { ItemList, ItemProgress } from '../records/knowledgeStacks.ts'
import type { FileFailure } from '../records/processingErrors.ts'
import type { ComposeItem, ComposeItemType } from '../sources/readItem.ts'
import type { ComposeRun, ItemComposeOptions, ItemComposeResult } from './composeItem.ts'
import pLimit from 'p-limit'
import { logDebug, logError, logWarn } from '#ui/core/log/log.ts'
import { useNotificationLogger } from '#ui/core/log/notificationLogger.ts'
import { Result } from '#ui/core/result.ts'
import { fetchConversationTextById } from '#ui/data/conversations/conversationTexts.ts'
import { getActiveWorkspaceDbHandle, isWorkspaceDbHandleCurrent } from '#ui/data/database/workspaceDb.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { createEmbeddingTransportFailurePolicy } from '../embedding/transportErrors.ts'
import { clampAdvancedComposeSettings, defaultComposeSettings } from '../records/composeSettings.ts'
import { DIMENSION_MISMATCH, itemsOf, needsProcessing } from '../records/indexState.ts'
import { applyComposeProgressRows, changeKnowledgeStack, deleteComposeProgress, fetchComposeProgress, fetchKnowledgeStackById, ITEM_LISTS, saveComposeProgress, updateKnowledgeStack, updateStackItems, withStatus } from '../records/knowledgeStacks.ts'
import { buildProcessingError, nameOfItem } from '../records/processingErrors.ts'
import { askStore } from '../retrieval/askStore.ts'
import { hashOfSplitOrder } from '../sources/conversationSources.ts'
import { addFinished, findIgnoreRules, listFolderFileItems, planFolder, readFolderManifest, writeFolderManifest } from '../sources/folderFiles.ts'
import { readLinkedPage } from '../sources/linkSources.ts'
import { fetchStackFileInfo, resolveFileSourcePath, writeCachedKnowledgeStackFile } from '../sources/stackFiles.ts'
import { composeItem, deleteItemChunks } from './composeItem.ts'
import { findDocumentsOfItems, listDocumentsOfItems } from './itemDocument.ts'
import { listProjectMembers } from './projectMembers.ts'

export type InterruptStatus = 'paused' | 'aborted'

export interface ItemStatusUpdate { itemId: string, knowledgeStackId: string, status: KnowledgeStackItemStatus, progress: number, message?: string, current?: number, total?: number }

export interface ComposeRequest {
  knowledgeStackId: string
  abortSignal: AbortSignal
  /** Why the signal fired. */
  getInterruptStatus: () => InterruptStatus | undefined
  onProgress: (update: ItemStatusUpdate) => void
}

/** Files in a row that could not reach the model: the next thousand would not either. */
const PAUSE_AFTER_FILES = 5
const STORE_FOLDER = 'data.ks/dbs'
const MANIFEST_EVERY_MS = 2000
/** While some wait for the model, others are read and stored. */
const FILES_AT_ONCE = 8
/** More would only wait for each other in a server on this machine. */
const EMBEDDED_AT_ONCE = 4
const HOPELESS = /disk is full|ENOSPC|Failed to set up transformers cache|model provider is missing|not support embeddings/

/** All items that follow would fail alike: the stack needs a new index, the disk has no room, the model or its key does not serve. */
function isHopeless(error: unknown): boolean {
  const { message = '', statusCode = 0 } = error as Partial<Error> & { statusCode?: number }
  return message.startsWith(DIMENSION_MISMATCH) || HOPELESS.test(message) || statusCode === 401 || statusCode === 403
}

type QueuedItem = KnowledgeStackItem & { watchMode?: KnowledgeStackWatchMode }
export const isQueued = (item: QueuedItem): boolean => needsProcessing(item) && item.watchMode !== 'ignore'
export const queuedItemsOf = (stack: Pick<KnowledgeStackRow, ItemList>, list: ItemList): QueuedItem[] => ((stack[list] ?? []) as QueuedItem[]).filter(isQueued)

export const SINGLE_TYPES: Partial<Record<ItemList, ComposeItemType>> = { files: 'file', notes: 'note', youTubeLinks: 'youTubeLink', webLinks: 'webLink', conversations: 'conversation' }

/** Composes what a stack has queued, one item after the other. Items that fail are marked and passed over. */
export async function runKnowledgeStackCompose(request: ComposeRequest): Promise<Result<KnowledgeStackRow>> {
  const { knowledgeStackId, abortSignal, getInterruptStatus, onProgress } = request
  const workspaces = useWorkspacesStore()
  await workspaces.ensureLoaded()
  const database = getActiveWorkspaceDbHandle()
  const isInWorkspace = () => isWorkspaceDbHandleCurrent(database)
  const workspaceSlug = workspaces.activeWorkspace?.slug
  if (!workspaceSlug)
    return Result.err(new Error('Select an active workspace before composing this Knowledge Stack.'))
  // What is queued begins alike, so that the end of the run knows a status that was set since.
  const begun = await Result.from(() => changeKnowledgeStack(knowledgeStackId, stored => ({
    status: 'processing',
    ...Object.fromEntries(ITEM_LISTS.map(list => [list, ((stored[list] ?? []) as QueuedItem[]).map(item => isQueued(item) ? withStatus(item, 'pending') : item)])),
  })))
  if (begun.isErr || !begun.value)
    return Result.err(begun.isErr ? begun.error : new Error('Knowledge Stack not found'))
  const stack = begun.value

  const settings = { ...defaultComposeSettings, ...stack.composeSettings }
  const advanced = clampAdvancedComposeSettings(settings.advanced)
  const policy = createEmbeddingTransportFailurePolicy()
  const errors = new Map<string, KnowledgeStackProcessingError>()
  /** Sources as they were when they were read, so that later changes show. */
  const readSources = new Map<string, Partial<KnowledgeStackFile> | Partial<KnowledgeStackConversation>>()
  const timings = { embeddingChunksMs: 0, processingMs: 0 }
  const begin = performance.now()
  let dimensions = stack.vectorInfo?.dimensions
  let store: Promise<void> | undefined
  let lastError: { error: KnowledgeStackProcessingError, itemType: string, itemId: string, itemName: string } | undefined
  let pauseReason: string | undefined
  let failedFilesInRow = 0

  /** Up to which page a PDF is stored that was not finished. */
  const checkpoints = new Map<string, number>()

  /** Another workspace is open now: nothing of this run belongs there. */
  const isOver = () => abortSignal.aborted || pauseReason !== undefined || !isInWorkspace()

  /** Several take from one queue, until it is empty or the run is over. */
  async function workThrough<T>(items: readonly T[], work: (item: T) => Promise<void>, atOnce = FILES_AT_ONCE): Promise<void> {
    const queue = items.values()
    const ends = await Promise.allSettled(Array.from({ length: atOnce }, async () => {
      for (const item of queue) {
        if (isOver())
          break
        await work(item)
      }
    }))
    for (const end of ends) {
      if (end.status === 'rejected')
        throw end.reason
    }
  }

  async function makeStore(received: number): Promise<void> {
    await askStore('createDb', { knowledgeStackId, vectorDimensions: received })
    const current = await fetchKnowledgeStackById(knowledgeStackId)
    if (current && current.vectorInfo?.dimensions !== received) {
      const { id: embeddingModel, providerId: embeddingProviderId } = settings.embeddingModel
      await updateKnowledgeStack(knowledgeStackId, { vectorInfo: { totalChunks: 0, totalFiles: 0, embeddingModel, embeddingProviderId, ...current.vectorInfo, source: 'desktop', path: `${STORE_FOLDER}/${workspaceSlug}/${knowledgeStackId}.db`, dimensions: received } })
    }
  }

  const run: ComposeRun = {
    knowledgeStackId,
    settings,
    advanced,
    signal: abortSignal,
    takeEmbeddingTurn: pLimit(EMBEDDED_AT_ONCE),
    async ensureStore(received) {
      if (!received)
        throw new Error('Failed to detect embedding dimensions')
      dimensions ??= received
      if (received !== dimensions)
        throw new Error(`${DIMENSION_MISMATCH} Expected ${dimensions} dimensions but received ${received}. The embedding model output changed during compose or does not match the existing vector database.`)
      store ??= makeStore(received)
      await store.catch((error) => {
        store = undefined
        throw error
      })
    },
  }

  // Progress goes into small rows every few items, so that little is done twice after the program was killed.
  const unsaved = new Map<ItemList, Map<string, ItemProgress>>()
  let lastSave = Date.now()
  async function note(list: ItemList, entry: ItemProgress, isForced = false): Promise<void> {
    const ofList = unsaved.get(list) ?? new Map<string, ItemProgress>()
    unsaved.set(list, ofList.set(entry.itemId, entry))
    const count = [...unsaved.values()].reduce((sum, { size }) => sum + size, 0)
    if (isForced || count >= advanced.persistEveryItems || (advanced.persistEveryMs > 0 && Date.now() - lastSave >= advanced.persistEveryMs))
      await saveNotes()
  }
  async function saveNotes(): Promise<void> {
    const lists = [...unsaved]
    unsaved.clear()
    lastSave = Date.now()
    if (isInWorkspace()) {
      for (const [list, entries] of lists)
        await saveComposeProgress(knowledgeStackId, list, [...entries.values()])
    }
  }

  const tell = (itemId: string, status: KnowledgeStackItemStatus, progress: number, more: Partial<ItemStatusUpdate> = {}) => onProgress({ itemId, knowledgeStackId, status, progress, ...more })

  function recordFailure(error: unknown, item: { id: string, type: string, name: string }): KnowledgeStackProcessingError {
    const details = buildProcessingError(item.id, item.type, `compose ${item.type}`, error)
    const { isTransient, action, warningReason, snapshot } = policy.recordFailure(error)
    failedFilesInRow = item.type === 'file' ? isTransient ? failedFilesInRow + 1 : 0 : failedFilesInRow
    if (isTransient)
      details.context = { ...details.context, extraContext: { embeddingTransportFailure: { ...snapshot, action, warningReason } } }
    const metadata = { action: 'composeEmbeddingTransportFailure', knowledgeStackId, itemId: item.id, itemName: item.name, ...snapshot }
    const isFileStreak = failedFilesInRow >= PAUSE_AFTER_FILES
    // Those that were on their way at that time fail as well.
    if (pauseReason !== undefined) {
      logDebug('[ks2] failed after the pause', item.name)
    }
    else if (isHopeless(error)) {
      pauseReason = details.message
      useNotificationLogger().exposeError({ message: pauseReason, metadata: { knowledgeStackId, itemId: item.id, itemName: item.name } })
    }
    else if (action === 'pause' || isFileStreak) {
      pauseReason = isFileStreak
        ? `Compose paused after ${failedFilesInRow} consecutive files failed due to embedding transport issues. Restore the embedding service/provider and resume compose.`
        : `Compose paused after ${snapshot.consecutiveFailures} consecutive embedding transport failures. Fix the embedding service/provider and resume compose.`
      useNotificationLogger().exposeError({ message: pauseReason, metadata })
    }
    else if (action === 'warn') {
      const what = warningReason === 'total' ? `${snapshot.totalFailures} total embedding transport failures` : `${snapshot.consecutiveFailures} consecutive embedding transport failures`
      useNotificationLogger().exposeWarn({ message: `Embedding processing appears unstable (${what}). Compose will keep retrying and continue past failed items for now.`, metadata })
    }
    lastError = { error: details, itemType: item.type, itemId: item.id, itemName: item.name }
    return details
  }

  /** What an earlier run stored stays until there is something to put in its place. */
  async function composeFresh(item: ComposeItem, options: ItemComposeOptions = {}): Promise<ItemComposeResult> {
    const itemId = item.id
    const { lastCompletedPage } = options
    let isReplaced = false
    if (lastCompletedPage)
      await askStore('deleteChunksByItemIdFromPage', { knowledgeStackId, itemId, pageNumber: lastCompletedPage + 1 })
    try {
      const result = await composeItem(run, item, {
        ...options,
        onPageStored(page) {
          isReplaced = true
          options.onPageStored?.(page)
        },
      })
      timings.embeddingChunksMs += result.embeddingMs
      timings.processingMs += result.processingMs
      policy.recordSuccess()
      failedFilesInRow = 0
      return result
    }
    catch (error) {
      const isResumable = item.type === 'file' && /pdf$/i.test(item.data.type || item.data.name)
      if (isReplaced && !isResumable)
        await deleteItemChunks(knowledgeStackId, [itemId]).catch(failure => logWarn('[ks2] clean-up after a failure failed', failure))
      throw error
    }
  }

  /** Copies do not always come along with a workspace. What has lost its own is read from its source again. */
  async function withoutLostCopy(item: QueuedItem): Promise<QueuedItem> {
    const { storagePath: path } = item as KnowledgeStackFile
    const isLost = path && (await Result.from(() => fetchStackFileInfo({ path, loadMode: 'static', name: nameOfItem(item) }))).isErr
    return isLost ? { ...item, storagePath: undefined } as QueuedItem : item
  }

  /** Reads a page once and keeps its text with the stack. */
  async function cacheWebLink(link: KnowledgeStackWebLink): Promise<KnowledgeStackWebLink> {
    if (link.storagePath)
      return link
    const { data } = await readLinkedPage(link, abortSignal)
    const storagePath = (await writeCachedKnowledgeStackFile({ knowledgeStackId, workspaceSlug: workspaceSlug!, fileId: link.id, fileName: 'page.md', content: data.content })).unwrap()
    const cached = { ...link, title: link.title?.trim() || data.title, description: link.description?.trim() || data.description, storagePath }
    await updateStackItems(knowledgeStackId, 'webLinks', item => item.id === link.id ? { ...item, title: cached.title, description: cached.description, storagePath } as KnowledgeStackItem : item)
    return cached
  }

  async function composeFile(file: KnowledgeStackFile): Promise<void> {
    const { id, name, loadMode, lastModifiedAt, processingStatus } = file
    const info = await fetchStackFileInfo({ ...resolveFileSourcePath(file), name })
    const modifiedAt = new Date(info.mtimeMs ?? Date.now()).toISOString()
    const isChanged = loadMode !== 'static' && lastModifiedAt !== undefined && lastModifiedAt !== modifiedAt
    checkpoints.set(id, isChanged ? 0 : file.checkpointPage ?? 0)
    await composeFresh({ id, type: 'file', data: file, processingStatus }, {
      lastCompletedPage: checkpoints.get(id),
      onProgress: progress => tell(id, 'processing', progress.progress, { ...progress, message: name }),
      onPageStored(checkpointPage) {
        checkpoints.set(id, checkpointPage)
        if (checkpointPage || file.checkpointPage)
          void note('files', { itemId: id, processingStatus: 'processing', checkpointPage })
      },
    })
    checkpoints.delete(id)
    readSources.set(id, { size: info.size, lastModifiedAt: modifiedAt })
  }

  async function composeConversation(item: KnowledgeStackConversation): Promise<void> {
    const conversation = (await fetchConversationTextById(item.conversationId)).unwrap()
    if (!conversation) {
      await deleteItemChunks(knowledgeStackId, [item.id])
      throw new Error('Conversation not found')
    }
    const now = { title: conversation.title ?? item.title, lastActivityAt: conversation.lastActivityAt, chatSplitsOrderHash: hashOfSplitOrder(conversation.chatSplitsOrder) }
    await composeFresh({ id: item.id, type: 'conversation', data: { ...item, ...now }, processingStatus: item.processingStatus })
    readSources.set(item.id, now)
  }

  async function composeOther(type: 'note' | 'youTubeLink' | 'webLink', item: QueuedItem): Promise<void> {
    const data = type === 'webLink' ? await cacheWebLink(item as KnowledgeStackWebLink) : item
    await composeFresh({ id: item.id, type, data, processingStatus: item.processingStatus } as ComposeItem, {
      onProgress: progress => tell(item.id, 'processing', progress.progress, { ...progress, message: nameOfItem(item) }),
    })
  }

  /** Brings the store to what a folder or project holds now; the manifest remembers each source that is done. */
  async function composeMembers<Member extends KnowledgeStackFile>(owner: KnowledgeStackFolderItem | KnowledgeStackProject, ownerPath: string, members: Member[], toItem: (member: Member) => ComposeItem): Promise<void> {
    const place = { workspaceSlug: workspaceSlug!, knowledgeStackId, folderId: owner.id }
    const manifest = await readFolderManifest(place, ownerPath)
    const documents = await listDocumentsOfItems(knowledgeStackId, [owner])
    addFinished(manifest, members, documents)
    const { toCompose, removed } = planFolder(manifest, members)
    const known = new Set(members.map(({ id }) => id))
    await deleteItemChunks(knowledgeStackId, documents.flatMap(({ itemId }) => known.has(itemId) ? [] : itemId))
    removed.forEach(path => delete manifest.completed[path])
    await writeFolderManifest(place, manifest)
    const failedFiles: FileFailure[] = []
    let done = members.length - toCompose.length
    let nextWrite = Date.now() + MANIFEST_EVERY_MS

    async function composeMember(member: Member): Promise<void> {
      tell(owner.id, 'processing', Math.min(99, Math.round(done / members.length * 100)), { message: member.name, current: done, total: members.length })
      const entry = { itemId: member.id, size: member.size ?? 0, modifiedAt: member.lastModifiedAt! }
      const before = manifest.completed[member.path]
      const item = toItem(member)
      try {
        await composeFresh(item, {
          lastCompletedPage: before?.size === entry.size && before.modifiedAt === entry.modifiedAt ? before.lastCompletedPage : undefined,
          onPageStored(lastCompletedPage) {
            if (lastCompletedPage)
              manifest.completed[member.path] = { ...entry, lastCompletedPage }
            else
              delete manifest.completed[member.path]
          },
        })
        manifest.completed[member.path] = entry
        done++
      }
      catch (error) {
        if (abortSignal.aborted)
          return
        logError('[ks2] compose folder file failed', member.path, error)
        const { message, timestamp, context } = recordFailure(error, { id: member.id, type: item.type, name: member.name })
        failedFiles.push({ path: member.path, name: member.name, message, timestamp, context })
        if (!manifest.completed[member.path]?.lastCompletedPage)
          delete manifest.completed[member.path]
      }
      if (Date.now() >= nextWrite) {
        const begin = Date.now()
        nextWrite = Infinity
        await writeFolderManifest(place, manifest)
        // That of a huge folder takes its time, and must not take all of it.
        nextWrite = Date.now() + Math.max(MANIFEST_EVERY_MS, 20 * (Date.now() - begin))
      }
    }

    await workThrough(toCompose, composeMember).finally(() => writeFolderManifest(place, manifest))
    abortSignal.throwIfAborted()
    if (failedFiles.length)
      throw Object.assign(new Error(`${failedFiles.length} of ${members.length} sources could not be composed.`), { failedFiles })
    if (isOver())
      throw new Error(pauseReason ?? 'Another workspace is open')
  }

  async function composeFolder(folder: KnowledgeStackFolderItem): Promise<void> {
    const files = await listFolderFileItems(knowledgeStackId, folder, await findIgnoreRules(stack.folderId))
    await composeMembers(folder, folder.path, files, file => ({ id: file.id, type: 'file', data: { ...file, ignored: folder.ignored }, processingStatus: file.processingStatus }))
  }

  async function composeProject(project: KnowledgeStackProject): Promise<void> {
    const members = await listProjectMembers(project)
    if (!members) {
      await deleteItemChunks(knowledgeStackId, await findDocumentsOfItems(knowledgeStackId, [project]))
      throw new Error('The project no longer exists')
    }
    await composeMembers(project, project.projectId, members, ({ id, processingStatus, conversation }) => {
      const { id: conversationId, title, projectId, projectName, lastActivityAt } = conversation
      return { id, type: 'conversation', processingStatus, data: { id, processingStatus, conversationId, title, projectId, projectName, lastActivityAt, ignored: project.ignored } }
    })
  }

  function composeByKind(list: ItemList, item: QueuedItem): Promise<void> {
    switch (list) {
      case 'files':
        return composeFile(item as KnowledgeStackFile)
      case 'folders':
        return composeFolder(item as KnowledgeStackFolderItem)
      case 'conversations':
        return composeConversation(item as KnowledgeStackConversation)
      case 'conversationProjects':
        return composeProject(item as KnowledgeStackProject)
      default:
        return composeOther(SINGLE_TYPES[list] as 'note', item)
    }
  }

  /** The other kinds are few, or hold many sources themselves. */
  const composeList = (list: ItemList) => workThrough(queuedItemsOf(stack, list), item => composeSource(list, item), list === 'files' ? FILES_AT_ONCE : 1)

  async function composeSource(list: ItemList, item: QueuedItem): Promise<void> {
    const name = nameOfItem(item)
    logDebug(`[ks2] compose ${list} start`, { knowledgeStackId, itemId: item.id, name })
    tell(item.id, 'processing', 0, { message: name })
    try {
      await composeByKind(list, await withoutLostCopy(item))
      await note(list, { itemId: item.id, processingStatus: 'completed' })
      tell(item.id, 'completed', 100)
    }
    catch (error) {
      if (abortSignal.aborted || !isInWorkspace())
        return
      logError(`[ks2] compose ${list} failed`, { knowledgeStackId, itemId: item.id, name }, error)
      const { failedFiles } = error as { failedFiles?: FileFailure[] }
      const details = failedFiles ? buildProcessingError(item.id, 'folder', 'compose folder', error) : recordFailure(error, { id: item.id, type: SINGLE_TYPES[list] ?? list, name })
      errors.set(item.id, failedFiles ? { ...details, message: `${details.message} ${failedFiles[0]!.message}`, context: { ...details.context, failedFiles } } : details)
      await note(list, { itemId: item.id, processingStatus: 'error', checkpointPage: checkpoints.get(item.id) }, true)
      tell(item.id, 'error', 0, { message: details.message })
    }
  }

  async function readTotals() {
    const [documents, analytics] = await Promise.all([askStore('getKnowledgeStackDocuments', { knowledgeStackId }), askStore('getKnowledgeStackAnalytics', { knowledgeStackId })])
    return { totalChunks: documents.reduce((sum, { totalChunks }) => sum + totalChunks, 0), totalFiles: documents.length, analytics }
  }

  /** What the user changed in the lists during the run stays as it is. */
  async function finish(): Promise<KnowledgeStackRow | null> {
    await saveNotes()
    if (!isInWorkspace())
      throw new Error('Another workspace is open')
    await forgetRemovedItems()
    const totals = (await Result.from(readTotals)).unwrap(found => found, (error) => {
      logWarn('[ks2] failed to read persisted vector stats', error)
      return undefined
    })
    const interrupt = abortSignal.aborted ? getInterruptStatus() ?? 'paused' : pauseReason ? 'paused' : undefined
    const row = await changeKnowledgeStack(knowledgeStackId, async (stored) => {
      const merged = applyComposeProgressRows(stored, await fetchComposeProgress(knowledgeStackId))
      const lists = Object.fromEntries(ITEM_LISTS.map(list => [list, ((merged[list] ?? []) as QueuedItem[]).map((item) => {
        if (item.processingStatus === 'error' && errors.has(item.id))
          return { ...item, error: errors.get(item.id) }
        return interrupt && isQueued(item) && item.processingStatus !== 'error' ? withStatus(item, interrupt) : { ...item, ...readSources.get(item.id) }
      })]))
      const { composeStatsInvalid, composeStatsInvalidatedAt, composeStatsInvalidatedReason, processingError, embeddingIndexNeedsRebuild, ks2ComposeResume, ks2ComposePauseReason, ...extras } = stored.extras ?? {}
      return {
        ...lists,
        status: interrupt ?? (errors.size ? 'completedWithErrors' : 'completed'),
        vectorInfo: stored.vectorInfo && totals ? { ...stored.vectorInfo, totalChunks: totals.totalChunks, totalFiles: totals.totalFiles } : stored.vectorInfo,
        composeStats: totals?.analytics
          ? { ...totals.analytics, breakdown: totals.analytics.breakdown as Record<string, never>, timings: { ...totals.analytics.timings, ...timings, totalMs: performance.now() - begin } }
          : stored.composeStats,
        extras: {
          ...extras,
          ...lastError && { processingError: { lastError: { message: lastError.error.message, timestamp: lastError.error.timestamp, itemType: lastError.itemType, itemId: lastError.itemId, itemName: lastError.itemName }, processingDurationMs: performance.now() - begin } },
          ...interrupt && { ks2ComposeResume: { interruptedAt: new Date().toISOString(), status: interrupt } },
          ...pauseReason && { ks2ComposePauseReason: pauseReason },
        },
      }
    })
    await deleteComposeProgress(knowledgeStackId)
    return row
  }

  /** The run has read them all the same, and their chunks would go on being found. */
  async function forgetRemovedItems(): Promise<void> {
    const stored = await fetchKnowledgeStackById(knowledgeStackId)
    const kept = new Set(stored ? itemsOf(stored).map(({ id }) => id) : [])
    await deleteItemChunks(knowledgeStackId, await findDocumentsOfItems(knowledgeStackId, stored ? itemsOf(stack).filter(({ id }) => !kept.has(id)) : []))
  }

  return Result.from(async () => {
    for (const list of ITEM_LISTS) {
      if (!isOver())
        await composeList(list)
    }
    const row = await finish()
    if (!row)
      throw new Error('Knowledge Stack not found')
    return row
  })
}
