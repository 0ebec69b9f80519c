/*
 * Asks Jina's rerank service to order chunks by how well they suit a query, and gives copies that
 * carry the score as rerankScore. Undefined means that no ranking was made, so the caller keeps
 * its own order; errors of the request pass through.
 */
import type { FoundChunk } from './foundChunk.ts'
import { addressOf } from '#shared/addresses.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { useJinaApiKeysStore } from '#ui/webdata/keys/jinaApiKeysStore.ts'
import { requestJson } from '#ui/webdata/services/requestJson.ts'

interface RerankAnswer { results?: { index: number, relevance_score: number }[] }

interface RerankRequest { chunks: FoundChunk[], query: string, model: string, topN?: number, signal?: AbortSignal }

/** The chunks in the order in which a reranker puts them; those that it passes over follow. Nothing where there is nobody to ask. */
export async function rerankChunksWithJina({ chunks, query, model, topN, signal }: RerankRequest): Promise<FoundChunk[] | undefined> {
  if (chunks.length === 0)
    return undefined
  const keys = useJinaApiKeysStore()
  await keys.ensureLoaded()
  const key = keys.getValidKey()
  if (!key) {
    logWarn('[ks2] rerank skipped (missing Jina API key)')
    return undefined
  }
  // The answer names texts by their place in this list, so it must keep the order of chunks.
  const { results } = await requestJson<RerankAnswer>({
    service: 'Jina',
    address: `${addressOf('jinaApi')}/v1/rerank`,
    headers: { Authorization: `Bearer ${key}` },
    body: {
      model,
      query,
      top_n: Math.max(1, Math.min(topN || chunks.length, chunks.length)),
      documents: chunks.map(({ scrubbedChunk, chunkText }) => scrubbedChunk || chunkText),
      return_documents: false,
    },
    signal,
  })
  if (!results?.length)
    return undefined
  const scores = new Map<FoundChunk, number>()
  // An index outside the list is skipped, and a repeated one keeps its first score.
  for (const { index, relevance_score: score } of results) {
    const chunk = chunks[index]
    if (chunk && !scores.has(chunk))
      scores.set(chunk, score)
  }
  // A Map keeps the order of insertion: for chunks A, B, C and an answer of 2, 0 this gives C, A,
  // B.
  return [...[...scores].map(([chunk, rerankScore]) => ({ ...chunk, rerankScore })), ...chunks.filter(chunk => !scores.has(chunk))]
}
