/*
 * Finds the agent sessions that ran on a git branch from the git details stored as JSON in their
 * messages. One query filters the messages by root and branch, ranks them within their split and
 * keeps the first; the bare rows are then turned into objects by position. Root and branch are
 * trimmed, then must match exactly.
 */
import { sql } from 'drizzle-orm'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'

export interface GitBranchSession {
  conversationId: string
  conversationTitle: string
  chatSplitId: string
  agentSessionId: string | null
  /**
   * The folder noted in the message wins over that of the split; null when neither has one.
   */
  workspacePath: string | null
  branch: string
  commitSha: string | null
  /**
   * The newest message on this branch; the session may have later ones on other branches.
   */
  messageId: string
  messageCreatedAt: string
}

/** The agent sessions that have worked on a git branch, each by its newest message there. */
export async function findAgentModeSessionsOnGitBranch({ gitRootPath, branch }: { gitRootPath: string, branch: string }): Promise<GitBranchSession[]> {
  if (!gitRootPath.trim() || !branch.trim())
    return []
  // Ranking happens after the WHERE, so messages on other branches cannot take first place. At
  // equal times the higher id wins, which keeps the result stable.
  const rows = await getWorkspaceDb().values<(string | null)[]>(sql`
    SELECT conversationId, title, chatSplitId, agentSessionId, workspacePath, branch, commitSha, messageId, createdAt FROM (
      SELECT split.conversationId, conversation.title, split.id AS chatSplitId, split.agentSessionId,
        coalesce(json_extract(message.extras, '$.agentModeGit.workspacePath'), split.workspacePath) AS workspacePath,
        json_extract(message.extras, '$.agentModeGit.branch') AS branch,
        json_extract(message.extras, '$.agentModeGit.commitSha') AS commitSha,
        message.id AS messageId, message.createdAt,
        row_number() OVER (PARTITION BY split.id ORDER BY message.createdAt DESC, message.id DESC) AS place
      FROM conversationTextMessages message
      JOIN conversationTextChatSplits split ON split.id = message.chatSplitId
      JOIN conversationTexts conversation ON conversation.id = split.conversationId
      WHERE conversation.type = 'agentMode'
        AND json_extract(message.extras, '$.agentModeGit.gitRoot') = ${gitRootPath.trim()}
        AND json_extract(message.extras, '$.agentModeGit.branch') = ${branch.trim()}
    ) WHERE place = 1 ORDER BY createdAt DESC, messageId DESC`)
  // The indexes follow the column order of the outer SELECT, so both must change together.
  return rows.map(row => ({
    conversationId: row[0] ?? '',
    conversationTitle: row[1] ?? '',
    chatSplitId: row[2] ?? '',
    agentSessionId: row[3] ?? null,
    workspacePath: row[4] ?? null,
    branch: row[5] ?? '',
    commitSha: row[6] ?? null,
    messageId: row[7] ?? '',
    messageCreatedAt: row[8] ?? '',
  })).filter(session => session.conversationId && session.chatSplitId && session.branch)
}
