/*
 * Joins the channel maps of the separate knowledge areas into one map each for requests, messages
 * and events, so that a channel declared in an area's own map becomes part of the whole through
 * `extends`.
 */
import type { KnowledgeArchiveEvents, KnowledgeArchiveMessages, KnowledgeArchiveRequests } from './knowledgeArchives.ts'
import type { KnowledgeClassicEvents, KnowledgeClassicMessages, KnowledgeClassicRequests } from './knowledgeClassic.ts'
import type { KnowledgeEmbeddingEvents, KnowledgeEmbeddingRequests } from './knowledgeEmbedding.ts'
import type { KnowledgeSourceEvents, KnowledgeSourceRequests } from './knowledgeSources.ts'
import type { KnowledgeStoreRequests } from './knowledgeStore.ts'

/** What the desktop process does for knowledge stacks: their stores, source files, archives and embeddings on the device. */
export interface KnowledgeRequests
  extends KnowledgeStoreRequests, KnowledgeSourceRequests, KnowledgeArchiveRequests, KnowledgeEmbeddingRequests, KnowledgeClassicRequests
{}

export interface KnowledgeMessages extends KnowledgeArchiveMessages, KnowledgeClassicMessages {}

/**
 * The store has no part here: its map declares requests only, so its callers learn results from
 * the answers.
 */
export interface KnowledgeEvents extends KnowledgeSourceEvents, KnowledgeArchiveEvents, KnowledgeEmbeddingEvents, KnowledgeClassicEvents {}
