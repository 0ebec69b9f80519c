import type { KnowledgeStackItem, KnowledgeStackItemStatus, KnowledgeStackWatchMode } from '#ui/data/schema/knowledgeRecords.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { ItemList } from '../records/knowledgeStacks.ts'
import { needsProcessing } from '../records/indexState.ts'

export type QueuedItem = KnowledgeStackItem & {
  watchMode?: KnowledgeStackWatchMode
  /** A new index needs locked sources once more; then they are locked again. */
  lockAfter?: KnowledgeStackItemStatus
}

/** Whether the next compose reads it. */
export const isQueued = (item: QueuedItem): boolean => needsProcessing(item) && item.watchMode !== 'ignore'
export const queuedItemsOf = (stack: Pick<KnowledgeStackRow, ItemList>, list: ItemList): QueuedItem[] => ((stack[list] ?? []) as QueuedItem[]).filter(isQueued)
