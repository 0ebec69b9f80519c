import type { KnowledgeStackQuerySettings } from '../schema/knowledgeRecords.ts'
import type { ConversationTextMessageKnowledgeStackChunksRow } from '../schema/schema.ts'

/** Files and stacks are often named for people. The id still tells which chunks come from the same document. */
function withoutNames({ knowledgeStackId, chunkText, text, similarity, metadata }: Record<string, unknown>): Record<string, unknown> {
  return { knowledgeStackId, chunkText, text, similarity, metadata: { itemId: (metadata as { itemId?: string } | undefined)?.itemId } }
}

/** What stacks held for a reply, for models and exported files. Where personal data were taken out of the texts, names stay here, too. */
export function chunksForOthers(
  { chunks, querySettings }: Pick<ConversationTextMessageKnowledgeStackChunksRow, 'chunks' | 'querySettings'>,
): Record<string, unknown>[] {
  const isScrubbed = (querySettings as KnowledgeStackQuerySettings | null)?.enablePiiScrubbing
  return (isScrubbed ? chunks?.map(withoutNames) : chunks) ?? []
}
