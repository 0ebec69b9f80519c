/*
 * Asks the user for a knowledge stack, adds a conversation or a project to it and tells the
 * outcome in a toast. Both exported functions supply a name and a store operation to one shared
 * routine, which runs the operation only after a stack has been chosen.
 */
import type { Result } from '#ui/core/result.ts'
import type { ConversationTextProjectRow, ConversationTextRow, KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import { useOverlay } from '@nuxt/ui/composables'
import { generateId } from '#ui/core/generateId.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { tellError, useAppToast } from '#ui/core/notices/toast.ts'
import { useKnowledgeStackV2Store } from '../store/knowledgeStacksStore.ts'
import AddToStackDialog from './AddToStackDialog.vue'

/**
 * A function rather than a constant, so that each added record gets an id of its own.
 */
const fresh = () => ({ id: generateId(), processingStatus: 'pending' as const, watchMode: 'manual' as const })

/**
 * The operation reports an expected failure in its result. If it rejects instead, the rejection
 * passes on to the caller and no toast appears.
 */
async function addTo(item: string, add: (knowledgeStackId: string) => Promise<Result<{ stack: KnowledgeStackRow, addedCount: number }>>): Promise<void> {
  const stackId = await useOverlay().create(AddToStackDialog, { destroyOnClose: true }).open({ itemLabel: item }).result
  // Closing the dialog without a choice ends here, with no notice.
  if (!stackId)
    return
  const toast = useAppToast()
  const added = await add(stackId)
  if (added.isErr)
    return tellError(t('knowledgeStack.addTo.error'), 4000)
  const { addedCount, stack: { title: stack } } = added.value
  // A count of 0 is no failure: the item was in the stack before, and a shorter, neutral notice
  // says so.
  toast.add(addedCount > 0
    ? { severity: 'success', summary: t('done'), detail: t('knowledgeStack.addTo.added', { item, stack }), life: 4000 }
    : { severity: 'info', summary: t('done'), detail: t('knowledgeStack.addTo.alreadyThere', { item, stack }), life: 3000 })
}

/** Lets the user bring a conversation into a stack of their choice. */
export function addConversationToStack(
  { id: conversationId, title, projectId, lastActivityAt }:
    & Pick<ConversationTextRow, 'id' | 'title' | 'projectId'>
    & Partial<Pick<ConversationTextRow, 'lastActivityAt'>>,
): Promise<void> {
  // An empty title is replaced, too. The same name then stands in the dialog, in the toast and in
  // the stored record.
  const name = title || t('conversation.title')
  return addTo(
    name,
    knowledgeStackId =>
      useKnowledgeStackV2Store().addConversationsToStack({
        knowledgeStackId,
        conversations: [{ ...fresh(), conversationId, title: name, projectId, lastActivityAt }],
      }),
  )
}

/** The same for a project with all its conversations. */
export function addProjectToStack({ id: projectId, name }: Pick<ConversationTextProjectRow, 'id' | 'name'>): Promise<void> {
  return addTo(
    name,
    knowledgeStackId => useKnowledgeStackV2Store().addConversationProjectToStack({ knowledgeStackId, project: { ...fresh(), projectId, name } }),
  )
}
