/*
 * Changes the items in a stack's lists: their content, status, lock, ignore flag and watch mode,
 * or whether they are there at all. Each change goes through write, which works on the stored row
 * and throws if the stack is gone; callers get the throw as a failed Result. Changes to chosen
 * items share changeItems, which replaces them in their list in one go. Ignoring and removing also
 * touch the vector store after the row is written, and a failure there is logged without taking
 * the change back.
 */
import type { KnowledgeStackFolderItem, KnowledgeStackItem, KnowledgeStackItemStatus, KnowledgeStackWatchMode } from '#ui/data/schema/knowledgeRecords.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { ItemList, KnowledgeStackChanges } from '../records/knowledgeStacks.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError, logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { deleteCopies } from '../classic/classicCopies.ts'
import { endMigration } from '../classic/endMigration.ts'
import { deleteItemChunks } from '../composing/composeItem.ts'
import { countStored } from '../composing/endRun.ts'
import { findDocumentsOfItems, listDocumentsOfItems, storeIgnored } from '../composing/itemDocument.ts'
import { changeKnowledgeStack, stillThere, withStatus } from '../records/knowledgeStacks.ts'
import { deleteCachedKnowledgeStackFile } from '../sources/stackFiles.ts'

/** The first change since the last compose counts: from it on the stack waits for the next one. */
function staleStats(extras: KnowledgeStackRow['extras'], reason: string) {
  // With one change at 10:00 and another at 11:00, the time stays 10:00 while the reason becomes
  // the later one. A time left from before the last compose is not used, because the stats are
  // then no longer marked invalid.
  return {
    ...extras,
    composeStatsInvalid: true,
    composeStatsInvalidatedAt: (extras?.composeStatsInvalid && extras.composeStatsInvalidatedAt) || new Date().toISOString(),
    composeStatsInvalidatedReason: reason,
  }
}

async function write(id: string, change: Parameters<typeof changeKnowledgeStack>[1]): Promise<KnowledgeStackRow> {
  return stillThere(await changeKnowledgeStack(id, change))
}

/** Folders may also be named by their path. */
function isMeantBy(itemIds: readonly string[], list: ItemList): (item: KnowledgeStackItem) => boolean {
  const ids = new Set(itemIds)
  return item => ids.has(item.id) || (list === 'folders' && ids.has((item as KnowledgeStackFolderItem).path))
}

/** All in one, since each change writes the whole list. */
function changeItems(
  stack: KnowledgeStackRow,
  list: ItemList,
  itemIds: readonly string[],
  change: (item: KnowledgeStackItem) => KnowledgeStackItem,
): KnowledgeStackChanges {
  const items = (stack[list] ?? []) as KnowledgeStackItem[]
  const isMeant = isMeantBy(itemIds, list)
  // One match is enough. Ids that fit nothing are passed over as long as another one does, and the
  // error comes before any list is answered for writing.
  if (!items.some(isMeant))
    throw new Error(t('toolbox.studio.gone'))
  return { [list]: items.map(item => isMeant(item) ? change(item) : item) }
}

function onItems(id: string, list: ItemList, itemIds: readonly string[], change: (item: KnowledgeStackItem) => KnowledgeStackItem) {
  return Result.from(() => write(id, stack => changeItems(stack, list, itemIds, change)))
}

export function updateKnowledgeStackItems(id: string, changes: KnowledgeStackChanges): Promise<Result<KnowledgeStackRow>> {
  // The fields given here replace the stored ones whole; lists are not merged item by item.
  return Result.from(() => write(id, () => changes))
}

export function markStackItemsForReprocessing(id: string, itemIds: readonly string[], list: ItemList): Promise<Result<KnowledgeStackRow>> {
  // Items, stack status and stale stats go into one write, so a waiting item is not stored without
  // its stack waiting, too.
  return Result.from(() => write(id, stack => ({
    ...changeItems(stack, list, itemIds, item => ({
      ...withStatus(item, 'needsReprocessing'),
      // Reads a PDF from its first page again: the pages that are stored may have changed, too.
      checkpointPage: undefined,
      ...list === 'webLinks' && { isOutdated: true },
    })),
    status: 'needsReprocessing',
    extras: staleStats(stack.extras, `Item marked for reprocessing: ${itemIds.join(', ')}`),
  })))
}

export function setItemLock(id: string, itemIds: readonly string[], list: ItemList, status: KnowledgeStackItemStatus): Promise<Result<KnowledgeStackRow>> {
  return onItems(id, list, itemIds, (item) => {
    // Setting the permanent lock once more is allowed. Any other status for such an item throws,
    // and with it the whole batch stays unchanged.
    if (item.processingStatus === 'lockedPermanent' && status !== 'lockedPermanent')
      throw new Error('Cannot modify permanently locked items')
    return withStatus(item, status)
  })
}

export function unlockItem(id: string, itemIds: readonly string[], list: ItemList): Promise<Result<KnowledgeStackRow>> {
  return Result.from(() => write(id, async (stack) => {
    // An item that was locked before it was ever read still waits to be composed.
    const documents = await listDocumentsOfItems(id, stack[list]?.filter(isMeantBy(itemIds, list)) ?? [])
    // The itemId of a document may have more after "::". A document with itemId "f1::a" and
    // sourceFolder "/notes" adds both "f1" and "/notes", so its item can be found by id or by
    // folder path.
    const sources = new Set(documents.flatMap(({ itemId, documentMetadata }) => [itemId.split('::')[0], documentMetadata.sourceFolder]))
    return changeItems(stack, list, itemIds, (item) => {
      if (item.processingStatus === 'lockedPermanent')
        throw new Error('Cannot unlock permanently locked items')
      // An item with something stored was read before and is completed, otherwise it is pending.
      // The fallback to the id matters: documents without a sourceFolder put undefined into the
      // set, which an item without a path would match.
      return withStatus(item, sources.has(item.id) || sources.has((item as KnowledgeStackFolderItem).path ?? item.id) ? 'completed' : 'pending')
    })
  }))
}

export async function setItemIgnored(id: string, itemIds: readonly string[], list: ItemList, ignored: boolean): Promise<Result<KnowledgeStackRow>> {
  const changed = await onItems(id, list, itemIds, item => ({ ...item, ignored }))
  // Taken from the row as it was written. If that write failed the list is empty, and no item is
  // changed in the vector store.
  const items = changed.isOk ? changed.value[list]?.filter(isMeantBy(itemIds, list)) ?? [] : []
  // The row is what counts: if the vector store cannot follow, that is logged and the caller still
  // gets the result of the row.
  const stored = await Result.from(() => storeIgnored(id, items, ignored))
  if (stored.isErr)
    logError('[ks2] update ignored in vector store failed', stored.error)
  return changed
}

export function setItemWatchMode(
  id: string,
  itemIds: readonly string[],
  list: ItemList,
  watchMode: KnowledgeStackWatchMode,
): Promise<Result<KnowledgeStackRow>> {
  return onItems(id, list, itemIds, item => ({ ...item, watchMode }) as KnowledgeStackItem)
}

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
    // Filled inside the change from the stored row, because the clean-up below needs the items
    // after they have left the list.
    let removed: (KnowledgeStackItem & { storagePath?: string })[] = []
    // The row is written first: a clean-up that fails then leaves some data behind, but no item in
    // the list whose data is gone. Ids that match nothing are no error here, unlike in
    // changeItems.
    const row = await write(id, (stack) => {
      const items = (stack[list] ?? []) as KnowledgeStackItem[]
      removed = items.filter(item => itemIds.includes(item.id))
      return { [list]: items.filter(item => !itemIds.includes(item.id)), extras: staleStats(stack.extras, `${REASONS[list]} removed from knowledge stack`) }
    })
    const cleaned = await Result.from(async () => deleteItemChunks(id, await findDocumentsOfItems(id, removed)))
    if (cleaned.isErr)
      logError(`[ks2] ${list} chunks delete failed`, cleaned.error)
    for (const { storagePath } of removed) {
      // Only items with a copy of their own have a storagePath. A copy that cannot be deleted does
      // not hold up the others.
      const deleted = storagePath ? await deleteCachedKnowledgeStackFile(storagePath) : undefined
      if (deleted?.isErr)
        logWarn(`[ks2] ${list} cache delete failed`, deleted.error)
    }
    await deleteCopies(removed)
    // Counted after the chunks are deleted, so that the numbers no longer include them.
    const counts = await Result.from(() => countStored(id))
    // Looked at twice: the row from above may be out of date by the time of this write, and counts
    // alone must not make a vectorInfo where there is none.
    const counted = counts.isOk && row.vectorInfo
      ? await write(id, ({ vectorInfo }) => ({ vectorInfo: vectorInfo && { ...vectorInfo, ...counts.value } }))
      : row
    return await endMigration(counted) ?? counted
  })
}
