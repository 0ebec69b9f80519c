/*
 * Prepares a stack so that the next compose reads its sources again; it does not compose by
 * itself. If the embedding index has to be made anew, it first makes sure that no kept item would
 * be lost and that the model answers, then notes the rebuild, and only then deletes the store.
 * Last, the folder manifests are deleted and the items are queued. The order matters, since the
 * deletion cannot be undone.
 */
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { QueuedItem } from '../composing/queuedItems.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { listDocumentsOfItems } from '../composing/itemDocument.ts'
import { noteArchived } from '../composing/projectMembers.ts'
import { isKept, queueForNewStore } from '../composing/queuedItems.ts'
import { findUnreadable } from '../composing/readableSources.ts'
import { generateEmbeddings } from '../embedding/generateEmbeddings.ts'
import { defaultComposeSettings } from '../records/composeSettings.ts'
import { getKnowledgeStackIndexState, needsEmbeddingIndexRebuild, whyNotRebuilt, withLostIndex } from '../records/indexState.ts'
import { changeKnowledgeStack, fetchKnowledgeStackById, ITEM_LISTS, stillThere } from '../records/knowledgeStacks.ts'
import { askStore } from '../retrieval/askStore.ts'
import { deleteFolderManifest } from '../sources/folderFiles.ts'

/** Everything is read again at the next compose; with another model the index is made anew. */
export async function forceCompose(id: string, signal?: AbortSignal): Promise<KnowledgeStackRow> {
  const stack = stillThere(await fetchKnowledgeStackById(id))
  const workspaceSlug = useWorkspacesStore().activeWorkspace?.slug
  const isRebuild = needsEmbeddingIndexRebuild(stack)
  // Only a rebuild needs the sources for what is already stored, so only then do missing ones
  // stand in the way.
  if (isRebuild && getKnowledgeStackIndexState(stack) === 'sourceUnavailable')
    throw new Error(whyNotRebuilt(stack))
  if (isRebuild) {
    for (const list of ITEM_LISTS) {
      // Kept items would otherwise stay as they are, but a rebuild has to read them again. The
      // first one with something unreadable stops it all, before anything has been changed.
      for (const item of ((stack[list] ?? []) as QueuedItem[]).filter(isKept)) {
        const lost = await findUnreadable(stack, list, item, await listDocumentsOfItems(stack.id, [item]))
        if (lost)
          throw new Error(t('knowledgeStack.compose.wouldLose', { name: lost }))
      }
    }
    // Tries the model first: with a wrong key or a server that is off, the old index would be lost for nothing.
    await generateEmbeddings([stack.title], { ...defaultComposeSettings, ...stack.composeSettings }.embeddingModel, { signal })
    // Noted before the store is deleted, so that a rebuild that is cut off is found again.
    stillThere(
      await changeKnowledgeStack(stack.id, async ({ extras, conversationProjects }) => ({
        status: 'needsReprocessing',
        extras: withLostIndex(extras),
        ...workspaceSlug && conversationProjects
        && { conversationProjects: await Promise.all(conversationProjects.map(project => noteArchived(stack.id, workspaceSlug, project))) },
      })),
    )
    await askStore('deleteDatabase', { knowledgeStackId: stack.id })
  }
  // Manifests are filed by workspace, so without an active one the loop has nothing to go through.
  // This is also what makes the assertion on the slug below hold.
  for (const { id } of workspaceSlug ? [...stack.folders ?? [], ...stack.conversationProjects ?? []] : [])
    await deleteFolderManifest({ workspaceSlug: workspaceSlug!, knowledgeStackId: stack.id, folderId: id })
  return stillThere(
    await changeKnowledgeStack(stack.id, (current) => {
      // Without a rebuild, kept items stay untouched and the others are queued. With one, kept
      // items are queued as well, because the store that held them is gone. The lists come from
      // the current row, which may have changed since the stack was fetched.
      const lists = Object.fromEntries(
        ITEM_LISTS.map(list => [list, (current[list] ?? []).map(item => isKept(item) && !isRebuild ? item : queueForNewStore(item, 'needsReprocessing'))]),
      )
      // Taken out by name so that they are missing from the rest: marks of the earlier state must
      // not outlive this reset.
      const { embeddingIndexNeedsRebuild, processingError, ks2ComposeResume, ks2ComposePauseReason, ...extras } = current.extras ?? {}
      const stale = {
        composeStatsInvalid: true,
        composeStatsInvalidatedAt: new Date().toISOString(),
        composeStatsInvalidatedReason: 'Force compose',
        embedsAnew: true,
      }
      // After a rebuild the old numbers would describe a deleted store. Otherwise both fields are
      // left out and keep their values.
      return { ...lists, status: 'needsReprocessing', extras: { ...extras, ...stale }, ...isRebuild && { vectorInfo: null, composeStats: null } }
    }),
  )
}
