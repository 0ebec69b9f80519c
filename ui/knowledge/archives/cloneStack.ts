/*
 * Makes a second stack from an existing one under a fresh id. Fresh ids for the sources are drawn
 * first, then the vector store is copied and its documents renamed, then the items are copied, and
 * last the row is inserted. The shared map newIds ties these steps together: documents, folder
 * manifests and items must agree on the same new id. The flag copy, set once the store's fate is
 * known, decides whether items keep their state or are queued, and whether the row stays composed
 * or becomes a draft.
 */
import type { KnowledgeStackItem } from '#ui/data/schema/knowledgeRecords.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { ItemList } from '../records/knowledgeStacks.ts'
import { eq } from 'drizzle-orm'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { generateId } from '#ui/core/generateId.ts'
import { copyRecord } from '#ui/core/json.ts'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { schemaKnowledgeStacks } from '#ui/data/schema/schema.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { takeOverCopies } from '../classic/classicCopies.ts'
import { queueForNewStore } from '../composing/queuedItems.ts'
import { itemsOf } from '../records/indexState.ts'
import { fetchKnowledgeStackById, ITEM_LISTS, stillThere } from '../records/knowledgeStacks.ts'
import { hasClassicStore } from '../records/nextGenMarker.ts'
import { nameOfItem } from '../records/processingErrors.ts'
import { isAtRest, withUsersPause } from '../records/usersPause.ts'
import { askStore } from '../retrieval/askStore.ts'
import { idOfFile, readFolderManifest, writeFolderManifest } from '../sources/folderFiles.ts'

/**
 * The places that some kinds of items carry besides their common fields. One optional shape lets
 * copyItem handle the items of all lists alike.
 */
interface Copied extends KnowledgeStackItem { storagePath?: string, path?: string, opfsPath?: string | null }

/** The extras of a copy: those of its original, without anything about runs. The copy of a stack at rest is at rest, too. */
function extrasOfClone(stack: KnowledgeStackRow): Record<string, unknown> {
  // The destructuring drops the old store's id, the last error and the notes on interrupted or
  // invalidated composing. They describe runs of the original, and the copy would otherwise seem
  // to have failed or paused itself.
  const { id, title, createdAt, updatedAt, extras } = stack
  const {
    classicStoreId,
    processingError,
    composeStatsInvalid,
    composeStatsInvalidatedAt,
    composeStatsInvalidatedReason,
    ks2ComposeResume,
    ks2ComposePauseReason,
    ...kept
  } = extras ?? {}
  // The spread comes first so that the fields below win over those of the original. A pinned
  // original thus gives an unpinned copy. If there is no ks2 yet, the spread adds nothing.
  const ks2 = {
    ...kept.ks2 as object,
    vectorStore: 'sqlite-vec',
    pinnedAt: null,
    archivedAt: null,
    cloneFrom: { id, title, createdAt, updatedAt, clonedAt: new Date().toISOString() },
  }
  // ks2 stands last, so that it also replaces the one still contained in kept.
  return { ...isAtRest(stack) ? withUsersPause(kept, { isAtRest: true }) : kept, ks2 }
}

/** Copies a stack, and with `withChunks` what was composed from its sources, so that it can be searched at once. Of one of an older version it makes a current one, which has yet to be composed. */
export function cloneStack(sourceId: string, { title, withChunks }: { title: string, withChunks: boolean }): Promise<Result<KnowledgeStackRow>> {
  return Result.from(async () => {
    // Reading the original happens outside the try block: if it fails, nothing has been created
    // under the new id that would have to be removed.
    const source = stillThere(await fetchKnowledgeStackById(sourceId))
    const isClassic = hasClassicStore(source)
    const workspaceSlug = useWorkspacesStore().activeWorkspace!.slug
    const id = generateId()
    const newIds = new Map<string, string>()
    let copy = false

    /** Cached pages and files are the copy's own: the original may go. */
    async function copyItem(item: Copied): Promise<Copied> {
      // The id comes from the map, since renameDocuments may already have written it into the
      // store. A different one would cut the item off from its documents.
      const itemId = newIds.get(item.id) ?? generateId()
      // The item is copied first, so that setting storagePath below leaves the original's item as
      // it is.
      const own = { ...copyRecord(item)!, id: itemId, opfsPath: isClassic ? item.opfsPath : undefined }
      if (item.storagePath) {
        const copied = await requireDesktopApi().sendAndReceive('knowledgeStackV2:copyCachedFile', {
          knowledgeStackId: id,
          workspaceSlug,
          fileId: itemId,
          fileName: nameOfItem(item),
          sourcePath: item.storagePath,
        })
        // A cached file that can't be copied does not end the cloning: the item merely goes
        // without a storagePath.
        own.storagePath = copied.error ? undefined : copied.storagePath
      }
      // With a copied store the item keeps its state, as its documents are there already.
      // Otherwise it is queued as pending and has to be composed.
      return copy ? own : queueForNewStore(own, 'pending')
    }

    // Resolves to false if the original has no store yet, in which case the clone goes on as a
    // draft. Other errors are thrown and end up in the cleanup of cloneStack.
    async function copyStore(): Promise<boolean> {
      const answer = await askStore('copyDatabase', { sourceKnowledgeStackId: sourceId, targetKnowledgeStackId: id })
      if (answer.error === 'DB_NOT_FOUND')
        return false
      if (answer.error)
        throw new Error(answer.message || 'Failed to copy sqlite-vec database')
      // The copied database still names the original's stack id in its contents. This has to
      // precede renameDocuments, which asks for the documents under the new id.
      await askStore('updateKnowledgeStackIdReferences', { knowledgeStackId: id, oldKnowledgeStackId: sourceId, newKnowledgeStackId: id })
      return true
    }

    /** Files of folders are known by where they lie in which stack, conversations of projects by both their ids. */
    async function renameDocuments(): Promise<void> {
      // Documents name their folder by path, not by id, so the map leads from the path to the
      // folder's new id.
      const folderIds = new Map((source.folders ?? []).map(({ id: folderId, path }) => [path, newIds.get(folderId)!]))
      const documents = await askStore('getKnowledgeStackDocuments', { knowledgeStackId: id })
      const itemMappings = await Promise.all(documents.map(async ({ itemId: oldItemId, documentMetadata: { sourceFolder, filePath } }) => {
        const folderId = folderIds.get(sourceFolder as string)
        // An id may consist of an owner and a member, joined by "::". With p1 mapped to x9,
        // "p1::c7" becomes "x9::c7", while a plain "n1" is looked up whole. An owner that is not
        // in the map keeps its id.
        const [owner, ...rest] = oldItemId.split('::')
        return { oldItemId, newItemId: folderId ? await idOfFile(id, folderId, filePath as string) : [newIds.get(owner!) ?? owner, ...rest].join('::') }
      }))
      await askStore('updateDocumentItemIds', { knowledgeStackId: id, itemMappings })
      // The manifests below refer to documents by id as well, so they need the same old-to-new
      // pairs that the store has just received.
      const renamed = new Map(itemMappings.map(({ oldItemId, newItemId }) => [oldItemId, newItemId]))
      // The manifests of folders and projects tell what of them is composed.
      const owners = [
        ...(source.folders ?? []).map(({ id: ownerId, path }) => ({ ownerId, path })),
        ...(source.conversationProjects ?? []).map(({ id: ownerId, projectId: path }) => ({ ownerId, path })),
      ]
      for (const { ownerId, path } of owners) {
        // Read under the original's ids and written under the new ones, so the original's manifest
        // stays untouched. Without its own manifest, the copy would not know which members are
        // composed already.
        const manifest = await readFolderManifest({ workspaceSlug, knowledgeStackId: sourceId, folderId: ownerId }, path)
        const entries = Object.entries(manifest.completed).map(([member, entry]) => [member, { ...entry, itemId: renamed.get(entry.itemId) ?? entry.itemId }])
        await writeFolderManifest(
          { workspaceSlug, knowledgeStackId: id, folderId: newIds.get(ownerId)! },
          { ...manifest, completed: Object.fromEntries(entries) },
        )
      }
    }

    try {
      // Must run before the store is copied and the items are, as both look up their new ids here.
      ITEM_LISTS.flatMap(list => (source[list] ?? []) as Copied[]).forEach(item => newIds.set(item.id, generateId()))
      // An older stack, or a copy without chunks, never gets as far as copyStore. The result has
      // to be in place before copyItem runs, which reads this flag.
      copy = withChunks && !isClassic && await copyStore()
      if (copy)
        await renameDocuments()
      const lists: Partial<Record<ItemList, Copied[]>> = {}
      for (const list of ITEM_LISTS)
        lists[list] = await Promise.all(((source[list] ?? []) as Copied[]).map(copyItem))
      // The times are taken out, so that the copy does not pass for a row as old as its original.
      const { createdAt, updatedAt, ...values } = source
      // Later keys win: the copied lists, id, title and extras replace those of the original.
      // Without a copied store, the last spread also clears what would claim that the stack is
      // composed.
      const [row] = await getWorkspaceDb().insert(schemaKnowledgeStacks).values({
        ...values,
        ...lists as object,
        id,
        title,
        extras: extrasOfClone(source),
        source: 'custom',
        ...!copy && { status: 'draft', vectorInfo: null, composeStats: null },
      }).returning()
      return isClassic ? await takeOverCopies(row!, itemsOf(row!)) : row!
    }
    catch (error) {
      // The insert may not have happened yet, in which case this deletes nothing. Row and store
      // both go, so that no half-made stack stays in the list, and the error is thrown on for the
      // Result.
      await getWorkspaceDb().delete(schemaKnowledgeStacks).where(eq(schemaKnowledgeStacks.id, id))
      await askStore('deleteDatabase', { knowledgeStackId: id })
      throw error
    }
  })
}
