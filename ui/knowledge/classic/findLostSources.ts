import type { KnowledgeStackItem } from '#ui/data/schema/knowledgeRecords.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import { isSourceReadable } from '../composing/readableSources.ts'
import { hasCopy } from './classicCopies.ts'

/** The files and folders that can be read neither at their place nor from a copy: only the old store still holds them. */
export async function findLostSources(stack: KnowledgeStackRow): Promise<KnowledgeStackItem[]> {
  const isLost = async (list: 'files' | 'folders', item: KnowledgeStackItem) => !await hasCopy(item) && !await isSourceReadable(stack, list, item)
  const found = await Promise.all((['files', 'folders'] as const)
    .flatMap(list => (stack[list] ?? []).map(async (item: KnowledgeStackItem) => await isLost(list, item) ? [item] : [])))
  return found.flat()
}
