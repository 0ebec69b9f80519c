import { logError } from './log/log.ts'

export type DeletedKind
  = | 'attachment' | 'attachmentFolder' | 'bookmark' | 'conversation' | 'crew' | 'knowledgeStack' | 'liveContext' | 'message' | 'persona'
    | 'project' | 'prompt' | 'shadowPersona' | 'skill' | 'split' | 'splitPreset' | 'tool' | 'toolset' | 'turnstile' | 'userPersona' | 'workspace'

/** A row as it was, with whatever the statement that deleted it has answered. */
export interface DeletedRow { id: string }

type Listener = (ids: string[], rows: readonly DeletedRow[]) => unknown

const listeners = new Map<DeletedKind, Set<Listener>>()

/** Calls back when things of this kind are deleted, so that the caller drops what refers to them. Answers how to stop listening. */
export function onDeleted(kind: DeletedKind, letGo: Listener): () => void {
  const ofKind = listeners.get(kind) ?? new Set()
  listeners.set(kind, ofKind.add(letGo))
  return () => void ofKind.delete(letGo)
}

/** Tells all listeners, once the rows are deleted. Resolves when all have finished; a failing one leaves the others alone. */
export async function announceDeletion(kind: DeletedKind, ids: string[], rows: readonly DeletedRow[] = []): Promise<void> {
  if (ids.length === 0)
    return
  await Promise.all([...listeners.get(kind) ?? []].map(async (letGo) => {
    try {
      await letGo(ids, rows)
    }
    catch (error) {
      logError('Something still refers to a deleted %s', kind, error)
    }
  }))
}
