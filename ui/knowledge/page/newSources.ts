import type { KnowledgeStackItem, KnowledgeStackNote } from '#ui/data/schema/knowledgeRecords.ts'
import type { ItemList } from '../records/knowledgeStacks.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { generateId } from '#ui/core/generateId.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { beginningOf } from '#ui/core/texts/beginningOf.ts'
import { choosePaths } from '#ui/kit/overlays/choosePaths.ts'

/** More single files belong in a folder. */
export const MAX_FILES = 30
const MAX_NOTE_TITLE = 120

const fresh = () => ({ id: generateId(), processingStatus: 'pending' as const })

const nameOfPath = (path: string): string => path.split(/[\\/]/).findLast(Boolean) ?? path

/** What makes two sources of a kind the same. */
function identityOf(item: object): string {
  const { path, videoId, url, conversationId, projectId, id } = item as Record<string, string | undefined>
  return path ?? videoId ?? url ?? conversationId ?? projectId ?? id!
}

/** A list with new sources in it. What it holds already is passed over, and so are files for which there is no room. */
export function mergeSources<Item extends KnowledgeStackItem>(
  list: ItemList,
  existing: readonly Item[],
  given: readonly Item[],
): { items: Item[], duplicates: Item[] } {
  const known = new Set(existing.map(identityOf))
  const duplicates: Item[] = []
  const added = given.filter((item) => {
    const key = identityOf(item)
    if (!known.has(key))
      return known.add(key)
    duplicates.push(item)
    return false
  })
  if (list === 'files')
    added.length = Math.min(added.length, Math.max(0, MAX_FILES - existing.length))
  // The newest note is on top.
  return { items: list === 'notes' ? [...added, ...existing] : [...existing, ...added], duplicates }
}

/** Files and folders by their place on the disk. A browser of the user's own tells no places. */
export async function toFileSources(files: readonly File[]): Promise<{ files: object[], folders: object[] }> {
  const desktop = requireDesktopApi()
  const found = await Promise.all(files.map(async (file) => {
    const path = await desktop.getPathForFile(file)
    return { path, file, isFolder: !!path && await desktop.isDirectory(path) }
  }))
  const placed = found.filter(({ path }) => path)
  return {
    folders: placed.filter(({ isFolder }) => isFolder).map(({ path }) => folderSource(path)),
    files: placed.filter(({ isFolder }) => !isFolder).map(({ path, file }) => ({
      ...fresh(),
      name: file.name,
      path,
      size: file.size,
      type: file.type,
      lastModifiedAt: new Date(file.lastModified).toISOString(),
      loadMode: 'dynamic',
    })),
  }
}

function folderSource(path: string) {
  return {
    ...fresh(),
    name: nameOfPath(path),
    path,
    loadMode: 'dynamic',
    watchMode: 'manual',
    lastModifiedAt: new Date().toISOString(),
  }
}
export const fileSource = (path: string) => ({ ...fresh(), name: nameOfPath(path), path, size: 0, loadMode: 'dynamic' })

export function noteSource(title: string, content: string): KnowledgeStackNote {
  const now = new Date().toISOString()
  return { ...fresh(), type: 'note', title, content, createdAt: now, updatedAt: now }
}

/** The first line of a dropped text is its title. A line that is too long for that stays in the text, too. */
export function noteFromText(text: string): KnowledgeStackNote {
  const [first = '', ...rest] = text.split(/\r?\n/)
  const others = first.length > MAX_NOTE_TITLE ? '' : rest.join('\n').trim()
  return noteSource(beginningOf(first, MAX_NOTE_TITLE).trim() || 'Untitled', others || text.trim())
}

export async function chooseOnDisk(kind: 'files' | 'folders'): Promise<object[]> {
  const properties = [kind === 'folders' ? 'openDirectory' as const : 'openFile' as const, 'multiSelections' as const]
  const showDialog = async () => {
    const { filePaths } = await requireDesktopApi().sendAndReceive('openDialog', 'showOpenDialog', { properties })
    return filePaths
  }
  return (await choosePaths(kind, t(`knowledgeStack.kinds.${kind}.add`), showDialog)).map(path => kind === 'folders' ? folderSource(path) : fileSource(path))
}
