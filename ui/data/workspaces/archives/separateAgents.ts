import type { WorkspaceDatabase } from '../../database/workspaceDatabase.ts'
import { eq } from 'drizzle-orm'
import { ASK_MODE_ID } from '#shared/agents/sessionModes.ts'
import { CONVERSATION_TEXT_TYPE_AGENT_MODE } from '#ui/core/conversations/conversationTypes.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { folderOfCopy, withoutAgentSession } from '../../exchange/conversationBundle.ts'
import { withWorkspaceDatabase } from '../../exchange/withWorkspaceDatabase.ts'
import { schemaConversationTexts as conversations, schemaConversationTextChatSplits as splits } from '../../schema/schema.ts'
import { fetchAllWorkspaces } from '../workspaceRows.ts'

async function readChats(db: WorkspaceDatabase) {
  const rows = await db.select({ chat: splits }).from(splits).innerJoin(conversations, eq(splits.conversationId, conversations.id)).where(
    eq(conversations.type, CONVERSATION_TEXT_TYPE_AGENT_MODE),
  )
  return rows.map(({ chat }) => chat)
}

type Chat = Awaited<ReturnType<typeof readChats>>[number]

const partsOf = (path: string) => path.split(/[\\/]/).filter(Boolean)

/** Where the program has put the files that the agent wrote in a folder of the program's. */
async function findWrittenFiles({ agentId, conversationId, workspacePath }: Chat, lastEnding: string | undefined): Promise<string | null> {
  const name = partsOf(workspacePath ?? '').at(-1) ?? [conversationId, lastEnding].filter(Boolean).join('-')
  const answer = await globalThis.desktopApi?.sendAndReceive('agents:findFiles', { conversationIds: [name] })
  return answer?.data?.find(folder => partsOf(folder).at(-2) === agentId?.replace(':', '-')) ?? null
}

/**
 * Decides what the agents of an arriving workspace keep. They ask before they act, and before they look into
 * any folder: files there may name commands. A session goes on in one chat alone, and files that an agent
 * has written belong to one workspace, so whatever another workspace has already stays there.
 */
export async function separateAgents(db: WorkspaceDatabase, lastEnding?: string): Promise<void> {
  const arriving = await readChats(db)
  /** The ids of chats, conversations and sessions in other workspaces. */
  const elsewhere = new Set<string | null>()
  for (const other of arriving.length > 0 ? await fetchAllWorkspaces() : []) {
    const found = await Result.from(() => withWorkspaceDatabase(other, readChats))
    found.unwrap(
      others => others.forEach(({ id, conversationId, agentSessionId }) => elsewhere.add(id).add(conversationId).add(agentSessionId ?? id)),
      error => logWarn('The agents of a workspace cannot be read', other.slug, error),
    )
  }
  const changes = await Promise.all(arriving.map(async (chat) => {
    const { id, conversationId, agentSessionId, workspacePath, extras } = chat
    const ofUser = folderOfCopy(workspacePath)
    const folder = ofUser ?? (elsewhere.has(conversationId) ? null : await findWrittenFiles(chat, lastEnding))
    const asks = { agentModeSessionRuntimeModeId: ASK_MODE_ID, ...folder && { agentModeStartWithoutFolder: false } }
    return folder && !elsewhere.has(id) && !elsewhere.has(agentSessionId)
      ? { id, workspacePath: ofUser ? workspacePath : folder, extras: { ...extras, ...asks } }
      : {
          id,
          workspacePath: folder,
          extras: { ...withoutAgentSession(extras ?? {}), ...asks },
          agentSessionId: null,
          agentSessionSource: null,
          agentSessionImportedAt: null,
        }
  }))
  await db.transaction(async (tx) => {
    for (const { id, ...change } of changes)
      await tx.update(splits).set(change).where(eq(splits.id, id))
  })
}
