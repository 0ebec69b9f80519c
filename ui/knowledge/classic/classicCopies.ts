import type { KnowledgeStackItem } from '#ui/data/schema/knowledgeRecords.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { getActiveWorkspaceDbHandle, isWorkspaceDbHandleCurrent } from '#ui/data/database/workspaceDb.ts'
import { splitStoragePath } from '#ui/data/files/storagePathKind.ts'
import { deleteWorkspaceFile, workspaceFileExists } from '#ui/data/files/workspaceFiles.ts'
import { fullKnowledgeStackItemsOpfsPath, KNOWLEDGE_STACK_TEMP_DIR } from '#ui/data/workspaces/workspacePaths.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { itemsOf } from '../records/indexState.ts'
import { changeKnowledgeStack, fetchKnowledgeStacks, stillThere } from '../records/knowledgeStacks.ts'
import { nameOfItem } from '../records/processingErrors.ts'
import { cacheKnowledgeStackFile } from '../sources/stackFiles.ts'

/** Older versions kept copies of files and transcripts among the workspace's own files. */
type Copied = KnowledgeStackItem & { opfsPath?: string | null, path?: string, storagePath?: string, loadMode?: string, videoId?: string }

const copied = (items: readonly KnowledgeStackItem[]) => (items as readonly Copied[]).filter(({ opfsPath }) => opfsPath)

/** Where a copy is now. Its path names the workspace as it was called then. */
function pathOfCopy({ opfsPath }: Copied): string {
  const segments = splitStoragePath(opfsPath!)
  const place = segments.indexOf(KNOWLEDGE_STACK_TEMP_DIR)
  return [fullKnowledgeStackItemsOpfsPath(useWorkspacesStore().activeWorkspace!.slug), ...segments.slice(place < 0 ? -1 : place + 1)].join('/')
}

export async function hasCopy(item: KnowledgeStackItem): Promise<boolean> {
  const [found] = copied([item])
  return found !== undefined && workspaceFileExists(pathOfCopy(found))
}

/** Whether a source that was read anew each time is no more. One whose whole folder is gone lies on a disk that is away. */
async function isSourceGone({ path }: Copied): Promise<boolean> {
  const desktop = requireDesktopApi()
  return path !== undefined && (await desktop.sendAndReceive('knowledgeStackV2:fetchFileInfo', path)).error === 'FILE_NOT_FOUND'
    && desktop.isDirectory(path.replace(/[\\/][^\\/]*$/, '') || '/')
}

/** Copies such copies to where composing reads them, and notes that in the stack. A source whose copy is missing is read itself. */
export async function takeOverCopies(stack: KnowledgeStackRow, items: readonly KnowledgeStackItem[]): Promise<KnowledgeStackRow> {
  const workspaceSlug = useWorkspacesStore().activeWorkspace!.slug
  const database = getActiveWorkspaceDbHandle()
  const taken = new Map<string, string>()
  for (const item of copied(items).filter(({ storagePath }) => !storagePath)) {
    const { loadMode = 'static' } = item
    const path = pathOfCopy(item)
    if (!await workspaceFileExists(path) || (loadMode !== 'static' && !await isSourceGone(item)))
      continue
    const sourcePath = await requireDesktopApi().sendAndReceive('workspaceStorage:resolvePath', { path })
    const fileName = item.videoId ? `${item.videoId}.txt` : nameOfItem(item)
    taken.set(item.id, (await cacheKnowledgeStackFile({ knowledgeStackId: stack.id, workspaceSlug, fileId: item.id, fileName, sourcePath })).unwrap())
  }
  // The workspace that is open now may have a copy of the same stack.
  if (!isWorkspaceDbHandleCurrent(database))
    throw new Error('Another workspace is open')
  return stillThere(await changeKnowledgeStack(stack.id, ({ files, youTubeLinks }) => ({
    files: files?.map(item => taken.has(item.id) ? { ...item, storagePath: taken.get(item.id), loadMode: 'static' } : item),
    youTubeLinks: youTubeLinks?.map(item => taken.has(item.id) ? { ...item, storagePath: taken.get(item.id) } : item),
  })))
}

/** Deletes the copies of removed sources. Stacks that were copied share their copies. */
export async function deleteCopies(items: readonly KnowledgeStackItem[]): Promise<void> {
  const unneeded = new Set(copied(items).map(pathOfCopy))
  for (const stack of unneeded.size > 0 ? await fetchKnowledgeStacks() : [])
    copied(itemsOf(stack)).forEach(item => unneeded.delete(pathOfCopy(item)))
  for (const path of unneeded) {
    const deleted = await Result.from(async () => {
      if (await workspaceFileExists(path))
        await deleteWorkspaceFile(path)
    })
    if (deleted.isErr)
      logWarn('[ks2] legacy workspace file delete failed', deleted.error)
  }
}
