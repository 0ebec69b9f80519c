import type { KnowledgeStackDocumentSummary } from '#shared/channels/knowledgeStore.ts'
import type { KnowledgeStackConversation, KnowledgeStackFile, KnowledgeStackFolderItem, KnowledgeStackItem, KnowledgeStackProject } from '#ui/data/schema/knowledgeRecords.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { ItemList } from '../records/knowledgeStacks.ts'
import { Result } from '#ui/core/result.ts'
import { fetchConversationTextById } from '#ui/data/conversations/conversationTexts.ts'
import { nameOfItem } from '../records/processingErrors.ts'
import { findIgnoreRules, listFolderFileItems } from '../sources/folderFiles.ts'
import { fetchStackFileInfo, resolveFileSourcePath } from '../sources/stackFiles.ts'
import { listProjectMembers } from './projectMembers.ts'

type StackPlace = Pick<KnowledgeStackRow, 'id' | 'folderId'>

/** The source as it is now; for a folder or project, all that it holds. */
async function findSource({ id, folderId }: StackPlace, list: ItemList, item: KnowledgeStackItem & { storagePath?: string }): Promise<unknown> {
  switch (list) {
    case 'files':
      return fetchStackFileInfo({ ...resolveFileSourcePath(item as KnowledgeStackFile), name: (item as KnowledgeStackFile).name })
    case 'folders':
      return listFolderFileItems(id, item as KnowledgeStackFolderItem, await findIgnoreRules(folderId))
    case 'conversations':
      return (await fetchConversationTextById((item as KnowledgeStackConversation).conversationId)).unwrap()
    case 'conversationProjects':
      return listProjectMembers(item as KnowledgeStackProject)
    case 'notes':
      return item
    default:
      return item.storagePath
  }
}

async function readSource(...source: Parameters<typeof findSource>): Promise<unknown> {
  return (await Result.from(() => findSource(...source))).unwrap(found => found, () => undefined)
}

/** Whether a source can be composed anew, or its chunks are all that is left of it. */
export const isSourceReadable = async (...source: Parameters<typeof findSource>): Promise<boolean> => Boolean(await readSource(...source))

/** The name of a source that can no longer be read, or of such a file or conversation in it. Only its documents are left. */
export async function findUnreadable(
  stack: StackPlace,
  list: ItemList,
  item: KnowledgeStackItem,
  documents: readonly KnowledgeStackDocumentSummary[],
): Promise<string | undefined> {
  if (documents.length === 0)
    return undefined
  const source = await readSource(stack, list, item)
  if (!source)
    return nameOfItem(item)
  if (!Array.isArray(source))
    return undefined
  const present = new Set((source as KnowledgeStackFile[]).map(({ id }) => id))
  const lost = documents.find(({ itemId }) => !present.has(itemId))?.documentMetadata
  return lost && String(lost.filePath ?? lost.conversationTitle ?? nameOfItem(item))
}
