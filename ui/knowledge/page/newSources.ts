import type { KnowledgeStackItem } from '#ui/data/schema/knowledgeRecords.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { ItemList } from '../records/knowledgeStacks.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { generateId } from '#ui/core/generateId.ts'
import { Result } from '#ui/core/result.ts'
import { extractYouTubeVideoIds } from '#ui/core/youTubeLinks.ts'
import { fetchKnowledgeStackById } from '../records/knowledgeStacks.ts'
import { updateKnowledgeStackItems } from '../store/itemActions.ts'

const fresh = () => ({ id: generateId(), processingStatus: 'pending' as const })

const nameOfPath = (path: string): string => path.split(/[\\/]/).findLast(Boolean) ?? path

/** What makes two sources of a kind the same. */
function identityOf(item: object): string {
  const { path, url, conversationId, projectId, id } = item as Record<string, string | undefined>
  return path ?? url ?? conversationId ?? projectId ?? id!
}

/** Puts sources into a stack at once; those that are in it already are passed over. */
export function addSources(stackId: string, list: ItemList, items: object[]): Promise<Result<KnowledgeStackRow>> {
  return Result.from(async () => {
    const stack = await fetchKnowledgeStackById(stackId)
    if (!stack)
      throw new Error('Knowledge stack not found')
    const existing = (stack[list] ?? []) as KnowledgeStackItem[]
    const known = new Set(existing.map(identityOf))
    const added = items.filter(item => !known.has(identityOf(item)))
    return added.length ? (await updateKnowledgeStackItems(stackId, { [list]: [...existing, ...added] })).unwrap() : stack
  })
}

/** Files and folders by their place on the disk. */
export async function toFileSources(files: readonly File[]): Promise<{ files: object[], folders: object[] }> {
  const desktop = requireDesktopApi()
  const found = await Promise.all(files.map(async (file) => {
    const path = await desktop.getPathForFile(file)
    return { path, file, isFolder: !!path && await desktop.isDirectory(path) }
  }))
  const placed = found.filter(({ path }) => path)
  return {
    folders: placed.filter(({ isFolder }) => isFolder).map(({ path }) => folderSource(path)),
    files: placed.filter(({ isFolder }) => !isFolder).map(({ path, file }) => ({ ...fresh(), name: file.name, path, size: file.size, type: file.type, lastModifiedAt: new Date(file.lastModified).toISOString(), loadMode: 'dynamic' })),
  }
}

export const folderSource = (path: string) => ({ ...fresh(), name: nameOfPath(path), path, loadMode: 'dynamic', watchMode: 'manual' })
export const fileSource = (path: string) => ({ ...fresh(), name: nameOfPath(path), path, size: 0, loadMode: 'dynamic' })
export const noteSource = (title: string, content: string) => ({ ...fresh(), type: 'note', title, content, createdAt: new Date().toISOString(), updatedAt: new Date().toISOString() })
export const webSource = (url: string) => ({ ...fresh(), title: '', url })
export const videoSource = (url: string) => ({ ...fresh(), title: 'YouTube Video', url, videoId: extractYouTubeVideoIds([url])[0] })

/** Lets the user choose on the disk; answers nothing when that was cancelled. */
export async function chooseOnDisk(kind: 'files' | 'folders'): Promise<object[]> {
  const { canceled, filePaths } = await requireDesktopApi().sendAndReceive('openDialog', 'showOpenDialog', { properties: [kind === 'folders' ? 'openDirectory' : 'openFile', 'multiSelections'] })
  return canceled ? [] : filePaths.map(path => kind === 'folders' ? folderSource(path) : fileSource(path))
}
