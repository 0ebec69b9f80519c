import type { KnowledgeStackItem, KnowledgeStackItemStatus, KnowledgeStackWatchMode } from '#ui/data/schema/knowledgeRecords.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { ItemList } from '../records/knowledgeStacks.ts'
import { needsProcessing } from '../records/indexState.ts'
import { hasClassicStore } from '../records/nextGenMarker.ts'

export type QueuedItem = KnowledgeStackItem & {
  watchMode?: KnowledgeStackWatchMode
  /** A new index needs locked sources once more; then they are locked again. */
  lockAfter?: KnowledgeStackItemStatus
}

/** Whether the next compose reads it. */
export const isQueued = (item: QueuedItem): boolean => needsProcessing(item) && item.watchMode !== 'ignore'

/** What is composed into a store of the older kind. It names the files of folders otherwise, so all of them would go before the first is there again. */
const CLASSIC_LISTS: ItemList[] = ['files', 'notes', 'youTubeLinks']

export function queuedItemsOf(stack: Pick<KnowledgeStackRow, ItemList | 'extras'>, list: ItemList): QueuedItem[] {
  return hasClassicStore(stack) && !CLASSIC_LISTS.includes(list) ? [] : ((stack[list] ?? []) as QueuedItem[]).filter(isQueued)
}
