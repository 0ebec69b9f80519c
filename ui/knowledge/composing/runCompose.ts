import type { KnowledgeStackFile, KnowledgeStackFolderItem, KnowledgeStackItem, KnowledgeStackItemStatus, KnowledgeStackProcessingError, KnowledgeStackProject, KnowledgeStackWatchMode, KnowledgeStackWebLink } from '#ui/data/schema/knowledgeRecords.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { ItemList, ItemProgress } from '../records/knowledgeStacks.ts'
import type { FileFailure } from '../records/processingErrors.ts'
import type { ComposeItem, ComposeItemType } from '../sources/readItem.ts'
import type { ComposeRun, ItemComposeOptions, ItemComposeResult } from './composeItem.ts'
import { logDebug, logError, logWarn } from '#ui/core/log/log.ts'
import { useNotificationLogger } from '#ui/core/log/notificationLogger.ts'
import { Result } from '#ui/core/result.ts'
import { getActiveWorkspaceDbHandle, isWorkspaceDbHandleCurrent } from '#ui/data/database/workspaceDb.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { readWebpage } from '#ui/webdata/reading/readWebpage.ts'
import { createEmbeddingTransportFailurePolicy } from '../embedding/transportErrors.ts'
import { clampAdvancedComposeSettings, defaultComposeSettings } from '../records/composeSettings.ts'
import { DIMENSION_MISMATCH, needsProcessing } from '../records/indexState.ts'
import { applyComposeProgressRows, deleteComposeProgress, fetchComposeProgress, fetchKnowledgeStackById, ITEM_LISTS, saveComposeProgress, updateKnowledgeStack, updateStackItems, withStatus } from '../records/knowledgeStacks.ts'
import { buildProcessingError, nameOfItem } from '../records/processingErrors.ts'
import { askStore } from '../retrieval/askStore.ts'
import { listConversationSourceOptions } from '../sources/conversationSources.ts'
import { findIgnoreRules, listFolderFileItems, planFolder, readFolderManifest, writeFolderManifest } from '../sources/folderFiles.ts'
import { fetchStackFileInfo, resolveFileSourcePath, writeCachedKnowledgeStackFile } from '../sources/stackFiles.ts'
import { composeItem, deleteItemChunks } from './composeItem.ts'
import { createVectorBatchInserter } from './vectorBatchInserter.ts'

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
const NOTE_MANIFEST_EVERY = 10

type QueuedItem = KnowledgeStackItem & { watchMode?: KnowledgeStackWatchMode }
export const isQueued = (item: QueuedItem): boolean => needsProcessing(item) && item.watchMode !== 'ignore'
export const queuedItemsOf = (stack: Pick<KnowledgeStackRow, ItemList>, list: ItemList): QueuedItem[] => ((stack[list] ?? []) as QueuedItem[]).filter(isQueued)

const SINGLE_TYPES: Partial<Record<ItemList, ComposeItemType>> = { files: 'file', notes: 'note', youTubeLinks: 'youTubeLink', webLinks: 'webLink', conversations: 'conversation' }

/** Composes what a stack has queued, one item after the other. Items that fail are marked and passed over. */
export async function runKnowledgeStackCompose(request: ComposeRequest): Promise<Result<KnowledgeStackRow>> {
  const { knowledgeStackId, abortSignal, getInterruptStatus, onProgress } = request
  const workspaces = useWorkspacesStore()
  await workspaces.ensureLoaded()
  const database = getActiveWorkspaceDbHandle()
  const isInWorkspace = () => isWorkspaceDbHandleCurrent(database)
  const workspaceSlug = workspaces.activeWorkspace?.slug
  const stack = await fetchKnowledgeStackById(knowledgeStackId)
  if (!stack)
    return Result.err(new Error('Knowledge Stack not found'))
  if (!workspaceSlug)
    return Result.err(new Error('Select an active workspace before composing this Knowledge Stack.'))

  const settings = { ...defaultComposeSettings, ...stack.composeSettings }
  const advanced = clampAdvancedComposeSettings(settings.advanced)
  const policy = createEmbeddingTransportFailurePolicy()
  const errors = new Map<string, KnowledgeStackProcessingError>()
  /** Files as they were when they were read, so that later changes show. */
  const readFiles = new Map<string, Pick<KnowledgeStackFile, 'size' | 'lastModifiedAt'>>()
  const timings = { embeddingChunksMs: 0, processingMs: 0 }
  const begin = performance.now()
  let dimensions = stack.vectorInfo?.dimensions
  let isStoreReady = false
  let lastError: { error: KnowledgeStackProcessingError, itemType: string, itemId: string, itemName: string } | undefined
  let pauseReason: string | undefined
  let failedFilesInRow = 0

  /** Another workspace is open now: nothing of this run belongs there. */
  const isOver = () => abortSignal.aborted || pauseReason !== undefined || !isInWorkspace()

  const run: ComposeRun = {
    knowledgeStackId,
    settings,
    advanced,
    signal: abortSignal,
    vectors: createVectorBatchInserter({
      insertMany: vectors => askStore('batchInsertVectors', { knowledgeStackId, vectors }),
      insertOne: vector => askStore('insertVector', { knowledgeStackId, vector }),
    }),
    async ensureStore(received) {
      if (!received)
        throw new Error('Failed to detect embedding dimensions')
      dimensions ??= received
      if (received !== dimensions)
        throw new Error(`${DIMENSION_MISMATCH} Expected ${dimensions} dimensions but received ${received}. The embedding model output changed during compose or does not match the existing vector database.`)
      if (isStoreReady)
        return
      await askStore('createDb', { knowledgeStackId, vectorDimensions: received })
      isStoreReady = true
      const current = await fetchKnowledgeStackById(knowledgeStackId)
      if (current && current.vectorInfo?.dimensions !== received) {
        const { id: embeddingModel, providerId: embeddingProviderId } = settings.embeddingModel
        await updateKnowledgeStack(knowledgeStackId, { vectorInfo: { totalChunks: 0, totalFiles: 0, embeddingModel, embeddingProviderId, ...current.vectorInfo, source: 'desktop', path: `${STORE_FOLDER}/${workspaceSlug}/${knowledgeStackId}.db`, dimensions: received } })
      }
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
    if (action === 'pause' || isFileStreak) {
      pauseReason ??= isFileStreak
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

  /** Chunks of an earlier run go first. Those of a PDF that was read half stay. */
  async function composeFresh(item: ComposeItem, options: ItemComposeOptions = {}): Promise<ItemComposeResult> {
    const itemId = item.id
    const { lastCompletedPage } = options
    await (lastCompletedPage
      ? askStore('deleteChunksByItemIdFromPage', { knowledgeStackId, itemId, pageNumber: lastCompletedPage + 1 })
      : deleteItemChunks(knowledgeStackId, [itemId]))
    try {
      const result = await composeItem(run, item, options)
      timings.embeddingChunksMs += result.embeddingMs
      timings.processingMs += result.processingMs
      policy.recordSuccess()
      failedFilesInRow = 0
      return result
    }
    catch (error) {
      await run.vectors.flush().catch(failure => logWarn('[ks2] flush after a failure failed', failure))
      const isResumable = item.type === 'file' && /pdf$/i.test(item.data.type || item.data.name)
      if (isStoreReady && !isResumable)
        await deleteItemChunks(knowledgeStackId, [itemId]).catch(failure => logWarn('[ks2] clean-up after a failure failed', failure))
      throw error
    }
  }

  /** Reads a page once and keeps its text with the stack. */
  async function cacheWebLink(link: KnowledgeStackWebLink): Promise<KnowledgeStackWebLink> {
    if (link.storagePath)
      return link
    const { data } = await readWebpage(link.url, abortSignal)
    const storagePath = (await writeCachedKnowledgeStackFile({ knowledgeStackId, workspaceSlug: workspaceSlug!, fileId: link.id, fileName: 'page.md', content: data.content })).unwrap()
    const cached = { ...link, title: link.title?.trim() || data.title, description: link.description?.trim() || data.description, storagePath }
    await updateStackItems(knowledgeStackId, 'webLinks', item => item.id === link.id ? { ...item, title: cached.title, description: cached.description, storagePath } as KnowledgeStackItem : item)
    return cached
  }

  async function composeSingle(list: ItemList, item: QueuedItem): Promise<void> {
    const type = SINGLE_TYPES[list]!
    const data = type === 'webLink' ? await cacheWebLink(item as KnowledgeStackWebLink) : item
    const message = nameOfItem(item)
    const info = type === 'file' ? await fetchStackFileInfo({ ...resolveFileSourcePath(data as KnowledgeStackFile), name: message }) : undefined
    await composeFresh({ id: item.id, type, data, processingStatus: item.processingStatus } as ComposeItem, {
      lastCompletedPage: (item as KnowledgeStackFile).checkpointPage,
      onProgress: progress => tell(item.id, 'processing', progress.progress, { ...progress, message }),
      onPageStored: checkpointPage => void note(list, { itemId: item.id, processingStatus: 'processing', checkpointPage }),
    })
    if (info)
      readFiles.set(item.id, { size: info.size, lastModifiedAt: new Date(info.mtimeMs ?? Date.now()).toISOString() })
  }

  /** Brings the store to what the folder holds now; the manifest remembers each file that is done. */
  async function composeFolder(folder: KnowledgeStackFolderItem): Promise<void> {
    const place = { workspaceSlug: workspaceSlug!, knowledgeStackId, folderId: folder.id }
    const files = await listFolderFileItems(knowledgeStackId, folder, await findIgnoreRules(stack!.folderId))
    const manifest = await readFolderManifest(place, folder.path)
    const { toCompose, removed } = planFolder(manifest, files)
    const known = new Set(files.map(({ id }) => id))
    const stored = await askStore('getDocumentItemIdsBySourceFolder', { knowledgeStackId, sourceFolder: folder.path }).catch(() => [])
    await deleteItemChunks(knowledgeStackId, stored.filter(id => !known.has(id)))
    removed.forEach(path => delete manifest.completed[path])
    const failedFiles: FileFailure[] = []
    let done = files.length - toCompose.length
    for (const [index, file] of toCompose.entries()) {
      if (isOver())
        break
      tell(folder.id, 'processing', Math.min(99, Math.round(done / files.length * 100)), { message: file.name, current: done, total: files.length })
      const entry = { itemId: file.id, size: file.size ?? 0, modifiedAt: file.lastModifiedAt! }
      const before = manifest.completed[file.path]
      try {
        await composeFresh({ id: file.id, type: 'file', data: file, processingStatus: file.processingStatus }, {
          lastCompletedPage: before?.size === entry.size && before.modifiedAt === entry.modifiedAt ? before.lastCompletedPage : undefined,
          onPageStored: lastCompletedPage => (manifest.completed[file.path] = { ...entry, lastCompletedPage }),
        })
        manifest.completed[file.path] = entry
        done++
      }
      catch (error) {
        if (abortSignal.aborted)
          break
        logError('[ks2] compose folder file failed', file.path, error)
        const { message, timestamp, context } = recordFailure(error, { id: file.id, type: 'file', name: file.name })
        failedFiles.push({ path: file.path, name: file.name, message, timestamp, context })
        if (!manifest.completed[file.path]?.lastCompletedPage)
          delete manifest.completed[file.path]
      }
      if (index % NOTE_MANIFEST_EVERY === 0)
        await writeFolderManifest(place, manifest)
    }
    await writeFolderManifest(place, manifest)
    abortSignal.throwIfAborted()
    if (failedFiles.length)
      throw Object.assign(new Error(`${failedFiles.length} of ${files.length} files could not be read`), { failedFiles })
    if (isOver())
      throw new Error(pauseReason ?? 'Another workspace is open')
  }

  /** All conversations that the project and those below it hold now. */
  async function composeProject(project: KnowledgeStackProject): Promise<void> {
    const { projects, conversations } = (await listConversationSourceOptions()).unwrap()
    const path = projects.find(({ id }) => id === project.projectId)?.path
    if (path === undefined)
      throw new Error('The project no longer exists')
    const inside = conversations.filter(({ projectPath }) => projectPath === path || projectPath.startsWith(`${path} / `))
    const prefix = `${project.id}::`
    const ids = new Set(inside.map(({ id }) => prefix + id))
    const documents = await askStore('getKnowledgeStackDocuments', { knowledgeStackId })
    await deleteItemChunks(knowledgeStackId, documents.map(({ itemId }) => itemId).filter(id => id.startsWith(prefix) && !ids.has(id)))
    for (const [index, { id: conversationId, title, projectId, projectName, lastActivityAt }] of inside.entries()) {
      abortSignal.throwIfAborted()
      tell(project.id, 'processing', Math.min(99, Math.round(index / inside.length * 100)), { message: title, current: index, total: inside.length })
      const id = prefix + conversationId
      await composeFresh({ id, type: 'conversation', processingStatus: 'processing', data: { id, processingStatus: 'processing', conversationId, title, projectId, projectName, lastActivityAt, ignored: project.ignored } })
    }
  }

  async function composeList(list: ItemList): Promise<void> {
    for (const item of queuedItemsOf(stack!, list)) {
      if (isOver())
        return
      const name = nameOfItem(item)
      logDebug(`[ks2] compose ${list} start`, { knowledgeStackId, itemId: item.id, name })
      tell(item.id, 'processing', 0, { message: name })
      try {
        await (list === 'folders' ? composeFolder(item as KnowledgeStackFolderItem) : list === 'conversationProjects' ? composeProject(item as KnowledgeStackProject) : composeSingle(list, item))
        await note(list, { itemId: item.id, processingStatus: 'completed' })
        tell(item.id, 'completed', 100)
      }
      catch (error) {
        if (abortSignal.aborted || !isInWorkspace())
          return
        logError(`[ks2] compose ${list} failed`, { knowledgeStackId, itemId: item.id, name }, error)
        const { failedFiles } = error as { failedFiles?: FileFailure[] }
        const details = failedFiles ? buildProcessingError(item.id, 'folder', 'compose folder', error) : recordFailure(error, { id: item.id, type: SINGLE_TYPES[list] ?? list, name })
        errors.set(item.id, failedFiles ? { ...details, context: { ...details.context, failedFiles } } : details)
        await note(list, { itemId: item.id, processingStatus: 'error' }, true)
        tell(item.id, 'error', 0, { message: details.message })
      }
    }
  }

  async function readTotals() {
    const [documents, analytics] = await Promise.all([askStore('getKnowledgeStackDocuments', { knowledgeStackId }), askStore('getKnowledgeStackAnalytics', { knowledgeStackId })])
    return { totalChunks: documents.reduce((sum, { totalChunks }) => sum + totalChunks, 0), totalFiles: documents.length, analytics }
  }

  /** What the user changed in the lists during the run stays as it is. */
  async function finish(): Promise<Result<KnowledgeStackRow>> {
    await run.vectors.flush().catch(error => logWarn('[ks2] last flush failed', error))
    await saveNotes()
    if (!isInWorkspace())
      return Result.err(new Error('Another workspace is open'))
    const stored = await fetchKnowledgeStackById(knowledgeStackId)
    if (!stored)
      return Result.err(new Error('Knowledge Stack not found'))
    const interrupt = abortSignal.aborted ? getInterruptStatus() ?? 'paused' : pauseReason ? 'paused' : undefined
    const merged = applyComposeProgressRows(stored, await fetchComposeProgress(knowledgeStackId))
    const lists = Object.fromEntries(ITEM_LISTS.map(list => [list, ((merged[list] ?? []) as QueuedItem[]).map((item) => {
      if (errors.has(item.id))
        return { ...item, processingStatus: 'error' as const, error: errors.get(item.id) }
      return interrupt && isQueued(item) && item.processingStatus !== 'error' ? withStatus(item, interrupt) : { ...item, ...readFiles.get(item.id) }
    })]))
    const { composeStatsInvalid, composeStatsInvalidatedAt, composeStatsInvalidatedReason, processingError, embeddingIndexNeedsRebuild, ks2ComposeResume, ks2ComposePauseReason, ...extras } = stored.extras ?? {}
    const totals = (await Result.from(readTotals)).unwrap(found => found, (error) => {
      logWarn('[ks2] failed to read persisted vector stats', error)
      return undefined
    })
    const [row] = await updateKnowledgeStack(knowledgeStackId, {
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
    })
    await deleteComposeProgress(knowledgeStackId)
    return row ? Result.ok(row) : Result.err(new Error('Knowledge Stack not found'))
  }

  return Result.from(async () => {
    await updateKnowledgeStack(knowledgeStackId, { status: 'processing' })
    for (const list of ITEM_LISTS) {
      if (!isOver())
        await composeList(list)
    }
    return (await finish()).unwrap()
  })
}
