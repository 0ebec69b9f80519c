/*
 * Creates a stack from a starter's name, writes the description and notes into it, and shows the
 * saved row in the store. The stack comes first because writing the notes needs its id.
 */
import type { StarterStack } from '#registries/knowledgeStacks.ts'
import type { Result as Outcome } from '#ui/core/result.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import { Result } from '#ui/core/result.ts'
import { noteSource } from '../page/newSources.ts'
import { updateKnowledgeStackItems } from '../store/itemActions.ts'
import { useKnowledgeStackV2Store } from '../store/knowledgeStacksStore.ts'

/** A ready-made stack with its notes. It still has to be composed. */
export function makeStarterStack({ name, description, notes }: StarterStack): Promise<Outcome<KnowledgeStackRow>> {
  return Result.from(async () => {
    const store = useKnowledgeStackV2Store()
    // A failed step throws at unwrap, and Result.from hands that back as an error.
    const { id } = (await store.createQuickKnowledgeStack({ title: name })).unwrap()
    const sources = notes.map(({ title, content }) => noteSource(title, content))
    const stack = (await updateKnowledgeStackItems(id, { text: description, source: 'ootb', notes: sources })).unwrap()
    store.applyUpdatedStack(stack)
    return stack
  })
}
