/*
 * Searches a knowledge stack and turns what its store finds into chunks for a chat. The query is
 * embedded unless the search goes by words, then the store is asked, heads are joined to the
 * texts, personal data is scrubbed if wanted, and a reranker may change the order. Scrubbing has
 * to come before reranking, which sends texts to a service. Failures along this way come back as a
 * Result, and a missing store is first explained from the stack's current record.
 */
import type { KnowledgeStackSearchResult, KnowledgeStackSearchType } from '#shared/channels/knowledgeStore.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { FoundChunk } from './foundChunk.ts'
import { untilAborted } from '#shared/untilAborted.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { embedQuery } from '../embedding/embedQuery.ts'
import { findOrdinaryLikeness } from '../embedding/ordinaryLikeness.ts'
import { withLostIndex } from '../records/indexState.ts'
import { changeKnowledgeStack, fetchKnowledgeStackById } from '../records/knowledgeStacks.ts'
import { hasClassicStore, keepsClassicStore } from '../records/nextGenMarker.ts'
import { askStore, isMissingStore } from './askStore.ts'
import { rerankChunksWithJina } from './rerankChunks.ts'
import { scrubChunksPii } from './scrubChunks.ts'

export interface StackSearch {
  query: string
  /**
   * The most chunks that one stack may give, and also how many the reranker is asked to place.
   */
  matchCount: number
  searchType: KnowledgeStackSearchType
  conversationId?: string
  enablePiiScrubbing?: boolean
  /**
   * Required when enablePiiScrubbing is set: without it the search fails before the store is
   * asked.
   */
  piiModelInfo?: ModelInfo
  rerankModel?: string
  signal?: AbortSignal
  /** The query's vectors by model: stacks of one model share them. */
  vectors?: Map<string, Promise<number[]>>
}

/** How long a search waits for the ordinary likeness when the service is busy. The next search will have it. */
const PATIENCE_MS = 3000

/** The model that made the stack's vectors. Another one may be chosen since, for the next compose. */
function embeddingModelOf({ composeSettings, vectorInfo }: KnowledgeStackRow) {
  const chosen = composeSettings?.embeddingModel
  const { embeddingModel: id, embeddingProviderId: providerId = chosen?.providerId } = vectorInfo ?? {}
  // If the vectors were made by model a and b was chosen since, this gives a, because a query can
  // be compared only with vectors of its own model. With equal ids, or no id in vectorInfo, the
  // chosen model is returned as it stands.
  return id && providerId && id !== chosen?.id ? { id, providerId } : chosen
}

async function findChunks(
  stack: KnowledgeStackRow,
  { query, matchCount, searchType, conversationId, signal, vectors = new Map() }: StackSearch,
): Promise<KnowledgeStackSearchResult[]> {
  const request = { knowledgeStackId: stack.id, searchType, matchCount, conversationId }
  // Returns before a model is looked up, so a stack without an embedding model can still be
  // searched by words.
  if (searchType === 'keyword')
    return askStore('search', { ...request, queryText: query }, signal)
  if (searchType !== 'semantic' && searchType !== 'hybrid')
    throw new Error('Invalid search type')
  const model = embeddingModelOf(stack)
  if (!model)
    throw new Error('Knowledge stack embedding model not configured')
  const hasMarkedTexts = stack.vectorInfo?.hasMarkedTexts === true
  // The mark belongs to the key because embedQuery gets it too: one model may need two vectors for
  // the same query.
  const key = `${model.providerId} ${model.id} ${hasMarkedTexts}`
  const embedding = vectors.get(key) ?? embedQuery(query, model, { signal, hasMarkedTexts })
  // Keeps the promise rather than the vector, so a later search can join work that is still
  // running. A failed promise stays as well, and further stacks with this key fail with it instead
  // of asking again.
  vectors.set(key, embedding)
  const stoppable = <T>(work: Promise<T>) => signal ? untilAborted(work, signal) : work
  // Started before the vector is awaited, so that both are fetched at the same time.
  const ordinary = findOrdinaryLikeness(model, hasMarkedTexts)
  const vector = await stoppable(embedding)
  // The 3000 ms count from when the vector is there. After them the race gives undefined, and the
  // store is asked without the likeness.
  const ordinaryLikeness = await stoppable(Promise.race([ordinary, new Promise<undefined>(resolve => setTimeout(resolve, PATIENCE_MS))]))
  return askStore('search', { ...request, queryText: query, queryEmbedding: Float32Array.from(vector), ordinaryLikeness }, signal)
}

/** Before texts are scrubbed, since names may stand in the head, too. */
const underHead = ({ head, ...chunk }: KnowledgeStackSearchResult): FoundChunk => head ? { ...chunk, chunkText: `${head}\n${chunk.chunkText}` } : chunk

/** Searches one stack; the best chunks come first. Personal data is gone before anybody else sees a text. */
export function searchStack(stack: KnowledgeStackRow, search: StackSearch): Promise<Result<FoundChunk[]>> {
  const { query, matchCount, enablePiiScrubbing, piiModelInfo, rerankModel, signal } = search
  return Result.from(async () => {
    if (enablePiiScrubbing && !piiModelInfo)
      throw new Error('PII scrubbing is enabled but no model is assigned.')
    let chunks: FoundChunk[]
    try {
      // Older stores answer more than was asked for.
      chunks = (await findChunks(stack, search)).slice(0, matchCount).map(underHead)
    }
    catch (error) {
      // Other errors go on unchanged, so that callers can still read their messages.
      if (!isMissingStore(error))
        throw error
      // Read afresh, since the row passed in may be older than the last compose.
      const current = await fetchKnowledgeStackById(stack.id)
      if (current && keepsClassicStore(current))
        throw new Error(t('knowledgeStack.problems.composeFirst'))
      // Has to come before the index is marked as lost: a stack that is deleted, empty or being
      // processed has no finished index to lose.
      if (!current?.vectorInfo?.totalChunks || current.status === 'processing')
        throw new Error(t('knowledgeStack.problems.nothingYet'))
      if (hasClassicStore(stack))
        throw new Error(t('knowledgeStack.problems.migrateFirst'))
      // Marks the index as lost: the stack would go on looking ready while nothing in it can be found.
      await changeKnowledgeStack(stack.id, ({ extras }) => ({ extras: withLostIndex(extras) }))
      throw new Error(t('knowledgeStack.problems.indexMissing'))
    }
    // Outside the try below on purpose of order: a failure here ends the search, while a failed
    // reranking does not.
    if (enablePiiScrubbing)
      chunks = await scrubChunksPii(chunks, piiModelInfo!, signal)
    if (!rerankModel || rerankModel === 'none' || hasClassicStore(stack))
      return chunks
    try {
      // The await keeps a rejection inside this try; a bare promise would get past the catch.
      return await rerankChunksWithJina({ chunks, query, model: rerankModel, topN: matchCount, signal }) ?? chunks
    }
    catch (error) {
      // A stopped search must not pass for a failed reranking and still give chunks.
      signal?.throwIfAborted()
      logWarn('[ks2] rerank failed; using original order', { knowledgeStackId: stack.id, error })
      return chunks
    }
  })
}

export async function searchKnowledgeStack(
  { knowledgeStackId, ...search }: StackSearch & { knowledgeStackId: string },
): Promise<Result<{ knowledgeStackTitle: string, chunks: FoundChunk[] }>> {
  // Checked here as well, so that no record is fetched for a search that cannot run.
  if (search.enablePiiScrubbing && !search.piiModelInfo)
    return Result.err(new Error('PII scrubbing is enabled but no model is assigned.'))
  const stack = await fetchKnowledgeStackById(knowledgeStackId)
  if (!stack)
    return Result.err(new Error(`Knowledge stack not found: ${knowledgeStackId}`))
  return (await searchStack(stack, search)).map(chunks => ({ knowledgeStackTitle: stack.title, chunks }))
}
