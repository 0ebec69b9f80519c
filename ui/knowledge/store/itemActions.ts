import type { KnowledgeStackFolderItem, KnowledgeStackItem, KnowledgeStackItemStatus, KnowledgeStackWatchMode } from '#ui/data/schema/knowledgeRecords.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { ItemList, KnowledgeStackChanges } from '../records/knowledgeStacks.ts'
import { logError, logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { deleteItemChunks } from '../composing/composeItem.ts'
import { findDocumentsOfItems } from '../composing/itemDocument.ts'
import { changeKnowledgeStack, withStatus } from '../records/knowledgeStacks.ts'
import { askStore } from '../retrieval/askStore.ts'
import { deleteCachedKnowledgeStackFile } from '../sources/stackFiles.ts'

const staleStats = (extras: KnowledgeStackRow['extras'], reason: string) => ({ ...extras, composeStatsInvalid: true, composeStatsInvalidatedAt: new Date().toISOString(), composeStatsInvalidatedReason: reason })

async function write(id: string, change: Parameters<typeof changeKnowledgeStack>[1]): Promise<KnowledgeStackRow> {
  const row = await changeKnowledgeStack(id, change)
  if (!row)
    throw new Error('Knowledge stack not found')
  return row
}

/** Folders may also be named by their path. */
function changeItem(stack: KnowledgeStackRow, list: ItemList, itemId: string, change: (item: KnowledgeStackItem) => KnowledgeStackItem): KnowledgeStackChanges {
  const items = (stack[list] ?? []) as KnowledgeStackItem[]
  const isMeant = (item: KnowledgeStackItem) => item.id === itemId || (list === 'folders' && (item as KnowledgeStackFolderItem).path === itemId)
  if (!items.some(isMeant))
    throw new Error(`Item not found: ${itemId}`)
  return { [list]: items.map(item => isMeant(item) ? change(item) : item) }
}

const onItem = (id: string, list: ItemList, itemId: string, change: (item: KnowledgeStackItem) => KnowledgeStackItem) => Result.from(() => write(id, stack => changeItem(stack, list, itemId, change)))

export const updateKnowledgeStackItems = (id: string, changes: KnowledgeStackChanges): Promise<Result<KnowledgeStackRow>> => Result.from(() => write(id, () => changes))

export function markStackItemForReprocessing(id: string, itemId: string, list: ItemList): Promise<Result<KnowledgeStackRow>> {
  return Result.from(() => write(id, stack => ({
    // The pages of a PDF that are stored already may have changed, too.
    ...changeItem(stack, list, itemId, item => ({ ...withStatus(item, 'needsReprocessing'), checkpointPage: undefined })),
    status: 'needsReprocessing',
    extras: staleStats(stack.extras, `Item marked for reprocessing: ${itemId}`),
  })))
}

export function setItemLock(id: string, itemId: string, list: ItemList, status: KnowledgeStackItemStatus): Promise<Result<KnowledgeStackRow>> {
  return onItem(id, list, itemId, (item) => {
    if (item.processingStatus === 'lockedPermanent' && status !== 'lockedPermanent')
      throw new Error('Cannot modify permanently locked items')
    return withStatus(item, status)
  })
}

export function unlockItem(id: string, itemId: string, list: ItemList): Promise<Result<KnowledgeStackRow>> {
  return onItem(id, list, itemId, (item) => {
    if (item.processingStatus === 'lockedPermanent')
      throw new Error('Cannot unlock permanently locked items')
    return withStatus(item, 'completed')
  })
}

/** Search leaves it out at once; its chunks stay. */
export async function setItemIgnored(id: string, itemId: string, list: ItemList, ignored: boolean): Promise<Result<KnowledgeStackRow>> {
  const changed = await onItem(id, list, itemId, item => ({ ...item, ignored }))
  const item = changed.isOk && changed.value[list]?.find(item => item.id === itemId)
  const stored = await Result.from(async () => {
    for (const document of item ? await findDocumentsOfItems(id, [item]) : [])
      await askStore('updateDocumentIgnored', { knowledgeStackId: id, itemId: document, ignored })
  })
  if (stored.isErr)
    logError('[ks2] update ignored in vector store failed', stored.error)
  return changed
}

export const setItemWatchMode = (id: string, itemId: string, list: ItemList, watchMode: KnowledgeStackWatchMode): Promise<Result<KnowledgeStackRow>> => onItem(id, list, itemId, item => ({ ...item, watchMode }) as KnowledgeStackItem)

const REASONS: Record<ItemList, string> = {
  files: 'Files',
  folders: 'Folders',
  notes: 'Notes',
  youTubeLinks: 'YouTube links',
  webLinks: 'Web links',
  conversations: 'Conversations',
  conversationProjects: 'Conversation projects',
}

/** Takes sources out of a stack, with all that was made from them. */
export function removeStackItems(id: string, list: ItemList, itemIds: string[]): Promise<Result<KnowledgeStackRow>> {
  return Result.from(async () => {
    let removed: (KnowledgeStackItem & { storagePath?: string })[] = []
    const row = await write(id, (stack) => {
      const items = (stack[list] ?? []) as KnowledgeStackItem[]
      removed = items.filter(item => itemIds.includes(item.id))
      return { [list]: items.filter(item => !itemIds.includes(item.id)), extras: staleStats(stack.extras, `${REASONS[list]} removed from knowledge stack`) }
    })
    const cleaned = await Result.from(async () => deleteItemChunks(id, await findDocumentsOfItems(id, removed)))
    if (cleaned.isErr)
      logError(`[ks2] ${list} chunks delete failed`, cleaned.error)
    for (const { storagePath } of removed) {
      const deleted = storagePath ? await deleteCachedKnowledgeStackFile(storagePath) : undefined
      if (deleted?.isErr)
        logWarn(`[ks2] ${list} cache delete failed`, deleted.error)
    }
    return row
  })
}
