import type { KnowledgeStackItem, KnowledgeStackItemStatus, KnowledgeStackWatchMode } from '#ui/data/schema/knowledgeRecords.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { ItemList } from '../records/knowledgeStacks.ts'
import { isLocked, itemsOf, needsProcessing } from '../records/indexState.ts'
import { withStatus } from '../records/knowledgeStacks.ts'
import { hasClassicStore } from '../records/nextGenMarker.ts'
import { scheduleOf } from '../watching/composeSchedule.ts'

export type QueuedItem = KnowledgeStackItem & {
  watchMode?: KnowledgeStackWatchMode
  /** The status that a locked or ignored item gets back. Such items are composed only once more, for a new index. */
  lockAfter?: KnowledgeStackItemStatus
}

/** Whether the next compose reads it. */
export const isQueued = (item: QueuedItem): boolean => needsProcessing(item) && (item.watchMode !== 'ignore' || item.lockAfter !== undefined)

/** Whether a store may hold something of the item. What was never composed stays out when its changes are ignored. */
const wasComposed = ({ processingStatus }: QueuedItem) => ['completed', 'needsReprocessing', 'error'].includes(processingStatus)

/** Whether the item's chunks stay, whatever becomes of its source. */
export const isKept = (item: QueuedItem): boolean => isLocked(item) || (item.watchMode === 'ignore' && wasComposed(item))

/** Queues an item for a store that has nothing of it yet. A web page is taken from its copy, since its site may be gone. */
export function queueForNewStore<Item extends QueuedItem>(item: Item, status: 'pending' | 'needsReprocessing'): Item {
  if (item.watchMode === 'ignore' && !isKept(item))
    return item
  const lockAfter = isLocked(item) ? item.processingStatus : item.lockAfter ?? (item.watchMode === 'ignore' ? 'completed' : undefined)
  return { ...withStatus(item, status), checkpointPage: undefined, isOutdated: undefined, lockAfter }
}

/** An item as it stays in its stack after a run. */
export function settled(item: QueuedItem): QueuedItem {
  return item.lockAfter && item.processingStatus === 'completed' ? { ...withStatus(item, item.lockAfter), lockAfter: undefined } : item
}

/** What is composed into a store of the older kind. */
const CLASSIC_LISTS: ItemList[] = ['files', 'folders', 'notes', 'youTubeLinks']

type StackLists = Pick<KnowledgeStackRow, ItemList | 'extras'>

export function composableItemsOf(stack: StackLists, list: ItemList): QueuedItem[] {
  return hasClassicStore(stack) && !CLASSIC_LISTS.includes(list) ? [] : (stack[list] ?? []) as QueuedItem[]
}

export const queuedItemsOf = (stack: StackLists, list: ItemList): QueuedItem[] => composableItemsOf(stack, list).filter(isQueued)

/** A compose of it was paused or aborted: chats find no more than what was done until then. */
export const isLeftHalfway = (stack: KnowledgeStackRow): boolean => (stack.status === 'paused' || stack.status === 'aborted') && itemsOf(stack).some(isQueued)

/** Whether only the user will compose what was added or has changed. Some followed sources are composed by themselves once they have changed. */
function waitsForUser(item: QueuedItem & { loadMode?: string }, isComposedByItself: boolean): boolean {
  const { processingStatus, watchMode, loadMode, ignored } = item
  const isFollowed = isComposedByItself && (watchMode === 'watchCompose' || loadMode === 'sync')
  return isQueued(item) && !ignored && processingStatus !== 'error' && !(isFollowed && processingStatus === 'needsReprocessing')
}

/** Whether chats find only a part of the stack, or what a source said before. */
export function isBehind(stack: KnowledgeStackRow): boolean {
  const canBeComposed = stack.status !== 'processing' && !hasClassicStore(stack)
  return isLeftHalfway(stack) || (canBeComposed && itemsOf(stack).some(item => waitsForUser(item, scheduleOf(stack) !== 'manual')))
}
