import type { KnowledgeStackStatus } from '#ui/data/schema/knowledgeRecords.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { WatchedItem } from '../watching/changedSources.ts'
import { composableItemsOf, isQueued } from '../composing/queuedItems.ts'
import { countSearchableChunks, isProtected, itemsOf, needsEmbeddingIndexRebuild } from '../records/indexState.ts'
import { hasClassicStore, keepsClassicStore } from '../records/nextGenMarker.ts'
import { countFailedItems } from '../records/processingErrors.ts'
import { COMPARED_LISTS, comparedItemsOf, followedItemsOf, isFollowing } from '../watching/changedSources.ts'

/** What a stack needs next. Texts: `knowledgeStack.compose.<phase>`. */
export interface ComposeState {
  phase: 'empty' | 'composing' | 'paused' | 'aborted' | 'rebuild' | 'queued' | 'failed' | 'ready' | 'nothingFound' | 'classic' | 'classicBlocked' | 'migrated'
  queued: number
  failed: number
  chunks: number
  /** Some sources are not watched, so only a look at them tells whether the stack is up to date. */
  mayBeStale: boolean
}

/** One unreadable file is enough to mark its folder as failed, and new files may lie beside it. */
const isFailedFolder = ({ processingStatus, watchMode }: WatchedItem) => processingStatus === 'error' && watchMode !== 'ignore'

function mayBeStale(stack: KnowledgeStackRow): boolean {
  return COMPARED_LISTS.some((list) => {
    const followed = isFollowing(stack) ? followedItemsOf(stack, list) : []
    const failed = list === 'folders' || list === 'conversationProjects' ? composableItemsOf(stack, list).filter(isFailedFolder) : []
    return [...comparedItemsOf(stack, list), ...failed].some(item => !item.ignored && !followed.includes(item))
  })
}

export function composeStateOf(stack: KnowledgeStackRow, liveStatus?: KnowledgeStackStatus): ComposeState {
  const waiting = itemsOf(stack).filter(isQueued)
  const figures = { queued: waiting.length, failed: countFailedItems(stack), chunks: countSearchableChunks(stack), mayBeStale: mayBeStale(stack) }
  const phase = (): ComposeState['phase'] => {
    if (liveStatus === 'processing')
      return 'composing'
    if (hasClassicStore(stack))
      return isProtected(stack) ? 'classicBlocked' : 'classic'
    if (itemsOf(stack).length === 0)
      return 'empty'
    if (needsEmbeddingIndexRebuild(stack) && stack.vectorInfo)
      return 'rebuild'
    if (waiting.length > 0) {
      if (stack.status === 'paused' || stack.status === 'aborted')
        return stack.status
      if (keepsClassicStore(stack) && !stack.vectorInfo)
        return 'migrated'
      // Failed sources are composed again from the list of failures.
      return waiting.every(({ processingStatus }) => processingStatus === 'error') ? 'failed' : 'queued'
    }
    return figures.chunks > 0 ? 'ready' : 'nothingFound'
  }
  return { phase: phase(), ...figures }
}
