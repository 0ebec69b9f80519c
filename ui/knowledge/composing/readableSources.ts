import type { KnowledgeStackConversation, KnowledgeStackFile, KnowledgeStackFolderItem, KnowledgeStackItem, KnowledgeStackProject } from '#ui/data/schema/knowledgeRecords.ts'
import type { ItemList } from '../records/knowledgeStacks.ts'
import { Result } from '#ui/core/result.ts'
import { fetchConversationTextById } from '#ui/data/conversations/conversationTexts.ts'
import { listFolderFileItems } from '../sources/folderFiles.ts'
import { fetchStackFileInfo, resolveFileSourcePath } from '../sources/stackFiles.ts'
import { listProjectMembers } from './projectMembers.ts'

async function findSource(stackId: string, list: ItemList, item: KnowledgeStackItem & { storagePath?: string }): Promise<unknown> {
  switch (list) {
    case 'files':
      return fetchStackFileInfo({ ...resolveFileSourcePath(item as KnowledgeStackFile), name: (item as KnowledgeStackFile).name })
    case 'folders':
      return listFolderFileItems(stackId, item as KnowledgeStackFolderItem)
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

/** Whether a source can be composed anew, or its chunks are all that is left of it. */
export const isSourceReadable = async (...source: Parameters<typeof findSource>): Promise<boolean> => (await Result.from(() => findSource(...source))).unwrap(Boolean, () => false)
