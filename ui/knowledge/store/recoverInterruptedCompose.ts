/*
 * Brings a stack whose compose was cut off back to a state from which it can go on. The progress
 * rows left by that run are merged into the sources of the stack, together with what the stored
 * documents say about them. One write then stores the sources, the counts and the status, and only
 * after it are the progress rows deleted. A failure is logged and the caller gets the stack as it
 * came in, so recovery does not stop a compose from starting.
 */
import type { KnowledgeStackItem } from '#ui/data/schema/knowledgeRecords.ts'
import type { KnowledgeStackComposeProgressRow, KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { countDocuments } from '../composing/endRun.ts'
import { collectGaps, sourceAsRead } from '../composing/itemDocument.ts'
import { settled } from '../composing/queuedItems.ts'
import { applyComposeProgressRows, changeKnowledgeStack, deleteComposeProgress, ITEM_LISTS, withStatus } from '../records/knowledgeStacks.ts'
import { askStore } from '../retrieval/askStore.ts'

/** A compose that no longer runs was cut off: what it had finished counts. */
export async function recoverInterruptedCompose(stack: KnowledgeStackRow, progress: KnowledgeStackComposeProgressRow[]): Promise<KnowledgeStackRow> {
  // Either sign is enough: a status still at 'processing', or progress rows that nobody has
  // merged.
  if (stack.status !== 'processing' && progress.length === 0)
    return stack
  const stored = await Result.from(async () => {
    // A store that cannot be read counts as one without documents, so the progress rows are merged
    // even then.
    const documents = await askStore('getKnowledgeStackDocuments', { knowledgeStackId: stack.id }).catch(() => [])
    const counts = countDocuments(documents)
    const findGaps = collectGaps(documents)
    const finished = new Set(progress.filter(({ processingStatus }) => processingStatus === 'completed').map(({ itemId }) => itemId))
    const readSources = new Map(documents.filter(({ itemId }) => finished.has(itemId)).map(document => [document.itemId, sourceAsRead(document)]))
    // Runs after the progress rows are merged, so a source still at 'processing' is one the run
    // was in the middle of. The others are settled, and those that a row reports as completed also
    // take over what their document says was read.
    const restore = (item: KnowledgeStackItem) =>
      item.processingStatus === 'processing' ? withStatus(item, 'paused') : { ...settled(item), ...readSources.get(item.id), gaps: findGaps(item) ?? item.gaps }
    const row = await changeKnowledgeStack(stack.id, (current) => {
      const merged = applyComposeProgressRows(current, progress)
      const lists = Object.fromEntries(ITEM_LISTS.map(list => [list, (merged[list] ?? []).map(restore)]))
      // Without the new number no chat could search it before the next compose has ended.
      const vectorInfo = current.vectorInfo && { ...current.vectorInfo, ...counts.totalFiles && counts }
      // Why an earlier run had paused says nothing of the one that was cut off.
      const { ks2ComposePauseReason, ...extras } = current.extras ?? {}
      // A stack that was not at 'processing' but had rows left keeps its status and its extras.
      return { ...lists, vectorInfo, ...current.status === 'processing' && { status: 'paused', extras } }
    })
    // Must follow the write: if that fails, the rows are still there for another try.
    await deleteComposeProgress(stack.id)
    return row
  })
  if (stored.isErr)
    logWarn('[ks2] recover interrupted compose failed', { knowledgeStackId: stack.id, error: stored.error })
  return stored.unwrap(row => row ?? stack, () => stack)
}
