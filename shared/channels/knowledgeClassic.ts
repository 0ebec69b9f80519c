import type { KnowledgeArchiveEvents, KnowledgeArchiveMessages, KnowledgeArchiveRequests } from './knowledgeArchives.ts'
import type { KnowledgeSourceEvents, KnowledgeSourceRequests } from './knowledgeSources.ts'
import type { KnowledgeStoreRequests } from './knowledgeStore.ts'

/**
 * Stacks that older versions of the program have made ("classic") keep their documents, chunks and vectors in a store of
 * another kind. It is asked as the current one is, by the same names, with the same requests and answers.
 */
export const CLASSIC_READS = [
  'getKnowledgeStackDocuments',
  'getDocumentById',
  'findDocumentByItemId',
  'getDocumentInfoByItemIds',
  'getDocumentItemIdsBySourceFolder',
  'getUniqueDocumentInfoFromChunkIds',
  'getChunkById',
  'getChunksWithOverlapInfo',
  'getChunksWithOverlapInfoPaginated',
  'getChunkStatsForFile',
  'getStitchableFiles',
  'getStitchableItems',
  'getKnowledgeStackAnalytics',
  'getPiiAnalytics',
  'search',
] as const

export const CLASSIC_WRITES = [
  'upsertDocument',
  'insertChunk',
  'batchInsertChunks',
  'insertVector',
  'batchInsertVectors',
  'deleteChunk',
  'deleteChunksByItemId',
  'batchDeleteChunksByItemIds',
  'batchDeleteChunksByChunkIds',
  'deleteDocument',
  'deleteKnowledgeStackData',
  'updateScrubbedChunk',
  'updateDocumentIgnored',
  'updateDocumentAnalytics',
  'updateKnowledgeStackIdReferences',
] as const

/** Further requests to the store, for composing into it. */
export const CLASSIC_EXTRAS = ['replaceDocument', 'deleteChunksByItemIdFromPage', 'getChunkCountForItemId'] as const

type ReadName = typeof CLASSIC_READS[number]
type WriteName = typeof CLASSIC_WRITES[number]

type SharedName = ReadName | WriteName | typeof CLASSIC_EXTRAS[number]

export type ClassicStoreOperations = { [Name in SharedName]: KnowledgeStoreRequests[`knowledgeStackV2SqliteVec:${Name}`] } & {
  /** Makes the store if it is missing. All other requests need an existing store. */
  createPgliteDb: (request: { knowledgeStackId: string, vectorDimensions?: number }) => { success: true }
  closePgliteDb: (request: { knowledgeStackId: string }) => void
}

type ClassicStoreRequests = { [Name in keyof ClassicStoreOperations as `knowledgeStack:${Name}`]: ClassicStoreOperations[Name] } & {
  /** The store's folder, which is made if it is missing. */
  'knowledgeStack:getDbPath': (knowledgeStackId: string) => string
  /** For a stack that was deleted or no longer needs its store. The store stays while a stack of any workspace needs it. */
  'knowledgeStack:deletePgliteDatabase': (request: { knowledgeStackId: string }) => void
}

/** For stacks of the current kind whose data still lie in such a store: they can be read there, and requests that would write are refused. */
type ReadOnlyRequests = { [Name in ReadName as `knowledgeStackV2:${Name}`]: ClassicStoreOperations[Name] }
  & { [Name in WriteName | 'createPgliteDb' | 'closePgliteDb' | 'deletePgliteDatabase' as `knowledgeStackV2:${Name}`]: (...args: unknown[]) => never }

/** Sources and archives work alike for both kinds of stacks. Callers who use these names also get the events by these names. */
export const CLASSIC_SOURCE_REQUESTS = ['fetchFile', 'getFolderContents', 'startFileWatch', 'stopFileWatch', 'stopAllFileWatches'] as const
export const CLASSIC_ARCHIVE_REQUESTS = ['selectImportFile', 'selectExportPath', 'export', 'import', 'downloadImportFile'] as const
export const CLASSIC_MESSAGES = ['cancelExport', 'skipExportItem', 'cancelImport'] as const
export const CLASSIC_EVENTS = ['fileChanged', 'fileWatchError', 'exportProgress', 'importProgress'] as const

type Renamed<Channels, Name extends string> = { [N in Name as `knowledgeStack:${N}`]: Channels[`knowledgeStackV2:${N}` & keyof Channels] }

export interface KnowledgeClassicRequests extends ClassicStoreRequests, ReadOnlyRequests,
  Renamed<KnowledgeSourceRequests, typeof CLASSIC_SOURCE_REQUESTS[number]>, Renamed<KnowledgeArchiveRequests, typeof CLASSIC_ARCHIVE_REQUESTS[number]> {}

export interface KnowledgeClassicMessages extends Renamed<KnowledgeArchiveMessages, typeof CLASSIC_MESSAGES[number]> {}

export interface KnowledgeClassicEvents extends Renamed<KnowledgeSourceEvents & KnowledgeArchiveEvents, typeof CLASSIC_EVENTS[number]> {}
