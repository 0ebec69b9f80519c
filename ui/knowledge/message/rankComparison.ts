import type { StoredChunk } from './chunkSource.ts'

export interface RankComparison { similarityRank: number, rerankRank: number, /** How many places the chunk has moved up. */ delta: number }

export const getChunkRankKey = (chunk: StoredChunk, position: number): string => chunk.chunkId ?? chunk.metadata?.chunkId ?? String(position)

export const getChunkSimilarity = ({ similarity, score }: StoredChunk): number => similarity ?? score ?? 0

/** How far reranking has moved each chunk of a reranked list. Empty when nothing was reranked. */
export function buildRerankRankComparison(chunks: readonly StoredChunk[]): Map<string, RankComparison> {
  if (!chunks.some(({ rerankScore }) => rerankScore !== undefined))
    return new Map()
  // The search has its own order, in which a chunk that is less alike may stand ahead.
  const scoreOf = (chunk: StoredChunk) => chunk.score ?? getChunkSimilarity(chunk)
  const asFound = chunks.toSorted((a, b) => scoreOf(b) - scoreOf(a))
  const similarityRanks = new Map(asFound.map((chunk, position) => [getChunkRankKey(chunk, position), position + 1]))
  return new Map(chunks.map((chunk, position) => {
    const key = getChunkRankKey(chunk, position)
    const rerankRank = position + 1
    const similarityRank = similarityRanks.get(key) ?? rerankRank
    return [key, { similarityRank, rerankRank, delta: similarityRank - rerankRank }]
  }))
}

export const formatRankDelta = ({ delta }: Pick<RankComparison, 'delta'>): string => delta > 0 ? `↑${delta}` : delta < 0 ? `↓${-delta}` : '↔'
