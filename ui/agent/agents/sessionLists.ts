/*
 * Fetches the sessions an agent remembers and keeps one reactive list per agent, without those
 * that chats have already taken over. A request goes to the agent, its answer is filtered against
 * the open workspace and the protected other ones, and the rest replaces or extends the list. A
 * symbol per agent marks the newest request, so that a slower, older one cannot overwrite its
 * result. If the agent's request fails, the error reaches the caller and the list stays as it was.
 */
import type { ACPAgentId } from '#shared/agents/agentIds.ts'
import type { WorkspaceDatabase } from '#ui/data/database/workspaceDatabase.ts'
import type { ACPSessionListItem } from './agentsMembers.ts'
import { inArray, or, sql } from 'drizzle-orm'
import { reactive } from 'vue'
import { supportsACPSessionHistory } from '#shared/agents/agentIds.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { withWorkspaceDatabase } from '#ui/data/exchange/withWorkspaceDatabase.ts'
import { isWorkspaceProtected } from '#ui/data/lock/lockRecord.ts'
import { schemaConversationTextChatSplits as splits } from '#ui/data/schema/schema.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { requestAgents } from './requestAgents.ts'

interface SessionList { cwd: string, sessions: ACPSessionListItem[], nextCursor: string | null }
interface ListRequest { agentId: string, cwd: string, append?: boolean, force?: boolean }

/**
 * Gaps may stay in, since the ids are only looked up in a set by real session ids.
 */
type KnownIds = (string | null | undefined)[]

/** The sessions that a chat of the workspace has already, also on another branch. */
async function findKnown(db: WorkspaceDatabase, ids: string[]): Promise<KnownIds> {
  const importedFrom = sql`json_extract(${splits.extras}, '$.agentModeImportedSourceSessionId')`
  // The replies are an object keyed by session id, so the keys are compared and not the values.
  const isOfBranch = sql`EXISTS (SELECT 1 FROM json_each(${splits.extras}, '$.agentModeLastReplies') WHERE ${inArray(sql`key`, ids)})`
  const rows = await db.select({ id: splits.agentSessionId, extras: splits.extras }).from(splits).where(
    or(inArray(splits.agentSessionId, ids), inArray(importedFrom, ids), isOfBranch),
  )
  // A matching row gives all its ids, also ones not asked for: session "a", imported from "b",
  // with replies under "c", yields a, b and c. The surplus does no harm in the filter.
  return rows.flatMap(({ id, extras }) => [id, extras?.agentModeImportedSourceSessionId, ...Object.keys(extras?.agentModeLastReplies ?? {})])
}

/** Sessions of other workspaces with a passphrase, which must not open in this one. */
async function findProtected(ids: string[]): Promise<KnownIds> {
  const { workspaces, activeWorkspace } = useWorkspacesStore()
  const others = workspaces.filter(({ id }) => id !== activeWorkspace?.id)
  const known = await Promise.all(others.map(async (workspace) => {
    // The lock is checked first, so an unprotected workspace's database is not opened here. Both
    // steps run inside the Result, so an error in either becomes a warning and an empty list and
    // does not reject the whole Promise.all.
    const found = await Result.from(async () => await isWorkspaceProtected(workspace.slug) ? withWorkspaceDatabase(workspace, db => findKnown(db, ids)) : [])
    if (found.isErr)
      logWarn('The agent sessions of a workspace cannot be read', workspace.slug, found.error)
    return found.isOk ? found.value : []
  }))
  return known.flat()
}

async function withoutKnown<T extends { sessionId: string }>(sessions: T[]): Promise<T[]> {
  const ids = sessions.map(({ sessionId }) => sessionId)
  const known = new Set((await Promise.all([findKnown(getWorkspaceDb(), ids), findProtected(ids)])).flat())
  return sessions.filter(({ sessionId }) => !known.has(sessionId))
}

/** The sessions that agents themselves remember, page by page, for the folder that was asked for last. */
export function createSessionLists() {
  const lists = reactive<Record<string, SessionList>>({})
  const loading = reactive(new Map<string, symbol>())

  async function listSessions({ agentId, cwd, append = false, force = false }: ListRequest): Promise<void> {
    // A list for another folder counts as none, so its sessions and cursor are not carried over.
    const known = lists[agentId]?.cwd === cwd ? lists[agentId] : undefined
    // A further page needs a cursor and is dropped while the agent is loading. A first page may
    // start at any time and takes over from the running request.
    if (!supportsACPSessionHistory(agentId) || (append && (!known?.nextCursor || loading.has(agentId))))
      return
    if (known && !append && !force) {
      // Chats may have taken over some of these sessions since.
      known.sessions = await withoutKnown(known.sessions)
      return
    }
    const own = Symbol(agentId)
    loading.set(agentId, own)
    try {
      const { sessions, nextCursor } = await requestAgents('agents:listSessions', {
        agentId: agentId as ACPAgentId,
        ...cwd && { workspacePath: cwd },
        ...append && { cursor: known!.nextCursor! },
      })
      const fresh = await withoutKnown(sessions)
      // Another folder has been asked for meanwhile.
      if (loading.get(agentId) !== own)
        return
      const before = append ? known!.sessions : []
      // Pages may overlap: with a and b listed, a page of b and c adds only c.
      const added = fresh.filter(({ sessionId }) => !before.some(session => session.sessionId === sessionId))
      lists[agentId] = { cwd, sessions: [...before, ...added.map(session => ({ ...session, cwd: session.cwd ?? cwd }))], nextCursor }
    }
    finally {
      // An overtaken request leaves the mark of the newer one, which is still loading.
      if (loading.get(agentId) === own)
        loading.delete(agentId)
    }
  }

  return {
    lists,
    listSessions,
    isLoadingSessions: (agentId: string) => loading.has(agentId),
  }
}
