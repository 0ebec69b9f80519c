import { t } from '#ui/core/i18n/i18n.ts'

/** Answers whether the document is saved. */
type Commit = () => Promise<boolean>

const open = new Map<string, Set<Commit>>()

/** Called by a canvas, and by a message that is edited in its place. The returned function removes the document. */
export function addOpenDocument(splitId: string, commit: Commit): () => void {
  const commits = open.get(splitId) ?? new Set()
  open.set(splitId, commits.add(commit))
  return () => {
    commits.delete(commit)
    if (commits.size === 0 && open.get(splitId) === commits)
      open.delete(splitId)
  }
}

/** Saves what was changed in the documents of a split. The next prompt must not go out with the text of before. */
export async function commitOpenDocuments(splitId: string): Promise<void> {
  const areSaved = await Promise.all([...open.get(splitId) ?? []].map(commit => commit()))
  if (areSaved.includes(false))
    throw new Error(t('forge.saveChanges.failure'))
}

const canvases = new Set<() => Promise<void>>()

/** Lets whole workspaces be packed with what stands in a canvas. A message that is edited in its place still waits for its own button. */
export function addOpenCanvas(storeDraft: () => Promise<void>): () => void {
  canvases.add(storeDraft)
  return () => void canvases.delete(storeDraft)
}

/** One that cannot be stored must not keep the others from being waited for. */
export const storeOpenCanvases = (): Promise<unknown> => Promise.allSettled(Array.from(canvases, storeDraft => storeDraft()))
