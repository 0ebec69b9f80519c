/*
 * Clears the agent session of chats whose session id also occurs in another workspace's database.
 * The rows with a session are read first, then the ids of the other workspaces are gathered in a
 * set, and the rows found in it are updated. A failure ends as a warning in the log.
 */
import type { WorkspaceDatabase } from '#ui/data/database/workspaceDatabase.ts'
import { eq, isNotNull } from 'drizzle-orm'
import { logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { folderOfCopy, withoutAgentSession } from '#ui/data/exchange/conversationBundle.ts'
import { withWorkspaceDatabase } from '#ui/data/exchange/withWorkspaceDatabase.ts'
import { schemaConversationTextChatSplits as splits } from '#ui/data/schema/schema.ts'
import { fetchAllWorkspaces } from '../workspaceRows.ts'

const readSplits = (db: WorkspaceDatabase) => db.select().from(splits).where(isNotNull(splits.agentSessionId))

/** A coding agent remembers by its session, which goes on in one chat. In a copy of a workspace that is still there, the chats begin without theirs. */
export async function forgetSharedSessions(slug: string): Promise<void> {
  const forgotten = await Result.from(async () => {
    const own = await withWorkspaceDatabase({ slug }, readSplits)
    const elsewhere = new Set<string | null>()
    // Without sessions of its own the workspace can share none, so no other database is opened.
    for (const workspace of own.length > 0 ? await fetchAllWorkspaces() : []) {
      // Each read has its own result: a database that cannot be read is logged, its sessions count
      // as not shared, and the loop goes on.
      const found = workspace.slug === slug ? Result.ok([]) : await Result.from(() => withWorkspaceDatabase(workspace, readSplits))
      found.unwrap(others => others.forEach(({ agentSessionId }) => elsewhere.add(agentSessionId)), error => logWarn('The agents\' sessions of a workspace cannot be read', workspace.slug, error))
    }
    // With own sessions A and B and B and C elsewhere, only the chat with B is changed.
    const shared = own.filter(({ agentSessionId }) => elsewhere.has(agentSessionId))
    if (shared.length > 0) {
      // One transaction, so a failed update leaves all the chats as they were.
      await withWorkspaceDatabase({ slug }, db => db.transaction(async (tx) => {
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
  })
  if (forgotten.isErr)
    logWarn('A new workspace may share the sessions of its agents with another one', slug, forgotten.error)
}
