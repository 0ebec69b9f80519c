import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { KnowledgeStackChanges } from '../records/knowledgeStacks.ts'
import { updateKnowledgeStack } from '../records/knowledgeStacks.ts'

/** Fails when the stack is gone. */
export async function writeStack(id: string, changes: KnowledgeStackChanges, failure: string): Promise<KnowledgeStackRow> {
  const [row] = await updateKnowledgeStack(id, changes)
  if (!row)
    throw new Error(failure)
  return row
}
