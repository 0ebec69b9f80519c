/*
 * Compares the ignore rules that apply to each stack before and after a change, and marks the
 * folders of the stacks whose rules differ. The change must have reached the store when its
 * promise resolves, since the second reading takes the folder ids from there.
 */
import { hasClassicStore } from '../records/nextGenMarker.ts'
import { findIgnoreRules } from '../sources/folderFiles.ts'
import { useKnowledgeStackV2Store } from '../store/knowledgeStacksStore.ts'

/** After a change that brings a stack other ignore rules, its folders are read again with the next compose. */
export async function markByNewRules<T>(change: () => Promise<T>): Promise<T> {
  const store = useKnowledgeStackV2Store()
  const readRules = () =>
    Promise.all(
      [...store.knowledgeStacksById.values()].filter(stack => stack.folders?.length && !hasClassicStore(stack)).map(async ({ id, folderId }) =>
        [id, await findIgnoreRules(folderId)] as const,
      ),
    )
  // Has to be read before the change runs, or there would be nothing to compare with.
  const before = new Map(await readRules())
  const outcome = await change()
  for (const [knowledgeStackId, rules] of await readRules()) {
    // Folders that are not completed are left unmarked. A stack that was not read before has no
    // earlier rules and counts as changed unless it has none now.
    const composed = rules === before.get(knowledgeStackId)
      ? []
      : store.knowledgeStacksById.get(knowledgeStackId)!.folders!.filter(({ processingStatus }) => processingStatus === 'completed')
    for (const { id: itemId } of composed)
      await store.markItemForReprocessing({ knowledgeStackId, itemId, itemType: 'folders' })
  }
  return outcome
}
