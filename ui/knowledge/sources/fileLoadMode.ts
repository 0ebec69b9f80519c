import type { KnowledgeStackFile, KnowledgeStackLoadMode } from '#ui/data/schema/knowledgeRecords.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { stillThere, updateStackItems } from '../records/knowledgeStacks.ts'
import { cacheKnowledgeStackFile, deleteCachedKnowledgeStackFile } from './stackFiles.ts'

async function dropCopy(storagePath?: string): Promise<void> {
  const deleted = storagePath ? await deleteCachedKnowledgeStackFile(storagePath) : undefined
  if (deleted?.isErr)
    logWarn('[ks2] cache delete failed', deleted.error)
}

/** Changes how a file of a stack is read. A static one is copied to the stack's own files first. */
export function changeLoadMode(
  knowledgeStackId: string,
  file: KnowledgeStackFile,
  loadMode: KnowledgeStackLoadMode,
  onProgress?: (percent: number) => void,
): Promise<Result<KnowledgeStackRow>> {
  return Result.from(async () => {
    const workspaceSlug = useWorkspacesStore().activeWorkspace?.slug
    if (!workspaceSlug)
      throw new Error('No active workspace found.')
    const storagePath = loadMode === 'static'
      ? (await cacheKnowledgeStackFile({ knowledgeStackId, workspaceSlug, fileId: file.id, fileName: file.name, sourcePath: file.path }, onProgress)).unwrap()
      : undefined
    let isThere = false
    const stack = await updateStackItems(knowledgeStackId, 'files', (item) => {
      if (item.id !== file.id)
        return item
      isThere = true
      return { ...item, loadMode, storagePath } as KnowledgeStackFile
    })
    // The file may have been removed from the stack while it was copied.
    await dropCopy(isThere ? storagePath ? undefined : file.storagePath : storagePath)
    return stillThere(stack)
  })
}
