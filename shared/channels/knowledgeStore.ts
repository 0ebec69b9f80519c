/**
 * Each stack has a store of its own in its workspace: documents (one for each composed item), their chunks and one
 * vector for each chunk. A request names the stack and the workspace; without a workspace the last one named for the stack holds.
 */
export interface StoreRequest { knowledgeStackId: string, workspaceSlug?: string }

export interface KnowledgeStackDocumentInput {
  itemId: string
  /** "file", "note", "youTubeLink", "webLink" or "conversation". */
  documentType: string
  documentMetadata?: Record<string, unknown>
  /** Only for a new document; an existing one keeps its own. */
  ignored?: boolean
}

export interface KnowledgeStackChunkInput {
  /** Ties the vectors to the chunk; without an id the store makes one. */
  id?: string
  chunkText: string
  /** From 0, each only once in a document. */
  chunkOrder: number
  startIndex?: number
  endIndex?: number
  originalStartIndex?: number
  originalEndIndex?: number
  overlapBefore?: number
  overlapAfter?: number
  metadata?: Record<string, unknown>
  scrubbedChunk?: string
  /** Stored together with its chunk, or neither is. */
  vector?: Float32Array
}

export interface KnowledgeStackVectorInput { chunkId: string, vector: Float32Array }

/** How much of a source search cannot find: pages without a text, as scans have them, and unreadable files of an archive. */
export interface TextGaps {
  pages: number
  files: number
  /** Names of the first documents with gaps, for a source with several documents. */
  names?: string[]
  /** The gaps are in the source itself, not in a file of its folder. */
  isOwn?: boolean
}

export interface KnowledgeStackDocumentAnalytics {
  gaps?: TextGaps
  counts?: { words?: number, characters?: number, totalChunks?: number, availableChunks?: number, skippedChunks?: number }
  timings?: { processingMs?: number, splittingChunksMs?: number, embeddingChunksMs?: number, databaseWriteMs?: number }
}

/** A document's row; `metadata` and `analytics` are JSON, times are UTC as the database writes them. */
export interface KnowledgeStackDocumentRow {
  id: string
  knowledgeStackId: string
  itemId: string
  documentType: string
  metadata: string
  analytics: string
  ignored: number
  createdAt: string
  updatedAt: string
  documentMetadata: Record<string, unknown>
}

export interface KnowledgeStackDocumentSummary {
  id: string
  knowledgeStackId: string
  itemId: string
  documentType: string
  totalChunks: number
  /** The source was composed to its end, and not broken off. */
  isWhole: boolean
  gaps?: TextGaps | null
  documentMetadata: Record<string, unknown>
  createdAt: Date
  updatedAt: Date
}

export interface KnowledgeStackChunkVector { chunkText: string, chunkOrder: number, vector: Float32Array }

export interface KnowledgeStackDocumentInfo { documentId: string, ignored: boolean, gaps?: TextGaps | null }

export interface KnowledgeStackChunkRow {
  id: string
  documentId: string
  chunkText: string
  chunkOrder: number
  startIndex: number | null
  endIndex: number | null
  originalStartIndex: number | null
  originalEndIndex: number | null
  overlapBefore: number
  overlapAfter: number
  metadata: Record<string, unknown>
  scrubbedChunk: string | null
  createdAt: string
}

/** For joining an item's chunks: the overlaps are what neighbours repeat. */
export interface ChunkWithOverlapInfo extends Omit<KnowledgeStackChunkRow, 'id' | 'documentId' | 'createdAt'> {
  chunkId: string
  hasOverlapBefore: boolean
  hasOverlapAfter: boolean
}

export type KnowledgeStackSearchType = 'keyword' | 'semantic' | 'hybrid'

export interface KnowledgeStackSearchRequest extends StoreRequest {
  searchType: KnowledgeStackSearchType
  /** For "keyword" and "hybrid". */
  queryText?: string
  /** For "semantic" and "hybrid". */
  queryEmbedding?: Float32Array
  /** How alike the embedding model finds texts that have nothing in common, below 1. */
  ordinaryLikeness?: number
  /** At most 30. */
  matchCount: number
  /** The conversation in which the user asks. What a project has of it is left out: the model gets it anyway. */
  conversationId?: string
}

export interface KnowledgeStackSearchResult {
  chunkId: string
  knowledgeStackId: string
  chunkText: string
  metadata: {
    itemId: string
    documentType: string
    documentMetadata: Record<string, unknown>
    chunkMetadata: Record<string, unknown>
  }
  /** Its meaning depends on the kind of search; larger is better. */
  score: number
  /** How well the chunk fits the question, from 0 to 1, whatever else was found. Hits may come in another order. */
  similarity: number
  searchType: KnowledgeStackSearchType
  scrubbedChunk?: string
  /** What stands far above the chunk and says what it belongs to: the names of its columns, or who speaks. */
  head?: string
}

export interface StitchableFile { itemId: string, fileName: string, filePath: string, mimeType: string, chunkCount: number }

export interface StitchableItem { itemId: string, itemName: string, itemPath: string, itemType: string, mimeType: string, chunkCount: number }

/** Sizes are in characters. */
export interface KnowledgeStackChunkStats { totalChunks: number, scrubbedChunks: number, totalOriginalSize: number, totalScrubbedSize: number }

export interface KnowledgeStackPiiAnalytics extends KnowledgeStackChunkStats { unscrubbedChunks: number, scrubCoveragePercentage: number }

export interface KnowledgeStackUniqueDocumentInfo { itemId: string, documentType: string, metadata: Record<string, unknown> }

export interface AnalyticsBreakdown { count: number, totalChunks: number, availableChunks: number, skippedChunks: number }

export interface KnowledgeStackAnalytics {
  wordCount: number
  characterCount: number
  readingTimeMinutes: number
  lastComposedAt: string
  timings: { loadingItemsMs: number, databaseWriteMs: number, splittingChunksMs: number, embeddingChunksMs: number, totalMs: number }
  /** Only for kinds that occur. */
  breakdown: Partial<Record<'files' | 'notes' | 'youTubeLinks' | 'webLinks' | 'conversations', AnalyticsBreakdown>>
}

export type StoreFileResult
  = | { success: true, path: string, error?: undefined }
    | { success?: undefined, error: 'DB_NOT_FOUND' | 'ACCESS_ERROR' | 'EXPORT_FAILED' | 'COPY_FAILED', message: string }

type Answers<Request, Answer> = (request: StoreRequest & Request) => Answer

export interface KnowledgeStoreRequests {
  /** Fixes the length of its vectors, once and for all. */
  'knowledgeStackV2SqliteVec:createDb': Answers<{ vectorDimensions: number }, { success: true }>
  'knowledgeStackV2SqliteVec:copyDatabase': (
    request: { sourceKnowledgeStackId: string, targetKnowledgeStackId: string, workspaceSlug?: string },
  ) => StoreFileResult
  'knowledgeStackV2SqliteVec:closeDb': (request: { knowledgeStackId: string }) => void
  'knowledgeStackV2SqliteVec:deleteDatabase': (request: StoreRequest) => void

  'knowledgeStackV2SqliteVec:upsertDocument': Answers<{ document: KnowledgeStackDocumentInput }, string>
  /** Puts a document and its first chunks in the place of all that the store has of the item: both or neither. Answers its id. */
  'knowledgeStackV2SqliteVec:replaceDocument': Answers<{ document: KnowledgeStackDocumentInput, chunks: KnowledgeStackChunkInput[] }, string>
  'knowledgeStackV2SqliteVec:insertChunk': Answers<{ document: KnowledgeStackDocumentInput, chunk: KnowledgeStackChunkInput }, string>
  'knowledgeStackV2SqliteVec:batchInsertChunks': Answers<{ documentId: string, chunks: KnowledgeStackChunkInput[] }, void>
  'knowledgeStackV2SqliteVec:insertVector': Answers<{ vector: KnowledgeStackVectorInput }, void>
  /** All or none. */
  'knowledgeStackV2SqliteVec:batchInsertVectors': Answers<{ vectors: KnowledgeStackVectorInput[] }, void>

  'knowledgeStackV2SqliteVec:deleteChunk': Answers<{ chunkId: string }, void>
  /** Also deletes the document. */
  'knowledgeStackV2SqliteVec:deleteChunksByItemId': Answers<{ itemId: string }, void>
  /** Keeps the document and the chunks of earlier pages. */
  'knowledgeStackV2SqliteVec:deleteChunksByItemIdFromPage': Answers<{ itemId: string, pageNumber: number }, void>
  /** Also deletes the documents. Answers how many chunks are gone. */
  'knowledgeStackV2SqliteVec:batchDeleteChunksByItemIds': Answers<{ itemIds: string[] }, number>
  'knowledgeStackV2SqliteVec:batchDeleteChunksByChunkIds': Answers<{ chunkIds: string[] }, number>
  'knowledgeStackV2SqliteVec:deleteDocument': Answers<{ documentId: string }, void>
  /** The store and its vectors' length stay. */
  'knowledgeStackV2SqliteVec:deleteKnowledgeStackData': (request: StoreRequest) => void

  'knowledgeStackV2SqliteVec:updateScrubbedChunk': Answers<{ chunkId: string, scrubbedChunk: string }, void>
  'knowledgeStackV2SqliteVec:updateDocumentIgnored': Answers<{ itemId: string, ignored: boolean }, void>
  'knowledgeStackV2SqliteVec:updateDocumentAnalytics': Answers<{ itemId: string, analytics: KnowledgeStackDocumentAnalytics }, void>
  'knowledgeStackV2SqliteVec:updateDocumentItemIds': Answers<
    { itemMappings: { oldItemId: string, newItemId: string }[] },
    { success: true, updatedCount: number }
  >
  /** Called after a store was copied or restored under another stack's id. */
  'knowledgeStackV2SqliteVec:updateKnowledgeStackIdReferences': Answers<{ oldKnowledgeStackId: string, newKnowledgeStackId: string }, void>

  'knowledgeStackV2SqliteVec:getDocumentById': Answers<{ documentId: string }, KnowledgeStackDocumentRow | null>
  'knowledgeStackV2SqliteVec:findDocumentByItemId': Answers<{ itemId: string }, KnowledgeStackDocumentRow | null>
  'knowledgeStackV2SqliteVec:getDocumentInfoByItemIds': Answers<{ itemIds: string[] }, Map<string, KnowledgeStackDocumentInfo>>
  /** Empty while the store has no vectors' length. */
  'knowledgeStackV2SqliteVec:getKnowledgeStackDocuments': (request: StoreRequest) => KnowledgeStackDocumentSummary[]
  'knowledgeStackV2SqliteVec:getDocumentItemIdsBySourceFolder': Answers<{ sourceFolder: string }, string[]>
  'knowledgeStackV2SqliteVec:getChunkCountForItemId': Answers<{ itemId: string }, number>
  'knowledgeStackV2SqliteVec:getChunkById': Answers<{ chunkId: string }, KnowledgeStackChunkRow | null>

  'knowledgeStackV2SqliteVec:search': (request: KnowledgeStackSearchRequest) => KnowledgeStackSearchResult[]

  'knowledgeStackV2SqliteVec:getChunksWithOverlapInfo': Answers<{ itemId: string }, ChunkWithOverlapInfo[]>
  /** The next chunks after the position `after`; none at the end. */
  'knowledgeStackV2SqliteVec:getVectorsOfItem': Answers<{ itemId: string, after: number }, KnowledgeStackChunkVector[]>
  'knowledgeStackV2SqliteVec:getChunksWithOverlapInfoPaginated': Answers<{ itemId: string, pageSize: number, pageOffset: number }, ChunkWithOverlapInfo[]>
  'knowledgeStackV2SqliteVec:getStitchableFiles': (request: StoreRequest) => StitchableFile[]
  'knowledgeStackV2SqliteVec:getStitchableItems': (request: StoreRequest) => StitchableItem[]
  'knowledgeStackV2SqliteVec:getChunkStatsForFile': Answers<{ itemId: string }, KnowledgeStackChunkStats>
  'knowledgeStackV2SqliteVec:getPiiAnalytics': (request: StoreRequest) => KnowledgeStackPiiAnalytics
  'knowledgeStackV2SqliteVec:getUniqueDocumentInfoFromChunkIds': Answers<{ chunkIds: string[] }, KnowledgeStackUniqueDocumentInfo[]>
  'knowledgeStackV2SqliteVec:getKnowledgeStackAnalytics': (request: StoreRequest) => KnowledgeStackAnalytics | null
}
