import type { WorkspaceDatabase } from '#ui/data/database/workspaceDatabase.ts'
import type { WorkspaceRow } from '#ui/data/schema/schema.ts'
import { eq } from 'drizzle-orm'
import { CONVERSATION_TEXT_TYPE_AGENT_MODE } from '#ui/core/constants/conversationTypes.ts'
import { fileManagerActionLabel, revealPathInFileManager } from '#ui/core/fileManager.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useAppToast } from '#ui/core/toast.ts'
import { flushAgentSessionCleanup, queueAgentSessionCleanup } from '#ui/data/conversations/agentSessionCleanup.ts'
import { withWorkspaceDatabase } from '#ui/data/exchange/withWorkspaceDatabase.ts'
import { schemaConversationTexts as conversations, schemaConversationTextChatSplits as splits } from '#ui/data/schema/schema.ts'
import { fetchAllWorkspaces } from '#ui/data/workspaces/workspaceRows.ts'
import { requestAgents } from './requestAgents.ts'

/** What agents have written in conversations may be needed, so it stays when those are deleted. */
export async function tellKeptFiles(conversationIds: string[]): Promise<void> {
  const folders = await requestAgents('agents:findFiles', { conversationIds })
  if (folders.length === 0)
    return
  useAppToast().add({
    severity: 'success',
    summary: t('done'),
    detail: t('studio3.conversation.feedback.agentFilesKept'),
    life: 15_000,
    action: { label: fileManagerActionLabel(), run: () => folders.forEach(revealPathInFileManager) },
  })
}

function readChats(db: WorkspaceDatabase) {
  return db
    .select({ conversationId: conversations.id, sessionId: splits.agentSessionId })
    .from(conversations)
    .innerJoin(splits, eq(splits.conversationId, conversations.id))
    .where(eq(conversations.type, CONVERSATION_TEXT_TYPE_AGENT_MODE))
}

/** Who deletes a workspace deletes all of it: also the files that its agents have written in folders of the program's, and the past of their sessions. */
export async function noteAgentWork(workspace: Pick<WorkspaceRow, 'slug'>): Promise<() => Promise<void>> {
  const chats = await withWorkspaceDatabase(workspace, readChats)
  return async () => {
    if (chats.length === 0)
      return
    // A copy of the workspace has the same conversations.
    const kept = new Set<string | null>()
    for (const other of await fetchAllWorkspaces())
      (await withWorkspaceDatabase(other, readChats)).forEach(({ conversationId, sessionId }) => kept.add(conversationId).add(sessionId))
    chats.filter(({ sessionId }) => !kept.has(sessionId)).forEach(({ sessionId }) => queueAgentSessionCleanup(sessionId))
    void flushAgentSessionCleanup()
    await requestAgents('agents:deleteFiles', { conversationIds: chats.map(({ conversationId }) => conversationId).filter(id => !kept.has(id)) })
  }
}
