import type { Result } from '#ui/core/result.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import { tellError } from '#ui/core/toast.ts'
import { fetchKnowledgeStackById } from '../records/knowledgeStacks.ts'
import { useKnowledgeStackV2Store } from '../store/knowledgeStacksStore.ts'
import { useKnowledgeStackV2ProcessingStore } from '../store/processingStore.ts'

/** Shows what an action made of a stack, or why it failed. */
export function useStackActions() {
  const store = useKnowledgeStackV2Store()

  function tellFailure({ message }: { message: string }): void {
    tellError(message, 6000)
  }

  return {
    tellFailure,

    async take(action: Promise<Result<KnowledgeStackRow>>): Promise<boolean> {
      const outcome = await action
      if (outcome.isOk)
        store.applyUpdatedStack(outcome.value)
      else
        tellFailure(outcome.error)
      return outcome.isOk
    },

    /** Shows what has been written beside the store: chunks that are gone, an index that was found missing. */
    async refresh(id: string): Promise<void> {
      const stored = await fetchKnowledgeStackById(id)
      if (stored)
        store.applyUpdatedStack(stored, true)
    },

    /** Answers what has become of the stack. A run that failed stands in the list of jobs; one that could not begin is told here. */
    async compose(id: string): Promise<KnowledgeStackRow | undefined> {
      // One that was just paused still has to end.
      if (useKnowledgeStackV2ProcessingStore().getInterruptStatus(id))
        await store.whenComposed(id)
      // The second half of a double click: that it runs is to be seen.
      if (store.whenComposed(id))
        return undefined
      const composed = await store.composeKnowledgeStackV2({ id, comparesSources: true })
      if (composed.isErr && composed.error.name !== 'AbortError' && useKnowledgeStackV2ProcessingStore().getKnowledgeStackStatus(id) !== 'error')
        tellFailure(composed.error)
      return composed.unwrap(stack => stack, () => undefined)
    },
  }
}
