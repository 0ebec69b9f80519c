/*
 * Closes a compose run by bringing the store and the stack's row in line with what was done. The
 * run's notes are saved first, then the store drops or hides what the user no longer wants, and
 * the totals are read from what remains. One change of the row merges the noted progress, settles
 * the status of the items and the stack, and rewrites the extras. The progress rows may be deleted
 * only after that change, since it reads them.
 */
import type { KnowledgeStackDocumentSummary } from '#shared/channels/knowledgeStore.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { QueuedItem } from './queuedItems.ts'
import type { StackRun } from './stackRun.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { endMigration } from '../classic/endMigration.ts'
import { isLocked, itemsOf } from '../records/indexState.ts'
import { applyComposeProgressRows, changeKnowledgeStack, deleteComposeProgress, fetchComposeProgress, fetchKnowledgeStackById, ITEM_LISTS, withStatus } from '../records/knowledgeStacks.ts'
import { hasClassicStore } from '../records/nextGenMarker.ts'
import { askStore } from '../retrieval/askStore.ts'
import { deleteItemChunks } from './composeItem.ts'
import { collectGaps, collectTexts, findDocumentsOfItems, storeIgnored } from './itemDocument.ts'
import { isQueued, settled } from './queuedItems.ts'

export type InterruptStatus = 'paused' | 'aborted'

/** Deletes or hides what the user has removed or ignored during the run: the run has read it all the same. */
async function hideUnwantedItems({ knowledgeStackId, stack }: StackRun): Promise<void> {
  const stored = await fetchKnowledgeStackById(knowledgeStackId)
  if (!stored)
    return
  const now = new Map(itemsOf(stored).map(item => [item.id, item]))
  const before = new Map(itemsOf(stack).map(item => [item.id, item]))
  // Taken from the run's own snapshot, because the stored row no longer has them and their ids and
  // paths are needed to find their documents.
  const removed = [...before.values()].filter(({ id }) => !now.has(id))
  await deleteItemChunks(knowledgeStackId, await findDocumentsOfItems(knowledgeStackId, removed))
  // A missing flag counts as false, so undefined against false is no change. An item added during
  // the run counts only if it is already ignored.
  const changed = [...now.values()].filter(({ id, ignored }) => Boolean(ignored) !== Boolean(before.get(id)?.ignored))
  for (const ignored of [true, false])
    await storeIgnored(knowledgeStackId, changed.filter(item => Boolean(item.ignored) === ignored), ignored)
}

export function countDocuments(documents: readonly KnowledgeStackDocumentSummary[]) {
  return {
    totalChunks: documents.reduce((sum, { totalChunks }) => sum + totalChunks, 0),
    totalFiles: documents.length,
  }
}

/** What can be found in a stack now. */
export const countStored = async (knowledgeStackId: string) => countDocuments(await askStore('getKnowledgeStackDocuments', { knowledgeStackId }))

async function readTotals(knowledgeStackId: string) {
  // If either request fails, both results are lost: the totals are there as a whole or not at all.
  const [documents, analytics] = await Promise.all([
    askStore('getKnowledgeStackDocuments', { knowledgeStackId }),
    askStore('getKnowledgeStackAnalytics', { knowledgeStackId }),
  ])
  return { counts: countDocuments(documents), findGaps: collectGaps(documents), hasText: collectTexts(documents), analytics }
}

/** Writes into the stack what its run has done; nothing when it is gone. What the user changed in the lists during the run stays as it is. */
export async function endRun(run: StackRun, interruptedAs: InterruptStatus | undefined): Promise<KnowledgeStackRow | null> {
  const { knowledgeStackId, failures, timings } = run
  await run.notes.save()
  // The notes carry the run's own database, but the calls below get just the stack's id, so they
  // must not start once another workspace is open.
  if (!run.isInWorkspace())
    throw new Error('Another workspace is open')
  await hideUnwantedItems(run)
  // Failed statistics do not fail the run: without totals the row keeps its earlier counts and
  // composeStats, and the items keep their gaps.
  const totals = (await Result.from(() => readTotals(knowledgeStackId))).unwrap(found => found, (error) => {
    logWarn('[ks2] failed to read persisted vector stats', error)
    return undefined
  })
  const totalMs = performance.now() - run.begunAt
  const pauseReason = failures.getPauseReason()
  // The caller's status wins over a pause that the failures caused.
  const interrupt = interruptedAs ?? (pauseReason ? 'paused' : undefined)

  function settle(item: QueuedItem): QueuedItem {
    if (item.processingStatus === 'error' && failures.ofItems.has(item.id))
      return { ...item, error: failures.ofItems.get(item.id) }
    // A file still pending when the run is paused becomes paused. An item marked as an error
    // without an entry in this run's failures takes the last branch and keeps its status.
    return interrupt && isQueued(item) && item.processingStatus !== 'error'
      ? withStatus(item, interrupt)
      : { ...settled(item), ...run.readSources.get(item.id) }
  }

  /** Whether the item has no text. A store is only made with the first text, and one of the older kind cannot tell which files are a folder's. */
  function isEmpty(stored: KnowledgeStackRow, item: QueuedItem): boolean | undefined {
    if (hasClassicStore(stored) || isLocked(item) || isQueued(item))
      return undefined
    if (!stored.vectorInfo)
      return true
    // Gives true or undefined, never false; without totals the earlier answer stands.
    return totals ? !totals.hasText(item) || undefined : item.isEmpty
  }

  function describeLastFailure() {
    const last = failures.getLast()
    if (!last)
      return undefined
    const { error: { message, context, timestamp }, source: { type: itemType, id: itemId, name: itemName } } = last
    const lastError = { message, originalErrorMessage: context?.originalErrorMessage, timestamp, itemType, itemId, itemName }
    return { processingError: { lastError, processingDurationMs: totalMs } }
  }

  const row = await changeKnowledgeStack(knowledgeStackId, async (stored) => {
    const merged = applyComposeProgressRows(stored, await fetchComposeProgress(knowledgeStackId))
    // These keys are taken out so that an earlier run's state does not linger. A stack that was
    // paused and now completes loses ks2ComposeResume, the pause reason and embedsAnew; an
    // interrupted one gets embedsAnew back below.
    const {
      composeStatsInvalid,
      composeStatsInvalidatedAt,
      composeStatsInvalidatedReason,
      processingError,
      embeddingIndexNeedsRebuild,
      ks2ComposeResume,
      ks2ComposePauseReason,
      embedsAnew,
      ...extras
    } = stored.extras ?? {}
    // The checks for gaps and emptiness see the item as merged, before settle gives back a status
    // from lockAfter.
    const finish = (item: QueuedItem) => ({
      ...settle(item),
      gaps: totals && !isLocked(item) ? totals.findGaps(item) : item.gaps,
      isEmpty: isEmpty(stored, item),
    })
    return {
      ...Object.fromEntries(ITEM_LISTS.map(list => [list, ((merged[list] ?? []) as QueuedItem[]).map(finish)])),
      status: interrupt ?? (failures.ofItems.size ? 'completedWithErrors' : 'completed'),
      vectorInfo: stored.vectorInfo && { ...stored.vectorInfo, ...totals?.counts },
      composeStats: totals?.analytics
        ? { ...totals.analytics, breakdown: totals.analytics.breakdown as Record<string, never>, timings: { ...timings, totalMs } }
        : stored.composeStats,
      extras: {
        ...extras,
        ...describeLastFailure(),
        ...interrupt && { ks2ComposeResume: { interruptedAt: new Date().toISOString(), status: interrupt }, embedsAnew },
        ...pauseReason && { ks2ComposePauseReason: pauseReason },
      },
    }
  })
  // Had the change thrown, these rows would still hold the progress.
  await deleteComposeProgress(knowledgeStackId)
  return row && endMigration(row)
}
