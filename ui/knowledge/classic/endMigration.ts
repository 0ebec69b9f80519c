import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import { Result } from '#ui/core/result.ts'
import { itemsOf, needsProcessing } from '../records/indexState.ts'
import { changeKnowledgeStack, ITEM_LISTS } from '../records/knowledgeStacks.ts'
import { keepsClassicStore } from '../records/nextGenMarker.ts'
import { askStore } from '../retrieval/askStore.ts'
import { forgetClassicStore } from './forgetClassicStore.ts'

async function hasChunks(knowledgeStackId: string): Promise<boolean> {
  const documents = await Result.from(() => askStore('getKnowledgeStackDocuments', { knowledgeStackId }))
  return documents.isOk && documents.value.some(({ totalChunks }) => totalChunks > 0)
}

/** Deletes a migrated stack's old store, once all sources are composed and can be read in the new one. A source that failed, waits or is ignored keeps it. */
export async function endMigration(stack: KnowledgeStackRow): Promise<KnowledgeStackRow | null> {
  const isComposed = (row: KnowledgeStackRow) => keepsClassicStore(row) && !itemsOf(row).some(needsProcessing)
  if (!isComposed(stack) || !await hasChunks(stack.id))
    return stack
  // First, since a store that a row still needs is not deleted.
  const settled = await changeKnowledgeStack(stack.id, (current) => {
    // Another workspace may be open now, whose copy of the stack is not composed that far.
    if (!isComposed(current))
      return {}
    const { classicStoreId, ...extras } = current.extras ?? {}
    return {
      ...Object.fromEntries(ITEM_LISTS.map(list => [list, (current[list] ?? []).map(item => 'opfsPath' in item ? { ...item, opfsPath: undefined } : item)])),
      extras,
    }
  })
  if (settled && !keepsClassicStore(settled))
    await forgetClassicStore(stack)
  return settled
}
