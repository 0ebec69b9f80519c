/*
 * Composes the queued items of a stack as a background job and keeps the page informed meanwhile.
 * The queue is gathered over all item lists; an empty one is answered at once, otherwise the stack
 * is marked as processing, the job runs, and the state is settled whichever way it ended. Item
 * status, progress and pauses go through the processing store, which the run also asks whether it
 * should stop. A finished row is applied to the shown stacks, while a failure becomes an error
 * message, a log entry and a notification.
 */
import type { Events } from '#shared/channels/channels.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { ItemStatusUpdate } from '../composing/stackRun.ts'
import type { StacksState } from './stacksState.ts'
import { PAGE_LEAVES, runJob } from '#ui/core/background/jobs.ts'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logDebug, logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { useNotificationLogger } from '#ui/data/notifications/notificationLogger.ts'
import { queuedItemsOf } from '../composing/queuedItems.ts'
import { runKnowledgeStackCompose } from '../composing/runCompose.ts'
import { createRunMeter } from '../composing/runMeter.ts'
import { DEFAULT_EMBEDDING_MODEL_PROVIDER_ID, defaultComposeSettings } from '../records/composeSettings.ts'
import { getKnowledgeStackIndexState, itemsOf, whyNotRebuilt } from '../records/indexState.ts'
import { changeKnowledgeStack, ITEM_LISTS } from '../records/knowledgeStacks.ts'
import { isStoppedByUser, withUsersPause } from '../records/usersPause.ts'
import { listen } from '../sources/stackFiles.ts'
import { useKnowledgeStackV2ProcessingStore } from './processingStore.ts'

/** Nobody reads faster, and each time the page is drawn anew. */
const SHOW_EVERY_MS = 500

/**
 * An empty queue is a success only while the index can be used. In the two states below nothing
 * can be composed from the queue although the stack is not ready, so the user gets the reason as
 * an error.
 */
function answerEmptyQueue(stack: KnowledgeStackRow): Result<KnowledgeStackRow> {
  const state = getKnowledgeStackIndexState(stack)
  if (state === 'sourceUnavailable')
    return Result.err(new Error(whyNotRebuilt(stack)))
  if (state === 'needsIndex')
    return Result.err(new Error(t('knowledgeStack.compose.rebuild.title')))
  logDebug('[ks2] compose skipped (no items need processing)', { id: stack.id })
  return Result.ok(stack)
}

/** Runs as a job: it goes on while the user is elsewhere in the program. */
function runAsJob(
  { knowledgeStacksById }: StacksState,
  { id: knowledgeStackId, title, composeSettings }: KnowledgeStackRow,
  itemCount: number,
  abortSignal: AbortSignal,
): Promise<KnowledgeStackRow> {
  const processing = useKnowledgeStackV2ProcessingStore()
  const readProgress = createRunMeter(itemCount)
  let nextShow = 0
  let reading: string | undefined
  return runJob({ name: title }, async ({ signal, report }) => {
    // Stopped in the list of jobs or by a reload, the run only pauses: it can go on from here.
    signal.addEventListener('abort', () => processing.getInterruptStatus(knowledgeStackId) || processing.pauseProcessing({ knowledgeStackId }))

    function onProgress(update: ItemStatusUpdate): void {
      // The meter is fed each update, also those not shown. The detail is remembered so that it
      // can come back after a model download.
      const run = readProgress(update)
      reading = run.detail
      // With an update shown at 1000 ms the next is due at 1500. One at 1200 is dropped if the
      // item's status is the same; with a new status the item is updated at once, but the progress
      // of the run waits.
      const isDue = performance.now() >= nextShow
      if (isDue || processing.getItemStatus(update.itemId)?.status !== update.status)
        processing.updateItemStatus(update)
      if (!isDue)
        return
      nextShow = performance.now() + SHOW_EVERY_MS
      processing.runs.set(knowledgeStackId, run)
      report({ progress: run.progress, detail: run.detail })
    }

    /** Shows why nothing goes on, until the next source begins. */
    function showDetail(detail: string | undefined): void {
      // The order counts: 0 holds only for a run without progress so far, the known progress
      // overrides it, and the new detail comes last. So the bar does not jump back.
      processing.runs.set(knowledgeStackId, { progress: 0, ...processing.runs.get(knowledgeStackId), detail })
      report({ detail })
    }
    // At 41.7 percent the user reads 41. From 100 on, the detail of the source that was being read
    // returns.
    const showDownload = ({ progress: percent }: Events['transformer:downloadProgress']) =>
      showDetail(percent < 100 ? t('knowledgeStack.compose.fetchingModel', { percent: Math.floor(percent) }) : reading)
    // A stack without settings of its own falls back to the default model here. Outside the
    // desktop app this is false, and nothing is listened to.
    const isOnDevice = isRunningAsApp && { ...defaultComposeSettings, ...composeSettings }.embeddingModel.providerId === DEFAULT_EMBEDDING_MODEL_PROVIDER_ID
    const stopHearing = isOnDevice ? listen('transformer:downloadProgress', showDownload) : undefined

    function hasItem(itemId: string): boolean {
      // Looked up at each call, so that items removed during the run are noticed. A stack that is
      // not in the map says nothing about its items, so they count as present.
      const stack = knowledgeStacksById.value.get(knowledgeStackId)
      return !stack || itemsOf(stack).some(({ id }) => id === itemId)
    }

    const onBusy = () => showDetail(t('knowledgeStack.compose.serviceBusy'))
    const getInterruptStatus = () => processing.getInterruptStatus(knowledgeStackId)
    const composed = await runKnowledgeStackCompose({ knowledgeStackId, abortSignal, getInterruptStatus, onProgress, onBusy, hasItem }).finally(() =>
      stopHearing?.(),
    )
    const row = composed.unwrap()
    // Stopping the run in the list of jobs counts as pressing "Pause".
    const isStoppedNow = row.status === 'paused' && signal.aborted && signal.reason !== PAGE_LEAVES
    // If the stack can no longer be changed because it is gone, the row from the run is the
    // answer.
    return isStoppedNow ? await changeKnowledgeStack(knowledgeStackId, ({ extras }) => ({ extras: withUsersPause(extras) })) ?? row : row
  })
}

/** Composes what the stack has queued, and shows how far it is and how it ended. */
export async function composeQueuedItems(state: StacksState, stack: KnowledgeStackRow, abortSignal: AbortSignal): Promise<Result<KnowledgeStackRow>> {
  const { applyUpdatedStack, errorMessage } = state
  const processing = useKnowledgeStackV2ProcessingStore()
  const knowledgeStackId = stack.id
  // Gathers the ids over all lists, as the run and its progress count the stack as a whole.
  const queue = ITEM_LISTS.flatMap(list => queuedItemsOf(stack, list).map(({ id }) => id))
  if (queue.length === 0) {
    // From now on the stack follows its sources again, though none has changed yet.
    const begun = isStoppedByUser(stack)
      && await changeKnowledgeStack(knowledgeStackId, ({ extras }) => ({ extras: { ...extras, ks2ComposeResume: undefined } }))
    if (begun)
      applyUpdatedStack(begun)
    return answerEmptyQueue(begun || stack)
  }
  // What is left of an earlier run has to go before the new queue is set up, or old finished items
  // would show beside it.
  processing.clearCompletedItems(knowledgeStackId)
  processing.resetItemsForProcessing({ itemIds: queue, knowledgeStackId })
  processing.updateKnowledgeStackStatusInMemory({ knowledgeStackId, status: 'processing' })
  // The job throws when composing fails. Caught here as a Result, it lets the clean-up below run
  // in both cases.
  const composed = await Result.from(() => runAsJob(state, stack, queue.length, abortSignal))
  processing.runs.delete(knowledgeStackId)
  // A run that ended well may still be paused, so the status is taken from the row.
  processing.updateKnowledgeStackStatusInMemory({ knowledgeStackId, status: composed.isOk ? composed.value.status : 'error' })
  if (composed.isOk)
    applyUpdatedStack(composed.value, true)
  // No source is being composed any more: their stored status counts.
  processing.clearItemsByKnowledgeStackId(knowledgeStackId)
  if (composed.isOk)
    return composed
  logError('[ks2] compose failed', composed.error)
  errorMessage.value = composed.error.message
  void useNotificationLogger().exposeException({
    error: composed.error,
    message: t('knowledgeStack.messages.notComposed', { stack: stack.title }),
    options: { metadata: { action: 'compose', knowledgeStackId, title: stack.title } },
  })
  return composed
}
