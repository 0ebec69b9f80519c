/*
 * Reads and edits the chunks of one knowledge stack by way of askStore, and hands failures back as
 * a Result. Both ways of deleting share one path: the single delete calls the batch delete, which
 * asks the store first and marks the stack's row only afterwards, once the store has reported a
 * count above zero. Loading items and ignoring a document leave that row as it is.
 */
import type { KnowledgeStackDocumentInfo, StitchableItem } from '#shared/channels/knowledgeStore.ts'
import { logError, logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { changeKnowledgeStack } from '../records/knowledgeStacks.ts'
import { askStore, isMissingStore } from './askStore.ts'

interface OfStack { knowledgeStackId: string }

export interface StackChunkItems {
  items: StitchableItem[]
  /** The keys are the items' ids. */
  documentInfoMap: Map<string, KnowledgeStackDocumentInfo>
}

/** What a stack's store holds, item by item. */
export function loadKnowledgeStackChunkItems({ knowledgeStackId }: OfStack): Promise<Result<StackChunkItems>> {
  return Result.from(async () => {
    try {
      const items = await askStore('getStitchableItems', { knowledgeStackId })
      // This request needs the ids from the first one, so the two cannot run side by side.
      const documentInfoMap = items.length > 0
        ? await askStore('getDocumentInfoByItemIds', { knowledgeStackId, itemIds: items.map(({ itemId }) => itemId) })
        : new Map()
      return { items, documentInfoMap }
    }
    catch (error) {
      // A missing store counts as an empty stack and gives a success without items. Other errors
      // are thrown on and end up in the Result.
      if (!isMissingStore(error))
        throw error
      return { items: [], documentInfoMap: new Map() }
    }
  })
}

/** Keeps an item's chunks, but leaves them out of searches. */
export async function updateKnowledgeStackDocumentIgnored(request: OfStack & { itemId: string, ignored: boolean }): Promise<Result<void>> {
  const updated = await Result.from(() => askStore('updateDocumentIgnored', request))
  if (updated.isErr)
    logError('[ks2] chunks update ignored failed', updated.error)
  return updated
}

/** The stack's figures no longer hold; the next compose counts anew. */
async function markKnowledgeStackChunksInvalid({ knowledgeStackId, reason, deletedCount }: OfStack & { reason: string, deletedCount: number }): Promise<void> {
  // The count stops at zero: 10 chunks less 3 deleted leave 7, while 2 less 3 leave 0. A row
  // without totalChunks keeps its vectorInfo untouched. A failure is logged and not returned, so
  // the caller still learns how many chunks are gone.
  const marked = await Result.from(() => changeKnowledgeStack(knowledgeStackId, ({ extras, vectorInfo }) => ({
    extras: { ...extras, composeStatsInvalid: true, composeStatsInvalidatedAt: new Date().toISOString(), composeStatsInvalidatedReason: reason },
    ...vectorInfo?.totalChunks !== undefined && { vectorInfo: { ...vectorInfo, totalChunks: Math.max(0, vectorInfo.totalChunks - deletedCount) } },
  })))
  if (marked.isErr || !marked.value)
    logWarn('[ks2] chunks mark invalid failed', { knowledgeStackId, error: marked.isErr ? marked.error : 'stack not found' })
}

/** Answers how many there were. */
export function deleteKnowledgeStackChunksBatch(
  { knowledgeStackId, chunkIds, reason }: OfStack & { chunkIds: string[], reason: string },
): Promise<Result<number>> {
  return Result.from(async () => {
    // An empty list does not reach the store and counts as 0, which also leaves the stack
    // unmarked.
    const deletedCount = chunkIds.length > 0 ? await askStore('batchDeleteChunksByChunkIds', { knowledgeStackId, chunkIds }) : 0
    if (deletedCount > 0)
      await markKnowledgeStackChunksInvalid({ knowledgeStackId, reason, deletedCount })
    return deletedCount
  })
}

export async function deleteKnowledgeStackChunk({ knowledgeStackId, chunkId, reason }: OfStack & { chunkId: string, reason: string }): Promise<Result<true>> {
  const deleted = await deleteKnowledgeStackChunksBatch({ knowledgeStackId, chunkIds: [chunkId], reason })
  // The batch takes a count of 0 as a success; for a single chunk it becomes an error.
  return deleted.chain(count => count > 0 ? Result.ok(true) : Result.err(new Error('The chunk does not exist any more')))
}
