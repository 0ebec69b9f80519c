import type { WorkspaceDatabase } from '#ui/data/database/workspaceDatabase.ts'
import type { WorkspaceRow } from '#ui/data/schema/schema.ts'
import { eq } from 'drizzle-orm'
import { CONVERSATION_TEXT_TYPE_AGENT_MODE } from '#ui/core/conversations/conversationTypes.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { fileManagerActionLabel, revealPathInFileManager } from '#ui/core/system/fileManager.ts'
import { flushAgentSessionCleanup, queueAgentSessionCleanup } from '#ui/data/conversations/agentSessionCleanup.ts'
import { folderOfCopy } from '#ui/data/exchange/conversationBundle.ts'
import { withWorkspaceDatabase } from '#ui/data/exchange/withWorkspaceDatabase.ts'
import { schemaConversationTexts as conversations, schemaConversationTextChatSplits as splits } from '#ui/data/schema/schema.ts'
import { fetchAllWorkspaces } from '#ui/data/workspaces/workspaceRows.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { lastPartOf } from '../page/shortPath.ts'
import { forgetRecentFolder } from './lastChoices.ts'
import { requestAgents } from './requestAgents.ts'

/**
 * The names by which the desktop process finds the folders that it has made for a conversation. A copy of a
 * workspace has the same conversations: its agents work in the last folder, and files that its chats mention
 * may lie in the others.
 */
function folderIdsOf(conversationId: string, workspace?: Pick<WorkspaceRow, 'extras'>): string[] {
  return [conversationId, ...[workspace?.extras?.agentFolders ?? []].flat().map(copy => `${conversationId}-${copy}`)]
}

export const folderIdOf = (...place: Parameters<typeof folderIdsOf>): string => folderIdsOf(...place).at(-1)!

/** For several folders shows those above them, so that no window opens for each. */
function showFolders(folders: string[]): void {
  const places = folders.length > 1 ? folders.map(path => path.replace(/[\\/][^\\/]*$/, '')) : folders
  new Set(places).forEach(revealPathInFileManager)
}

/** What agents have written in conversations may be needed, so it stays when those are deleted. */
export async function tellKeptFiles(conversationIds: string[]): Promise<void> {
  const folders = await requestAgents('agents:findFiles', { conversationIds: conversationIds.map(id => folderIdOf(id, useWorkspacesStore().activeWorkspace)) })
  if (folders.length === 0)
    return
  useAppToast().add({
    severity: 'success',
    summary: t('done'),
    detail: t('studio3.conversation.feedback.agentFilesKept'),
    life: 15_000,
    action: { label: fileManagerActionLabel(), run: () => showFolders(folders) },
  })
}

/** An arriving workspace may have put other files into a folder that the user has trusted for an earlier one. */
export async function distrustArrivedFiles(db: WorkspaceDatabase): Promise<void> {
  const folders = await db.selectDistinct({ path: splits.workspacePath }).from(splits)
  folders.filter(({ path }) => path && !folderOfCopy(path)).forEach(({ path }) => forgetRecentFolder(path!))
}

async function readChats(workspace: WorkspaceRow) {
  const chats = await withWorkspaceDatabase(workspace, db => db
    .select({ conversationId: conversations.id, sessionId: splits.agentSessionId, workspacePath: splits.workspacePath })
    .from(conversations)
    .innerJoin(splits, eq(splits.conversationId, conversations.id))
    .where(eq(conversations.type, CONVERSATION_TEXT_TYPE_AGENT_MODE)))
  return chats.map(({ conversationId, sessionId, workspacePath }) => {
    const folderIds = folderIdsOf(conversationId, workspace)
    // A chat may have brought files along with its workspace: its path then names their folder.
    return { folderIds, usedIds: folderIds.filter((id, index) => index === folderIds.length - 1 || id === lastPartOf(workspacePath ?? '')), sessionId }
  })
}

/** Whoever deletes a workspace deletes all of it: also the files that its agents have written in folders of the program's, and the past of their sessions. */
export async function noteAgentWork(workspace: WorkspaceRow): Promise<() => Promise<void>> {
  const chats = await readChats(workspace)
  return async () => {
    if (chats.length === 0)
      return
    // A copy of the workspace has the same conversations, and tells of what was written before.
    const kept = new Set<string | null>()
    for (const other of await fetchAllWorkspaces())
      (await readChats(other)).forEach(({ folderIds, sessionId }) => [...folderIds, sessionId].forEach(id => kept.add(id)))
    chats.filter(({ sessionId }) => !kept.has(sessionId)).forEach(({ sessionId }) => queueAgentSessionCleanup(sessionId))
    void flushAgentSessionCleanup()
    await requestAgents('agents:deleteFiles', { conversationIds: chats.flatMap(({ usedIds }) => usedIds).filter(id => !kept.has(id)) })
  }
}
