import type { KnowledgeStackDocumentSummary } from '#shared/channels/knowledgeStore.ts'
import type { DeletedRow } from '#ui/core/deletions.ts'
import type { WatchedItem } from './changedSources.ts'
import { inArray } from 'drizzle-orm'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { schemaConversationTextChatSplits as chatSplits, schemaConversationTexts } from '#ui/data/schema/schema.ts'
import { listDocumentsOfItems } from '../composing/itemDocument.ts'
import { isLocked } from '../records/indexState.ts'
import { askStore } from '../retrieval/askStore.ts'
import { deleteKnowledgeStackChunksBatch } from '../retrieval/stackChunks.ts'
import { countMessages, exportConversationAsMarkdown } from '../sources/conversationSources.ts'
import { useKnowledgeStackV2Store } from '../store/knowledgeStacksStore.ts'

const LISTS = ['conversations', 'conversationProjects'] as const

/** The headings are others once the conversation is renamed or a chat before this one is gone. */
const saidIn = (text: string) => text.replace(/^# Conversation: .*|^## Split \d+$/gm, '').replace(/[\s\0]+/g, '')

const conversationOf = ({ documentMetadata }: KnowledgeStackDocumentSummary) => String(documentMetadata.conversationId)

/** Documents whose conversation still exists and has changed since it was read. */
async function findChanged(documents: KnowledgeStackDocumentSummary[]): Promise<KnowledgeStackDocumentSummary[]> {
  if (documents.length === 0)
    return []
  const { id, lastActivityAt } = schemaConversationTexts
  const activity = new Map((await getWorkspaceDb().select({ id, lastActivityAt }).from(schemaConversationTexts)).map(row => [row.id, row.lastActivityAt]))
  const countOf = await countMessages(documents.map(conversationOf))
  return documents.filter((document) => {
    const { messageCount, lastActivityAt } = document.documentMetadata
    const conversationId = conversationOf(document)
    return activity.has(conversationId) && (countOf(conversationId) !== messageCount || activity.get(conversationId) !== lastActivityAt)
  })
}

/** Deletes chunks whose text no longer stands in their conversation, and answers whether there were any. A chunk may begin or end within a heading. */
async function forgetChunks(knowledgeStackId: string, document: KnowledgeStackDocumentSummary): Promise<boolean> {
  const { content } = await exportConversationAsMarkdown(conversationOf(document))
  const said = saidIn(content)
  const chunks = await askStore('getChunksWithOverlapInfo', { knowledgeStackId, itemId: document.itemId })
  const chunkIds = chunks.filter(({ chunkText }) => !content.includes(chunkText) && !said.includes(saidIn(chunkText))).map(({ chunkId }) => chunkId)
  return (await deleteKnowledgeStackChunksBatch({ knowledgeStackId, chunkIds, reason: 'Messages deleted from conversation' })).unwrap() > 0
}

/** The conversations of deleted chats and messages. When a whole conversation is deleted, their rows are not announced. */
async function findConversationsOf(rows: readonly (DeletedRow & { conversationId?: string, chatSplitId?: string })[]): Promise<Set<string>> {
  const splitIds = [...new Set(rows.flatMap(({ chatSplitId }) => chatSplitId ?? []))]
  const splits = splitIds.length
    ? await getWorkspaceDb().select({ conversationId: chatSplits.conversationId }).from(chatSplits).where(inArray(chatSplits.id, splitIds))
    : []
  return new Set([...rows, ...splits].flatMap(({ conversationId }) => conversationId ?? []))
}

/** Messages that were deleted can no longer be found by a search, whether a stack follows their conversation or not, unless their source is locked. */
export async function forgetMessages(deleted: readonly DeletedRow[]): Promise<void> {
  const store = useKnowledgeStackV2Store()
  const conversationIds = await findConversationsOf(deleted)
  if (conversationIds.size === 0)
    return

  async function forget(knowledgeStackId: string): Promise<void> {
    const stack = store.knowledgeStacksById.get(knowledgeStackId)
    const sources = LISTS.flatMap(list =>
      (stack?.[list] as WatchedItem[] | null | undefined ?? []).filter(item => !isLocked(item)).map(item => ({ list, item })),
    )
    const changed = new Set<string>()
    const documents = await listDocumentsOfItems(knowledgeStackId, sources.map(({ item }) => item))
    for (const document of await findChanged(documents.filter(document => conversationIds.has(conversationOf(document))))) {
      if (await forgetChunks(knowledgeStackId, document))
        changed.add(document.itemId.split('::')[0]!)
    }
    // Sources that are watched are marked by the watcher.
    for (const { list, item: { id, processingStatus, watchMode = 'manual' } } of sources) {
      if (changed.has(id) && processingStatus === 'completed' && watchMode === 'manual')
        await store.markItemForReprocessing({ knowledgeStackId, itemId: id, itemType: list })
    }
  }

  async function tryToForget(knowledgeStackId: string): Promise<void> {
    const forgotten = await Result.from(() => forget(knowledgeStackId))
    if (forgotten.isErr)
      logError('[ks2] deleted messages may still be found', { knowledgeStackId, error: forgotten.error })
  }

  for (const { id, conversations, conversationProjects } of [...store.knowledgeStacksById.values()]) {
    if (!conversations?.length && !conversationProjects?.length)
      continue
    await tryToForget(id)
    // A run may just be reading these conversations, so this is done once more after it.
    void store.whenComposed(id)?.then(() => tryToForget(id))
  }
}
