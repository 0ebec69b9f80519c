/*
 * Runs one compose of a stack, from marking its queued items to handing the result to endRun. The
 * run object built here is the state that the steps share: failures, notes, timings, checkpoints
 * and the tests for whether to go on. The lists are worked through one after another, and each
 * item goes to the composer for its kind. An item's failure is recorded and does not stop the
 * others by itself, but the recorded failures can give a reason to pause, which ends the run
 * early.
 */
import type { KnowledgeStackConversation, KnowledgeStackFile, KnowledgeStackFolderItem, KnowledgeStackProject } from '#ui/data/schema/knowledgeRecords.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { ItemList } from '../records/knowledgeStacks.ts'
import type { FileFailure } from '../records/processingErrors.ts'
import type { ComposeItemType } from '../sources/readItem.ts'
import type { InterruptStatus } from './endRun.ts'
import type { QueuedItem } from './queuedItems.ts'
import type { ItemStatusUpdate, StackRun } from './stackRun.ts'
import pLimit from 'p-limit'
import { formatSentences } from '#ui/core/i18n/languageFormats.ts'
import { logDebug, logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { getActiveWorkspaceDbHandle, isWorkspaceDbHandleCurrent } from '#ui/data/database/workspaceDb.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { clampAdvancedComposeSettings, defaultComposeSettings } from '../records/composeSettings.ts'
import { changeKnowledgeStack, ITEM_LISTS, stillThere, withStatus } from '../records/knowledgeStacks.ts'
import { buildProcessingError, nameOfItem } from '../records/processingErrors.ts'
import { fetchStackFileInfo } from '../sources/stackFiles.ts'
import { composeFolder, composeProject } from './composeMembers.ts'
import { composeConversation, composeFile, composeText } from './composeSingle.ts'
import { noTimings } from './composeTimings.ts'
import { endRun } from './endRun.ts'
import { createProgressNotes } from './progressNotes.ts'
import { isQueued, queuedItemsOf } from './queuedItems.ts'
import { createRunFailures } from './runFailures.ts'
import { FILES_AT_ONCE, workThrough } from './stackRun.ts'
import { createStoreMaker, hasMarkedTexts, reusesVectors } from './storeMaker.ts'

export interface ComposeRequest {
  knowledgeStackId: string
  abortSignal: AbortSignal
  /** Why the signal fired. */
  getInterruptStatus: () => InterruptStatus | undefined
  onProgress: (update: ItemStatusUpdate) => void
  /** Called when the run waits for the embedding service. */
  onBusy: () => void
  /** Whether the stack still has the item. */
  hasItem: (itemId: string) => boolean
}

/** More would only wait for each other in a server on this machine. */
const EMBEDDED_AT_ONCE = 4

/**
 * Folders and projects are missing on purpose: composeByKind has its own cases for them, and their
 * failures are recorded under the list's name.
 */
export const SINGLE_TYPES: Partial<Record<ItemList, ComposeItemType>> = {
  files: 'file',
  notes: 'note',
  youTubeLinks: 'youTubeLink',
  webLinks: 'webLink',
  conversations: 'conversation',
}

/** Gives all queued items the same status, so that the end of the run knows a status that was set since. */
function beginRun(id: string) {
  // An item that needed reprocessing becomes pending like a new one, and its old isEmpty is
  // cleared because the run will find out anew. Items that are not queued stay untouched.
  const begin = (item: QueuedItem) => isQueued(item) ? { ...withStatus(item, 'pending'), isEmpty: undefined } : item
  return changeKnowledgeStack(id, stored => ({
    status: 'processing',
    ...Object.fromEntries(ITEM_LISTS.map(list => [list, ((stored[list] ?? []) as QueuedItem[]).map(begin)])),
  }))
}

/** A workspace may arrive without its copies. An item that has lost its copy is read from its source again. */
async function withoutLostCopy(item: QueuedItem): Promise<QueuedItem> {
  const { storagePath: path } = item as KnowledgeStackFile
  // The static load mode makes the check look at the copy itself. An item without a storagePath
  // has no copy to lose and passes through unchanged.
  const isLost = path && (await Result.from(() => fetchStackFileInfo({ path, loadMode: 'static', name: nameOfItem(item) }))).isErr
  // Only the object handed to the composer loses its path; the stack's own item keeps it.
  return isLost ? { ...item, storagePath: undefined } as QueuedItem : item
}

function composeByKind(run: StackRun, list: ItemList, item: QueuedItem): Promise<void> {
  switch (list) {
    case 'files':
      return composeFile(run, item as KnowledgeStackFile)
    case 'folders':
      return composeFolder(run, item as KnowledgeStackFolderItem)
    case 'conversations':
      return composeConversation(run, item as KnowledgeStackConversation)
    case 'conversationProjects':
      return composeProject(run, item as KnowledgeStackProject)
    default:
      // The cast merely satisfies the compiler; the real type comes from SINGLE_TYPES. A new list
      // therefore needs an entry there or a case above, or undefined would be passed on.
      return composeText(run, SINGLE_TYPES[list] as 'note', item)
  }
}

/** Composes a source. A source that fails is marked and passed over. */
async function composeSource(run: StackRun, list: ItemList, item: QueuedItem): Promise<void> {
  const { knowledgeStackId, failures, notes, tell } = run
  // The user may have removed the item since the queue was read. It is skipped without a note.
  if (!run.hasItem(item.id))
    return
  const name = nameOfItem(item)
  logDebug(`[ks2] compose ${list} start`, { knowledgeStackId, itemId: item.id, name })
  tell(item.id, 'processing', 0, { message: name })
  try {
    await composeByKind(run, list, await withoutLostCopy(item))
    // Noted only once the composer has finished. The note may wait in memory for the next save, so
    // a killed program can lead to this item being composed again.
    await notes.note(list, { itemId: item.id, processingStatus: 'completed' })
    tell(item.id, 'completed', 100)
  }
  catch (error) {
    // Errors after an abort or a change of workspace are not the source's fault. Nothing is noted,
    // so after an abort endRun finds the item still queued and marks it paused or aborted.
    if (run.signal.aborted || !run.isInWorkspace())
      return
    logError(`[ks2] compose ${list} failed`, { knowledgeStackId, itemId: item.id, name }, error)
    // An error with failedFiles stands for several files. Its details are built without
    // failures.record, and the message of the first file is appended so that the item shows a
    // concrete cause.
    const { failedFiles } = error as { failedFiles?: FileFailure[] }
    const details = failedFiles
      ? buildProcessingError(item.id, 'folder', 'compose folder', error)
      : failures.record(error, { id: item.id, type: SINGLE_TYPES[list] ?? list, name })
    failures.ofItems.set(
      item.id,
      failedFiles
        ? { ...details, message: formatSentences([details.message, failedFiles[0]!.message]), context: { ...details.context, failedFiles } }
        : details,
    )
    // Forced, so that the error and the page reached are written at once, along with all other
    // unsaved notes.
    await notes.note(list, { itemId: item.id, processingStatus: 'error', checkpointPage: run.checkpoints.get(item.id) }, true)
    tell(item.id, 'error', 0, { message: details.message })
  }
}

/** Composes what a stack has queued. */
export async function runKnowledgeStackCompose(
  { knowledgeStackId, abortSignal, getInterruptStatus, onProgress, onBusy, hasItem }: ComposeRequest,
): Promise<Result<KnowledgeStackRow>> {
  const workspaces = useWorkspacesStore()
  await workspaces.ensureLoaded()
  // Taken once, before any work: isInWorkspace compares with this handle for the rest of the run,
  // so it must belong to the same workspace as the slug.
  const database = getActiveWorkspaceDbHandle()
  const isInWorkspace = () => isWorkspaceDbHandleCurrent(database)
  const workspaceSlug = workspaces.activeWorkspace?.slug
  if (!workspaceSlug)
    return Result.err(new Error('Select an active workspace before composing this Knowledge Stack.'))

  // What throws from here on comes back as an error Result, while a failure of ensureLoaded above
  // rejects the promise.
  return Result.from(async () => {
    // The loop below walks this snapshot, so items added during the run are not composed by it.
    const stack = stillThere(await beginRun(knowledgeStackId))
    const settings = { ...defaultComposeSettings, ...stack.composeSettings }
    const advanced = clampAdvancedComposeSettings(settings.advanced)
    const failures = createRunFailures(knowledgeStackId)
    const run: StackRun = {
      knowledgeStackId,
      stack,
      workspaceSlug,
      settings,
      advanced,
      signal: abortSignal,
      begunAt: performance.now(),
      isInWorkspace,
      hasItem,
      // Evaluated anew at each call, since all three conditions can change while items are being
      // composed.
      isOver: () => abortSignal.aborted || failures.getPauseReason() !== undefined || !isInWorkspace(),
      tell: (itemId, status, progress, more = {}) => onProgress({ itemId, knowledgeStackId, status, progress, ...more }),
      takeEmbeddingTurn: pLimit(EMBEDDED_AT_ONCE),
      ensureStore: createStoreMaker(stack, workspaceSlug, settings.embeddingModel),
      reusesVectors: reusesVectors(stack, settings.embeddingModel),
      hasMarkedTexts: hasMarkedTexts(stack),
      onBusy,
      tooLong: new Map(),
      failures,
      notes: createProgressNotes(knowledgeStackId, advanced, database.client.getDatabase()),
      timings: noTimings(),
      readSources: new Map(),
      checkpoints: new Map(),
    }
    for (const list of ITEM_LISTS) {
      // Only files are composed side by side: the other kinds are few, or hold many sources themselves.
      await workThrough(run, queuedItemsOf(stack, list), list === 'files' ? FILES_AT_ONCE : 1, item => composeSource(run, list, item))
    }
    // Reached after an abort as well, so that finished work is kept. An aborted signal without a
    // status counts as paused; without an abort endRun gets undefined and looks for a pause reason
    // among the failures.
    return stillThere(await endRun(run, abortSignal.aborted ? getInterruptStatus() ?? 'paused' : undefined))
  })
}
