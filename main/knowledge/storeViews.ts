/*
 * Reads a stack's documents and chunks from SQLite and shapes the rows into the shared channel
 * types. Nothing here writes or keeps state between calls: the caller hands in the open database,
 * and every query is narrowed by the stack's id. Columns with structured data pass through
 * parseRecord before their fields are used. Both listings of items build on one query, while chunk
 * figures are summed in SQL and the stack's analytics in JavaScript from what each document has
 * stored.
 */
import type { DatabaseSync } from 'node:sqlite'
import type { ChunkWithOverlapInfo, KnowledgeStackAnalytics, KnowledgeStackChunkStats, KnowledgeStackPiiAnalytics, KnowledgeStackUniqueDocumentInfo, StitchableFile, StitchableItem } from '#shared/channels/knowledgeStore.ts'
import { byText, parseRecord } from './storeDocuments.ts'

/**
 * Divides the word count for the reading time, rounded up: 450 words take 2 minutes, 451 take 3.
 */
const WORDS_PER_MINUTE = 225

interface DocumentView { itemId: string, documentType: string, metadata: Record<string, any>, chunkCount: number }

/**
 * The chunks are counted in a subquery rather than a join, so a document without chunks stays in
 * the list with a count of 0.
 */
function listWithChunkCounts(db: DatabaseSync, stackId: string): DocumentView[] {
  const rows = db.prepare(`
    SELECT itemId, documentType, metadata, (SELECT count(*) FROM knowledgeStackChunks WHERE documentId = document.id) AS chunkCount
    FROM knowledgeStackDocuments document WHERE knowledgeStackId = ?`).all(stackId)
  return rows.map(row => ({ ...row, metadata: parseRecord(row.metadata) }) as DocumentView)
}

export function listStitchableFiles(db: DatabaseSync, stackId: string): StitchableFile[] {
  // The defaults fill in only fields that are undefined; a null in the metadata would pass through
  // to the sorting.
  return listWithChunkCounts(db, stackId)
    .filter(({ documentType }) => documentType === 'file')
    .map(({ itemId, metadata: { fileName = '', filePath = '', mimeType = '' }, chunkCount }) => ({ itemId, fileName, filePath, mimeType, chunkCount }))
    .sort((first, second) => byText(first.fileName, second.fileName))
}

/**
 * An empty title is kept as it is, since ?? passes over only null and undefined. A web link
 * without a title falls back to its address before the general name.
 */
function nameOf(documentType: string, metadata: Record<string, any>): string {
  switch (documentType) {
    case 'file': return metadata.fileName ?? 'Untitled File'
    case 'note': return metadata.noteTitle ?? 'Untitled Note'
    case 'youTubeLink': return metadata.youTubeTitle ?? 'Untitled Video'
    case 'webLink': return metadata.webLinkTitle ?? metadata.webLinkUrl ?? 'Untitled Link'
    case 'conversation': return metadata.conversationTitle ?? 'Untitled Conversation'
    default: return 'Untitled Item'
  }
}

export function listStitchableItems(db: DatabaseSync, stackId: string): StitchableItem[] {
  // Only files have a path of their own; other items, and files without one, are given their id
  // instead. Names decide the order only among items of the same type.
  return listWithChunkCounts(db, stackId)
    .map(({ itemId, documentType, metadata, chunkCount }) => ({
      itemId,
      itemName: nameOf(documentType, metadata),
      itemPath: documentType === 'file' ? metadata.filePath ?? itemId : itemId,
      itemType: documentType,
      mimeType: metadata.mimeType ?? 'text/plain',
      chunkCount,
    }))
    .sort((first, second) => byText(first.itemType, second.itemType) || byText(first.itemName, second.itemName))
}

/** The item's chunks in order; without a page all of them. */
export function listChunks(db: DatabaseSync, stackId: string, itemId: string, page = { size: -1, offset: 0 }): ChunkWithOverlapInfo[] {
  // SQLite takes a negative LIMIT as no limit, which is why the default size of -1 gives all
  // chunks. A page of size 20 and offset 40 gives the 41st to the 60th. Both tables have a
  // metadata column, so it must be named with its table.
  const rows = db.prepare(`
    SELECT chunk.id AS chunkId, chunkText, chunkOrder, startIndex, endIndex, originalStartIndex, originalEndIndex, overlapBefore, overlapAfter, chunk.metadata, scrubbedChunk
    FROM knowledgeStackDocuments document JOIN knowledgeStackChunks chunk ON documentId = document.id
    WHERE knowledgeStackId = ? AND itemId = ? ORDER BY chunkOrder LIMIT ? OFFSET ?`)
    .all(stackId, itemId, page.size, page.offset) as Record<string, any>[]
  return rows.map(row =>
    ({ ...row, hasOverlapBefore: row.overlapBefore > 0, hasOverlapAfter: row.overlapAfter > 0, metadata: parseRecord(row.metadata) }) as ChunkWithOverlapInfo,
  )
}

export function getChunkStats(db: DatabaseSync, stackId: string, itemId: string): KnowledgeStackChunkStats {
  // An aggregate without GROUP BY gives one row even if nothing matches, and coalesce turns its
  // null sums into 0. A chunk without scrubbed text counts with its original length: 100
  // characters scrubbed to 80 beside 50 unscrubbed ones make 150 and 130.
  return { ...db.prepare(`
    SELECT count(*) AS totalChunks, count(scrubbedChunk) AS scrubbedChunks,
      coalesce(sum(length(chunkText)), 0) AS totalOriginalSize, coalesce(sum(length(coalesce(scrubbedChunk, chunkText))), 0) AS totalScrubbedSize
    FROM knowledgeStackDocuments document JOIN knowledgeStackChunks ON documentId = document.id
    WHERE knowledgeStackId = ? AND itemId = ?`).get(stackId, itemId) } as unknown as KnowledgeStackChunkStats
}

/** Unlike in an item's figures, an empty scrubbed text counts as none here. */
export function getPiiAnalytics(db: DatabaseSync, stackId: string): KnowledgeStackPiiAnalytics {
  const stats = db.prepare(`
    SELECT count(*) AS totalChunks, count(nullif(scrubbedChunk, '')) AS scrubbedChunks,
      coalesce(sum(length(chunkText)), 0) AS totalOriginalSize, coalesce(sum(length(coalesce(nullif(scrubbedChunk, ''), chunkText))), 0) AS totalScrubbedSize
    FROM knowledgeStackDocuments document JOIN knowledgeStackChunks ON documentId = document.id
    WHERE knowledgeStackId = ?`).get(stackId) as unknown as KnowledgeStackChunkStats
  const { totalChunks, scrubbedChunks } = stats
  // Rounded to two decimals: 1 of 3 chunks gives 33.33. Without chunks the division would give
  // NaN, hence the 0.
  return {
    ...stats,
    unscrubbedChunks: totalChunks - scrubbedChunks,
    scrubCoveragePercentage: totalChunks ? Math.round(scrubbedChunks / totalChunks * 10_000) / 100 : 0,
  }
}

/** Each document behind these chunks once. */
export function listDocumentsOfChunks(db: DatabaseSync, stackId: string, chunkIds: string[]): KnowledgeStackUniqueDocumentInfo[] {
  // The ids travel as one JSON array, so the statement stays the same for any number of them, and
  // an empty list finds nothing. IN yields a document once even if several of its chunks are asked
  // for; chunks of other stacks are ignored.
  const rows = db.prepare(`
    SELECT itemId, documentType, metadata FROM knowledgeStackDocuments
    WHERE knowledgeStackId = ? AND id IN (SELECT documentId FROM knowledgeStackChunks WHERE id IN (SELECT value FROM json_each(?)))
    ORDER BY itemId`).all(stackId, JSON.stringify(chunkIds))
  return rows.map(row => ({ ...row, metadata: parseRecord(row.metadata) }) as KnowledgeStackUniqueDocumentInfo)
}

interface Note { list: keyof KnowledgeStackAnalytics['breakdown'], counts?: Record<string, unknown>, timings?: Record<string, unknown> }

const LISTS = { file: 'files', note: 'notes', youTubeLink: 'youTubeLinks', webLink: 'webLinks', conversation: 'conversations' } as const

/** Adds up what was noted when the documents were composed; null without documents. */
export function getStackAnalytics(db: DatabaseSync, stackId: string): KnowledgeStackAnalytics | null {
  // Documents without analytics are left out, so a stack that has only such documents also answers
  // null.
  const documents = db.prepare('SELECT documentType, analytics FROM knowledgeStackDocuments WHERE knowledgeStackId = ? AND analytics IS NOT NULL').all(stackId)
  if (documents.length === 0)
    return null
  // A document type that LISTS does not know is counted among the files.
  const notes = documents.map(({ documentType, analytics }) => ({
    list: LISTS[documentType as keyof typeof LISTS] ?? 'files',
    ...parseRecord(analytics),
  })) as Note[]
  // Missing or unreadable values count as 0, so that one of them cannot turn the whole sum into
  // NaN.
  const total = (part: 'counts' | 'timings', name: string) => notes.reduce((sum, note) => sum + (Number(note[part]?.[name]) || 0), 0)
  const breakdown: KnowledgeStackAnalytics['breakdown'] = {}
  for (const { list, counts } of notes) {
    // An entry arises with the first document of its kind; kinds without documents are absent from
    // the breakdown rather than zero.
    const entry = breakdown[list] ??= { count: 0, totalChunks: 0, availableChunks: 0, skippedChunks: 0 }
    entry.count++
    for (const name of ['totalChunks', 'availableChunks', 'skippedChunks'] as const)
      entry[name] += Number(counts?.[name]) || 0
  }
  const words = total('counts', 'words')
  // Rounded after adding, so that fractions are not lost: three times 0.4 ms gives 1, not 0.
  const totalMs = Math.round(total('timings', 'processingMs'))
  return {
    wordCount: words,
    characterCount: total('counts', 'characters'),
    readingTimeMinutes: Math.ceil(words / WORDS_PER_MINUTE),
    lastComposedAt: new Date().toISOString(),
    timings: {
      loadingItemsMs: totalMs,
      databaseWriteMs: Math.round(total('timings', 'databaseWriteMs')),
      splittingChunksMs: Math.round(total('timings', 'splittingChunksMs')),
      embeddingChunksMs: Math.round(total('timings', 'embeddingChunksMs')),
      totalMs,
    },
    breakdown,
  }
}
