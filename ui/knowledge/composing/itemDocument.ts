import type { KnowledgeStackDocumentSummary, TextGaps } from '#shared/channels/knowledgeStore.ts'
import type { KnowledgeStackItem } from '#ui/data/schema/knowledgeRecords.ts'
import type { ComposeItem } from '../sources/readItem.ts'
import { Result } from '#ui/core/result.ts'
import { askStore } from '../retrieval/askStore.ts'

/** What a store keeps with an item's chunks, and search results tell of their source. */
export function buildItemDocumentMetadata(item: ComposeItem): Record<string, unknown> {
  switch (item.type) {
    case 'file': {
      const { name, path, storagePath, type, size, lastModifiedAt, sourceFolderPath } = item.data
      return {
        fileName: name,
        filePath: path,
        storagePath,
        fileType: type,
        mimeType: type,
        fileSize: size,
        lastModifiedAt,
        ...sourceFolderPath && { sourceFolder: sourceFolderPath },
      }
    }
    case 'note': {
      const { title, createdAt, updatedAt } = item.data
      return { noteId: item.id, noteTitle: title, sourceType: 'note', mimeType: 'text/plain', createdAt, updatedAt }
    }
    case 'youTubeLink': {
      const { videoId, title, url, duration, opfsPath, storagePath } = item.data
      return {
        youTubeId: item.id,
        videoId,
        youTubeTitle: title,
        youTubeUrl: url,
        duration,
        opfsPath,
        storagePath,
        sourceType: 'youTubeLink',
        mimeType: 'video/youtube',
      }
    }
    case 'webLink': {
      const { title, url, description, tokenBudget, storagePath } = item.data
      return {
        webLinkId: item.id,
        webLinkTitle: title,
        webLinkUrl: url,
        description,
        tokenBudget,
        storagePath,
        sourceType: 'webLink',
        mimeType: 'text/markdown',
      }
    }
    case 'conversation': {
      const { conversationId, title, projectId, projectName, lastActivityAt, messageCount, chatSplitsOrderHash, branchMode = 'all' } = item.data
      return {
        conversationId,
        conversationTitle: title,
        projectId,
        projectName,
        lastActivityAt,
        messageCount,
        chatSplitsOrderHash,
        branchMode,
        sourceType: 'conversation',
        mimeType: 'text/markdown',
      }
    }
  }
}

/** A source as it was when its document was made, so that later changes show. */
export function sourceAsRead(
  { documentType, documentMetadata: { fileSize: size, lastModifiedAt, lastActivityAt, messageCount, chatSplitsOrderHash } }: KnowledgeStackDocumentSummary,
): object {
  return documentType === 'file' ? { size, lastModifiedAt } : documentType === 'conversation' ? { lastActivityAt, messageCount, chatSplitsOrderHash } : {}
}

const MOST_NAMED = 5

/** Looks up what the documents of an item lack together, and which they are. */
export function collectGaps(documents: readonly KnowledgeStackDocumentSummary[]): (item: KnowledgeStackItem & { path?: string }) => TextGaps | undefined {
  /** By the item's id, and by the place of a folder, which has a document for each file. */
  const found = new Map<unknown, TextGaps>()
  for (const { itemId, documentMetadata, gaps } of documents) {
    for (const key of gaps ? [itemId, documentMetadata.sourceFolder] : []) {
      const { pages, files, names = [] } = found.get(key) ?? { pages: 0, files: 0 }
      found.set(key, {
        pages: pages + gaps!.pages,
        files: files + gaps!.files,
        names: [...names, String(documentMetadata.fileName)].slice(0, MOST_NAMED),
        isOwn: key === itemId,
      })
    }
  }
  return ({ id, path }) => found.get(id) ?? (path ? found.get(path) : undefined)
}

/** With the separators of any system; the folder may be a whole disk, whose path ends with one. */
export function isBelow(file: unknown, folder: string): boolean {
  return typeof file === 'string' && file.startsWith(folder) && /[\\/]/.test(folder.slice(-1) + file.charAt(folder.length))
}

/** Tells whether a store holds a text of an item: also of a folder's files or a project's conversations. */
export function collectTexts(documents: readonly KnowledgeStackDocumentSummary[]): (item: KnowledgeStackItem & { path?: string }) => boolean {
  const withText = documents.filter(({ totalChunks }) => totalChunks > 0)
  const found = new Set(withText.flatMap(({ itemId, documentMetadata }): unknown[] => [itemId.split('::')[0], documentMetadata.sourceFolder]))
  // Stores from elsewhere may not name the folder.
  const loosePaths = withText.flatMap(({ documentMetadata: { sourceFolder, filePath } }) => sourceFolder ? [] : [filePath])
  return ({ id, path }) => found.has(id) || (path !== undefined && (found.has(path) || loosePaths.some(file => file === path || isBelow(file, path))))
}

/** What a store keeps of these items: a folder has a document for each file, a project one for each conversation. */
export async function listDocumentsOfItems(
  knowledgeStackId: string,
  items: readonly (KnowledgeStackItem & { path?: string })[],
): Promise<KnowledgeStackDocumentSummary[]> {
  if (items.length === 0)
    return []
  const ids = new Set(items.map(({ id }) => id))
  const paths = new Set(items.flatMap(({ path }) => path ?? []))
  const documents = await askStore('getKnowledgeStackDocuments', { knowledgeStackId })
  return documents.filter(({ itemId, documentMetadata }) => ids.has(itemId.split('::')[0]!) || paths.has(documentMetadata.sourceFolder as string))
}

/** The ids under which a store keeps the texts of these items. */
export async function findDocumentsOfItems(...of: Parameters<typeof listDocumentsOfItems>): Promise<string[]> {
  return (await listDocumentsOfItems(...of)).map(({ itemId }) => itemId)
}

/** Renames the documents of conversations, by which replies name them. */
export async function renameDocuments(
  knowledgeStackId: string,
  conversations: readonly (KnowledgeStackItem & { title?: string, projectId?: string | null, projectName?: string })[],
): Promise<void> {
  const documents = await Result.from(() => listDocumentsOfItems(knowledgeStackId, conversations))
  // A stack that was never composed has no documents, and the request fails.
  for (const { itemId, documentType, documentMetadata } of documents.isOk ? documents.value : []) {
    const { title: conversationTitle, projectId, projectName } = conversations.find(({ id }) => id === itemId)!
    await askStore('upsertDocument', {
      knowledgeStackId,
      document: { itemId, documentType, documentMetadata: { ...documentMetadata, conversationTitle, projectId, projectName } },
    })
  }
}

/** Leaves items out of searches at once, or finds them again; their chunks stay. */
export async function storeIgnored(knowledgeStackId: string, items: readonly KnowledgeStackItem[], ignored: boolean): Promise<void> {
  const documents = await findDocumentsOfItems(knowledgeStackId, items)
  await Promise.all(documents.map(itemId => askStore('updateDocumentIgnored', { knowledgeStackId, itemId, ignored })))
}
