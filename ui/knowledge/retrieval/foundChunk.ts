import type { KnowledgeStackSearchResult, KnowledgeStackSearchType } from '#shared/channels/knowledgeStore.ts'

/** A chunk that a search found, or a whole document in the place of its chunks. */
export interface FoundChunk extends Omit<KnowledgeStackSearchResult, 'metadata' | 'searchType' | 'head'> {
  metadata: Omit<KnowledgeStackSearchResult['metadata'], 'chunkMetadata'> & { chunkMetadata?: Record<string, unknown>, [mark: string]: unknown }
  searchType: KnowledgeStackSearchType | 'fullContent'
  knowledgeStackName?: string
  /** Only where a reranker has judged it. */
  rerankScore?: number
  isFullContent?: boolean
}
