import type { KnowledgeStackItem } from '#ui/data/schema/knowledgeRecords.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import { fullKnowledgeStackItemsOpfsPath, KNOWLEDGE_STACK_TEMP_DIR } from '#ui/core/constants/workspaces.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { splitStoragePath } from '#ui/data/files/storagePathKind.ts'
import { deleteWorkspaceFile, workspaceFileExists } from '#ui/data/files/workspaceFiles.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { changeKnowledgeStack } from '../records/knowledgeStacks.ts'
import { nameOfItem } from '../records/processingErrors.ts'
import { cacheKnowledgeStackFile } from '../sources/stackFiles.ts'

/** Older versions kept copies of files and transcripts among the workspace's own files. */
type Copied = KnowledgeStackItem & { opfsPath?: string | null, storagePath?: string, loadMode?: string, videoId?: string }

const copied = (items: readonly KnowledgeStackItem[]) => (items as readonly Copied[]).filter(({ opfsPath }) => opfsPath)

/** Where a copy is now. Its path names the workspace as it was called then. */
function pathOfCopy({ opfsPath }: Copied): string {
  const segments = splitStoragePath(opfsPath!)
  const place = segments.indexOf(KNOWLEDGE_STACK_TEMP_DIR)
  return [fullKnowledgeStackItemsOpfsPath(useWorkspacesStore().activeWorkspace!.slug), ...segments.slice(place < 0 ? -1 : place + 1)].join('/')
}

/** Copies such copies to where composing reads them, and notes that in the stack. One that is missing is read from its source. */
export async function takeOverCopies(stack: KnowledgeStackRow, items: readonly KnowledgeStackItem[]): Promise<KnowledgeStackRow> {
  const workspaceSlug = useWorkspacesStore().activeWorkspace!.slug
  const taken = new Map<string, string>()
  for (const item of copied(items).filter(({ storagePath, loadMode = 'static' }) => !storagePath && loadMode === 'static')) {
    const path = pathOfCopy(item)
    if (!await workspaceFileExists(path))
      continue
    const sourcePath = await requireDesktopApi().sendAndReceive('workspaceStorage:resolvePath', { path })
    const fileName = item.videoId ? `${item.videoId}.txt` : nameOfItem(item)
    taken.set(item.id, (await cacheKnowledgeStackFile({ knowledgeStackId: stack.id, workspaceSlug, fileId: item.id, fileName, sourcePath })).unwrap())
  }
  const changed = await changeKnowledgeStack(stack.id, ({ files, youTubeLinks }) => ({
    files: files?.map(item => taken.has(item.id) ? { ...item, storagePath: taken.get(item.id), loadMode: 'static' } : item),
    youTubeLinks: youTubeLinks?.map(item => taken.has(item.id) ? { ...item, storagePath: taken.get(item.id) } : item),
  }))
  if (!changed)
    throw new Error('Knowledge Stack not found')
  return changed
}

export async function deleteCopies(items: readonly KnowledgeStackItem[]): Promise<void> {
  for (const item of copied(items)) {
    const deleted = await Result.from(async () => {
      const path = pathOfCopy(item)
      if (await workspaceFileExists(path))
        await deleteWorkspaceFile(path)
    })
    if (deleted.isErr)
      logWarn('[ks2] legacy workspace file delete failed', deleted.error)
  }
}
