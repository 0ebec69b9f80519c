/*
 * Turns an agent's raw list of sessions into list items, dropping entries without a usable id and
 * leaving out optional fields that are blank or no text.
 */
import type { ACPSessionListItem } from '#shared/channels/agents.ts'
import { isRecord } from '#shared/isRecord.ts'
import { trimmed } from './readConfigOptions.ts'

/** What an agent tells of the sessions that it remembers. */
export function readSessionList(sessions: unknown): ACPSessionListItem[] {
  return (Array.isArray(sessions) ? sessions.filter(isRecord) : []).flatMap((session) => {
    const sessionId = trimmed(session.sessionId)
    if (!sessionId)
      return []
    const [cwd, title, updatedAt] = [session.cwd, session.title, session.updatedAt].map(trimmed)
    // Trimmed before the search, so a blank modelId does not hide a usable currentModelId.
    const modelId = [session.modelId, session.currentModelId, session.model].map(trimmed).find(Boolean)
    return [{ sessionId, ...cwd && { cwd }, ...title && { title }, ...modelId && { modelId }, ...updatedAt && { updatedAt } }]
  })
}
