/*
 * Prepares the sources of a reply for display: one text on how the search was done, and the chunks
 * grouped by stack. Both read the query settings stored with the reply, where any field may be
 * missing. Ranks before and after reranking come from buildRerankRankComparison and are counted
 * within each stack, not across the reply.
 */
import type { ConversationTextMessageKnowledgeStackChunksRow } from '#ui/data/schema/schema.ts'
import type { KnowledgeStacksInfo } from '#ui/data/schema/selections.ts'
import type { StoredChunk } from './chunkSource.ts'
import type { RankComparison } from './rankComparison.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatNotes, formatNumber } from '#ui/core/i18n/languageFormats.ts'
import { searchTypeChoices } from '../composer/queryChoices.ts'
import { buildRerankRankComparison, getChunkRankKey } from './rankComparison.ts'

type Sources = Pick<ConversationTextMessageKnowledgeStackChunksRow, 'chunks' | 'querySettings'>
const settingsOf = ({ querySettings }: Sources) => (querySettings ?? {}) as Partial<KnowledgeStacksInfo>

/** How the chunks were found. Endpoints with stacks of their own may name search types that are not known here. */
export function describeSearch(record: Sources & Pick<ConversationTextMessageKnowledgeStackChunksRow, 'extras' | 'totalChunksRetrieved'>): string {
  const { searchType, numberOfChunks, similarityThreshold, rerankModel = 'none' } = settingsOf(record)
  // A chosen rerank model is not enough: at least one chunk must carry a rerank score, so a reply
  // whose chunks were never scored does not claim it.
  const isReranked = rerankModel !== 'none' && (record.chunks as StoredChunk[] | null)?.some(({ rerankScore }) => rerankScore !== undefined)
  // A setting that is missing or 0 stays a falsy entry instead of becoming a note, so a threshold
  // of 0 is not worded. A search type without a known label is shown by its raw value.
  return formatNotes([
    searchType && t('knowledgeStack.sources.searchType', { type: searchTypeChoices().find(({ value }) => value === searchType)?.label ?? searchType }),
    numberOfChunks && t('knowledgeStack.sources.atMost', {}, numberOfChunks),
    similarityThreshold && t('knowledgeStack.sources.threshold', { threshold: formatNumber(similarityThreshold) }),
    isReranked && t('knowledgeStack.sources.reranked', { model: rerankModel }),
    record.extras?.usedFullContentContext && t('knowledgeStack.sources.inWholeDocuments', {}, record.totalChunksRetrieved ?? 0),
  ])
}

export interface SourceGroup { id: string, name: string, chunks: { key: string, chunk: StoredChunk, rank?: RankComparison }[] }

/** The chunks of a reply by their stacks, in the order in which the model got them. */
export function groupReplySources(record: Sources): SourceGroup[] {
  const { rerankModel = 'none' } = settingsOf(record)
  const groups = Map.groupBy((record.chunks ?? []) as StoredChunk[], ({ knowledgeStackId }) => knowledgeStackId ?? 'unknown')
  return [...groups].map(([id, ofStack]) => {
    const ranks = rerankModel === 'none' ? undefined : buildRerankRankComparison(ofStack)
    return {
      id,
      name: ofStack[0]!.knowledgeStackName ?? t('knowledgeStack.sources.unknownStack'),
      chunks: ofStack.map((chunk, position) => {
        // The position must be the one within the stack, because the ranks were built from the
        // same list and chunks without an id are keyed by position.
        const key = getChunkRankKey(chunk, position)
        // The position is added so that a chunk listed twice still has two different keys, while
        // the rank is looked up by the plain key. A chunk without a rerank score gets no rank,
        // even if others in its stack have one.
        return { key: `${key} ${position}`, chunk, rank: chunk.rerankScore === undefined ? undefined : ranks?.get(key) }
      }),
    }
  })
}
