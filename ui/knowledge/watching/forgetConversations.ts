/*
 * Takes the text of deleted conversations out of each stack that holds such a conversation or any
 * project. For every stack the chunks go first, then conversations listed by themselves are marked
 * as failed with the reason that they are gone. Projects lose only the chunks and keep their
 * status.
 */
import type { KnowledgeStackConversation } from '#ui/data/schema/knowledgeRecords.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { deleteItemChunks } from '../composing/composeItem.ts'
import { isLocked } from '../records/indexState.ts'
import { changeKnowledgeStack } from '../records/knowledgeStacks.ts'
import { buildProcessingError } from '../records/processingErrors.ts'
import { useKnowledgeStackV2Store } from '../store/knowledgeStacksStore.ts'

/** What was said in deleted conversations can no longer be found by a search, unless their source is locked. */
export async function forgetConversations(conversationIds: string[]): Promise<void> {
  const store = useKnowledgeStackV2Store()
  const isGone = (item: KnowledgeStackConversation) => conversationIds.includes(item.conversationId) && !isLocked(item)

  async function forget(stackId: string): Promise<void> {
    const stack = store.knowledgeStacksById.get(stackId)
    const sources = stack?.conversations?.filter(isGone) ?? []
    const projects = stack?.conversationProjects?.filter(project => !isLocked(project)) ?? []
    // A project's chunks are kept per conversation under a joined id: project p1 with deleted c1
    // and c2 gives p1::c1 and p1::c2. The ids are built for every unlocked project, whether or not
    // it held the conversation.
    await deleteItemChunks(stackId, [...sources.map(({ id }) => id), ...projects.flatMap(project => conversationIds.map(id => `${project.id}::${id}`))])
    if (sources.length === 0)
      return
    const errorOf = (id: string) => buildProcessingError(id, 'conversation', 'compose conversation', new Error(t('knowledgeStack.problems.conversationGone')))
    const changed = await changeKnowledgeStack(stackId, ({ conversations }) => ({
      conversations: conversations?.map(item => isGone(item) ? { ...item, processingStatus: 'error', error: errorOf(item.id) } : item),
    }))
    if (changed)
      store.applyUpdatedStack(changed, true)
  }

  // The stacks are copied into an array first, since the loop waits between them and the map may
  // change meanwhile.
  for (const { id, conversations, conversationProjects } of [...store.knowledgeStacksById.values()]) {
    if (!conversations?.some(isGone) && !conversationProjects?.length)
      continue
    await forget(id)
    // A run may just be reading these conversations, so they are forgotten once more after it.
    void store.whenComposed(id)?.then(() => forget(id))
  }
}
