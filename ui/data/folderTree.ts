interface Folder {
  id: string
  folderParentId: string | null
}

/** A folder cannot lie inside of itself, however deep; at the top it may always lie. `all` are the folders in which it may lie. */
export function assertParent(
  { id, folderParentId }: { id?: string | null, folderParentId?: string | null },
  all: readonly Folder[],
  goneMessage = 'The destination folder no longer exists.',
): void {
  const parents = new Map(all.map(folder => [folder.id, folder.folderParentId]))
  const seen = new Set(id ? [id] : [])
  for (let above = folderParentId; above; above = parents.get(above)) {
    if (seen.has(above))
      throw new Error('A folder cannot be moved into itself or one of its subfolders.')
    if (!parents.has(above))
      throw new Error(goneMessage)
    seen.add(above)
  }
}

/**
 * The folder with this id and all above it, the nearest first. None comes twice where folders lie in a circle.
 * Who asks for each of thousands of folders gives them as a map.
 */
export function foldersAbove<F extends Folder>(id: string | null | undefined, all: readonly F[] | ReadonlyMap<string, F>): F[] {
  const above = new Set<F>()
  const find = (id: string | null | undefined) => 'get' in all ? all.get(id ?? '') : all.find(folder => folder.id === id)
  for (let folder = find(id); folder && !above.has(folder); folder = find(folder.folderParentId))
    above.add(folder)
  return [...above]
}

/** The given folders and all below them, however deep. */
export function foldersBelow(ids: Iterable<string>, all: readonly Folder[]): Set<string> {
  const below = new Set(ids)
  const byParent = Map.groupBy(all, ({ folderParentId }) => folderParentId)
  // `below` grows during the loop, so that it also reaches deeper folders.
  for (const id of below)
    byParent.get(id)?.forEach(child => below.add(child.id))
  return below
}
