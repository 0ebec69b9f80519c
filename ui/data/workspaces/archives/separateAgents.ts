import type { WorkspaceDatabase } from '#ui/data/database/workspaceDatabase.ts'
import type { WorkspaceRow } from '#ui/data/schema/schema.ts'
import { eq, isNotNull, or } from 'drizzle-orm'
import { generateId } from '#ui/core/generateId.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { folderOfCopy, withoutAgentSession } from '#ui/data/exchange/conversationBundle.ts'
import { withWorkspaceDatabase } from '#ui/data/exchange/withWorkspaceDatabase.ts'
import { schemaConversationTextChatSplits as splits } from '#ui/data/schema/schema.ts'
import { updateWorkspaceById } from '../workspaceOperations.ts'
import { fetchAllWorkspaces } from '../workspaceRows.ts'

const readSplits = (db: WorkspaceDatabase) => db.select().from(splits).where(or(isNotNull(splits.agentId), isNotNull(splits.agentSessionId)))

/** An archive may come from another computer. */
const isGone = async (path: string | null): Promise<boolean> => path !== null && await globalThis.desktopApi?.isDirectory(path) === false

/**
 * A coding agent remembers by its session, which goes on in one chat, and works in a folder that the program has made for the
 * conversation. In a copy of a workspace that is still there, the chats begin without that session and in other such folders,
 * and so do those whose folder is gone.
 */
export async function separateAgents(workspace: WorkspaceRow): Promise<WorkspaceRow> {
  const { slug } = workspace
  const separated = await Result.from(async () => {
    const own = await withWorkspaceDatabase(workspace, readSplits)
    /** Chats, their conversations and sessions. */
    const elsewhere = new Set<string | null>()
    for (const other of own.length > 0 ? await fetchAllWorkspaces() : []) {
      const found = other.slug === slug ? Result.ok([]) : await Result.from(() => withWorkspaceDatabase(other, readSplits))
      found.unwrap(others => others.forEach(({ id, conversationId, agentSessionId }) => elsewhere.add(id).add(conversationId).add(agentSessionId ?? id)), error => logWarn('The agents of a workspace cannot be read', other.slug, error))
    }
    const isCopy = own.some(({ conversationId }) => elsewhere.has(conversationId))
    const shared: typeof own = []
    for (const split of own) {
      const { id, agentSessionId, workspacePath } = split
      if (elsewhere.has(id) || elsewhere.has(agentSessionId) || (!folderOfCopy(workspacePath) && (isCopy || await isGone(workspacePath))))
        shared.push(split)
    }
    if (shared.length > 0) {
      await withWorkspaceDatabase(workspace, db => db.transaction(async (tx) => {
        for (const { id, extras, workspacePath } of shared) {
          await tx.update(splits).set({
            agentSessionId: null,
            agentSessionSource: null,
            agentSessionImportedAt: null,
            workspacePath: folderOfCopy(workspacePath),
            extras: extras && withoutAgentSession(extras),
          }).where(eq(splits.id, id))
        }
      }))
    }
    return isCopy ? (await updateWorkspaceById(workspace.id, { extras: { agentFolders: [workspace.extras?.agentFolders ?? [], generateId().slice(-8)].flat() } })).unwrap() : workspace
  })
  return separated.unwrap(row => row, (error) => {
    logWarn('A new workspace may share its agents with another one', slug, error)
    return workspace
  })
}
