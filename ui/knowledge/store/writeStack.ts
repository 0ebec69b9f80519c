/*
 * Writes changes to one stack and returns the first row of the update, which stillThere checks for
 * a missing one.
 */
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { KnowledgeStackChanges } from '../records/knowledgeStacks.ts'
import { stillThere, updateKnowledgeStack } from '../records/knowledgeStacks.ts'

/** Fails when the stack is gone. */
export async function writeStack(id: string, changes: KnowledgeStackChanges): Promise<KnowledgeStackRow> {
  return stillThere((await updateKnowledgeStack(id, changes))[0])
}
