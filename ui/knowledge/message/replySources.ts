import type { ConversationTextMessageKnowledgeStackChunksRow } from '#ui/data/schema/schema.ts'
import type { KnowledgeStacksInfo } from '#ui/data/schema/selections.ts'
import type { StoredChunk } from './chunkSource.ts'
import type { RankComparison } from './rankComparison.ts'
import { eq, sql } from 'drizzle-orm'
import { t } from '#ui/core/i18n/i18n.ts'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { schemaConversationTextMessageKnowledgeStackChunks as kept } from '#ui/data/schema/schema.ts'
import { buildRerankRankComparison, getChunkRankKey } from './rankComparison.ts'

/** How much a reply was given. Its texts, which can be long, are only read when somebody opens them. */
export function countReplySources(id: string): Promise<Result<{ chunks: number, stacks: number } | undefined>> {
  return Result.from(async () => {
    const [counts] = await getWorkspaceDb().select({
      chunks: sql<number>`json_array_length(${kept.chunks})`,
      stacks: sql<number>`(SELECT count(DISTINCT coalesce(json_extract(value, '$.knowledgeStackId'), '')) FROM json_each(${kept.chunks}))`,
    }).from(kept).where(eq(kept.id, id))
    return counts
  })
}

export interface SourceGroup { id: string, name: string, chunks: { key: string, chunk: StoredChunk, rank?: RankComparison }[] }

/** The chunks of a reply by their stacks, in the order in which the model got them. */
export function groupReplySources({ chunks, querySettings }: Pick<ConversationTextMessageKnowledgeStackChunksRow, 'chunks' | 'querySettings'>): SourceGroup[] {
  const { rerankModel = 'none' } = (querySettings ?? {}) as Partial<KnowledgeStacksInfo>
  const groups = Map.groupBy((chunks ?? []) as StoredChunk[], ({ knowledgeStackId }) => knowledgeStackId ?? 'unknown')
  return [...groups].map(([id, ofStack]) => {
    const ranks = rerankModel === 'none' ? undefined : buildRerankRankComparison(ofStack)
    return {
      id,
      name: ofStack[0]!.knowledgeStackName ?? t('knowledgeStack.sources.unknownStack'),
      chunks: ofStack.map((chunk, position) => {
        const key = getChunkRankKey(chunk, position)
        return { key: `${key} ${position}`, chunk, rank: chunk.rerankScore === undefined ? undefined : ranks?.get(key) }
      }),
    }
  })
}
