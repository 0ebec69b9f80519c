import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { WatchedItem } from '../watching/changedSources.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { findSourceChange, FOLLOWED_LISTS } from '../watching/changedSources.ts'
import { markStackItemsForReprocessing } from './itemActions.ts'

/** One that nobody watches still counts when the user composes. */
const isCompared = ({ processingStatus, loadMode, watchMode }: WatchedItem) => processingStatus === 'completed' && loadMode !== 'static' && watchMode !== 'ignore'

/** Queues the sources that are no longer as the stack has read them. */
export async function markChangedSources(stack: KnowledgeStackRow, signal: AbortSignal): Promise<KnowledgeStackRow> {
  let marked = stack
  for (const list of FOLLOWED_LISTS) {
    const changedIds: string[] = []
    for (const item of ((stack[list] ?? []) as WatchedItem[]).filter(isCompared)) {
      signal.throwIfAborted()
      const changed = await Result.from(() => findSourceChange(stack, list, item))
      if (changed.isErr)
        logWarn('[ks2] a source could not be compared', { knowledgeStackId: stack.id, itemId: item.id, error: changed.error })
      else if (changed.value)
        changedIds.push(item.id)
    }
    if (changedIds.length)
      marked = (await markStackItemsForReprocessing(stack.id, changedIds, list)).unwrap()
  }
  return marked
}
