type Commit = () => Promise<unknown>

const open = new Map<string, Set<Commit>>()

/** For a canvas, as long as it shows. */
export function addOpenDocument(splitId: string, commit: Commit): () => void {
  const commits = open.get(splitId) ?? new Set()
  open.set(splitId, commits.add(commit))
  return () => {
    commits.delete(commit)
    if (commits.size === 0 && open.get(splitId) === commits)
      open.delete(splitId)
  }
}

/** Saves what was changed in the canvas of a split. */
export async function commitOpenDocuments(splitId: string): Promise<void> {
  await Promise.all([...open.get(splitId) ?? []].map(commit => commit()))
}
