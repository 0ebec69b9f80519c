import type { Result } from '#ui/core/result.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import { tellError } from '#ui/core/notices/toast.ts'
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

    /** Shows changes that were written without `take`: deleted chunks, an index that was found missing. */
    async refresh(id: string): Promise<void> {
      const stored = await fetchKnowledgeStackById(id)
      if (stored)
        store.applyUpdatedStack(stored, true)
    },

    /** Composes a stack and answers what has become of it. The list of jobs shows a run that failed; a run that could not begin is told here. */
    async compose(id: string): Promise<KnowledgeStackRow | undefined> {
      // A run that was just paused still has to end.
      if (useKnowledgeStackV2ProcessingStore().getInterruptStatus(id))
        await store.whenComposed(id)
      // After a double click the stack is being composed already, as the user sees.
      if (store.whenComposed(id))
        return undefined
      const composed = await store.composeKnowledgeStackV2({ id, comparesSources: true })
      if (composed.isErr && composed.error.name !== 'AbortError' && useKnowledgeStackV2ProcessingStore().getKnowledgeStackStatus(id) !== 'error')
        tellFailure(composed.error)
      return composed.unwrap(stack => stack, () => undefined)
    },
  }
}
