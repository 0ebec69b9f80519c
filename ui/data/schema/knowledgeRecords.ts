import type { TextGaps } from '#shared/channels/knowledgeStore.ts'
import type { KnowledgeStacksInfo } from './selections.ts'

/** What a knowledge stack's row keeps in its structured columns. */

export type KnowledgeStackStatus = 'draft' | 'needsReprocessing' | 'processing' | 'completed' | 'completedWithErrors' | 'error' | 'paused' | 'aborted'

export type KnowledgeStackItemStatus
  = | 'pending'
    | 'processing'
    | 'completed'
    | 'error'
    | 'draft'
    | 'needsReprocessing'
    | 'paused'
    | 'aborted'
    | 'lockedTemporary'
    | 'lockedPermanent'

export type KnowledgeStackLoadMode = 'static' | 'dynamic' | 'sync'
/** Without one: "manual". */
export type KnowledgeStackWatchMode = 'manual' | 'watchReprocess' | 'watchCompose' | 'ignore'

export interface KnowledgeStackProcessingError {
  message: string
  timestamp: string
  stack?: string
  context?: Record<string, unknown>
}

export interface KnowledgeStackItem {
  id: string
  processingStatus: KnowledgeStackItemStatus
  error?: KnowledgeStackProcessingError
  /** Composed, but left out by search. */
  ignored?: boolean
  /** As the last compose found them; a folder adds up those of its files. */
  gaps?: TextGaps
  /** The last compose found no text: an empty folder, a project without conversations. */
  isEmpty?: boolean
}

export interface KnowledgeStackFile extends KnowledgeStackItem {
  name: string
  path: string
  size?: number
  type?: string
  lastModifiedAt?: string
  loadMode?: KnowledgeStackLoadMode
  /** The copy in the desktop's file cache. */
  storagePath?: string
  /** The copy in the browser's private files. */
  opfsPath?: string | null
  sourceFolderId?: string
  sourceFolderPath?: string
  /** Last stored page of a PDF. */
  checkpointPage?: number
}

export interface KnowledgeStackNote extends KnowledgeStackItem { type: 'note', title: string, content: string, createdAt?: string, updatedAt?: string }

export interface KnowledgeStackYouTubeLink extends KnowledgeStackItem {
  title: string
  url: string
  thumbnail?: string
  duration?: number
  videoId?: string
  opfsPath?: string | null
  storagePath?: string
}

export interface KnowledgeStackWebLink extends KnowledgeStackItem {
  title: string
  url: string
  description?: string
  tokenBudget?: number
  storagePath?: string
  /** The next compose reads the page again. Until then its copy counts. */
  isOutdated?: boolean
}

export interface KnowledgeStackConversation extends KnowledgeStackItem {
  conversationId: string
  title: string
  projectId?: string | null
  projectName?: string
  lastActivityAt?: string | null
  /** Tells when the last messages were deleted, which leaves `lastActivityAt` as it was. */
  messageCount?: number
  chatSplitsOrderHash?: string
  /** "all" when it is missing. */
  branchMode?: string
  watchMode?: KnowledgeStackWatchMode
}

export interface KnowledgeStackProject extends KnowledgeStackItem {
  projectId: string
  name: string
  watchMode?: KnowledgeStackWatchMode
  /** Archived conversations that an earlier store held: a new store takes them in, too. */
  archivedIds?: string[]
}

export interface KnowledgeStackFolderItem extends KnowledgeStackItem {
  name: string
  path: string
  loadMode?: KnowledgeStackLoadMode
  watchMode?: KnowledgeStackWatchMode
  lastModifiedAt?: string
}

export interface KnowledgeStackComposeSettings {
  embeddingModel?: { id: string, providerId: string }
  chunkingMethod?: 'recursive-character' | 'character' | 'sentence' | 'file'
  chunkSize?: number
  chunkOverlapping?: number
  chunkSizesToIgnore?: number
  advanced?: {
    sentenceStreamingThresholdBytes?: number
    persistEveryItems?: number
    persistEveryMs?: number
    chunkInsertBatchSize?: number
    watchComposeSchedule?: string
  }
}

export type KnowledgeStackQuerySettings = Omit<KnowledgeStacksInfo, 'knowledgeStackIds' | 'querySettingsMode'>

export interface KnowledgeStackVectorInfo {
  source: string
  path: string
  totalChunks?: number
  totalFiles?: number
  embeddingModel?: string
  embeddingProviderId?: string
  dimensions?: number
  /** The model was told which texts are questions and which come from documents. */
  hasMarkedTexts?: boolean
}

export interface KnowledgeStackComposeStats {
  wordCount?: number
  characterCount?: number
  readingTimeMinutes?: number
  lastComposedAt?: string
  timings?: Record<string, number>
  /** The keys are the names of the lists that hold the items. */
  breakdown?: Record<string, { count: number, totalChunks: number, availableChunks: number, skippedChunks: number }>
}
