import type { KnowledgeStackFolderItem, KnowledgeStackItem, KnowledgeStackItemStatus, KnowledgeStackWatchMode } from '#ui/data/schema/knowledgeRecords.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { ItemList, KnowledgeStackChanges } from '../records/knowledgeStacks.ts'
import { logError, logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { deleteItemChunks } from '../composing/composeItem.ts'
import { fetchKnowledgeStackById, updateKnowledgeStack, withStatus } from '../records/knowledgeStacks.ts'
import { askStore, isMissingStore } from '../retrieval/askStore.ts'
import { deleteCachedKnowledgeStackFile } from '../sources/stackFiles.ts'

const staleStats = (extras: KnowledgeStackRow['extras'], reason: string) => ({ ...extras, composeStatsInvalid: true, composeStatsInvalidatedAt: new Date().toISOString(), composeStatsInvalidatedReason: reason })

async function loadStack(id: string): Promise<KnowledgeStackRow> {
  const stack = await fetchKnowledgeStackById(id)
  if (!stack)
    throw new Error('Knowledge stack not found')
  return stack
}

async function write(id: string, changes: KnowledgeStackChanges): Promise<KnowledgeStackRow> {
  const [row] = await updateKnowledgeStack(id, changes)
  if (!row)
    throw new Error('Failed to update knowledge stack')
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

const onItem = (id: string, list: ItemList, itemId: string, change: (item: KnowledgeStackItem) => KnowledgeStackItem) => Result.from(async () => write(id, changeItem(await loadStack(id), list, itemId, change)))

export const updateKnowledgeStackItems = (id: string, changes: KnowledgeStackChanges): Promise<Result<KnowledgeStackRow>> => Result.from(() => write(id, changes))

export function markStackItemForReprocessing(id: string, itemId: string, list: ItemList): Promise<Result<KnowledgeStackRow>> {
  return Result.from(async () => {
    const stack = await loadStack(id)
    return write(id, { ...changeItem(stack, list, itemId, item => withStatus(item, 'needsReprocessing')), status: 'needsReprocessing', extras: staleStats(stack.extras, `Item marked for reprocessing: ${itemId}`) })
  })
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
  const ids = [itemId]
  const stored = await Result.from(async () => {
    const documents = list === 'conversationProjects' || list === 'folders' ? await askStore('getKnowledgeStackDocuments', { knowledgeStackId: id }) : []
    const folder = (await loadStack(id)).folders?.find(folder => folder.id === itemId)
    ids.push(...documents.filter(document => document.itemId.startsWith(`${itemId}::`) || (folder && document.documentMetadata.sourceFolder === folder.path)).map(document => document.itemId))
    for (const each of ids)
      await askStore('updateDocumentIgnored', { knowledgeStackId: id, itemId: each, ignored })
  })
  if (stored.isErr && !isMissingStore(stored.error))
    logError('[ks2] update ignored in vector store failed', stored.error)
  return onItem(id, list, itemId, item => ({ ...item, ignored }))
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
    const stack = await loadStack(id)
    const items = (stack[list] ?? []) as (KnowledgeStackItem & { storagePath?: string, path?: string })[]
    const removed = items.filter(item => itemIds.includes(item.id))
    const row = await write(id, { [list]: items.filter(item => !itemIds.includes(item.id)), extras: staleStats(stack.extras, `${REASONS[list]} removed from knowledge stack`) })
    const cleaned = await Result.from(async () => {
      const documents = await askStore('getKnowledgeStackDocuments', { knowledgeStackId: id })
      const folders = list === 'folders' ? removed.map(({ path }) => path) : []
      await deleteItemChunks(id, documents.filter(({ itemId, documentMetadata }) => itemIds.some(removedId => itemId === removedId || itemId.startsWith(`${removedId}::`)) || folders.includes(documentMetadata.sourceFolder as string)).map(({ itemId }) => itemId))
    })
    if (cleaned.isErr && !isMissingStore(cleaned.error))
      logError(`[ks2] ${list} chunks delete failed`, cleaned.error)
    for (const { storagePath } of removed) {
      const deleted = storagePath ? await deleteCachedKnowledgeStackFile(storagePath) : undefined
      if (deleted?.isErr)
        logWarn(`[ks2] ${list} cache delete failed`, deleted.error)
    }
    return row
  })
}
