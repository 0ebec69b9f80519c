import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { typeOfKind } from '#ui/chat/session/conversationKinds.ts'
import { DEFAULT_ORPHANAGE_PROJECT_ID } from '#ui/core/constants/folders.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { copyRecord } from '#ui/core/json.ts'
import { logError } from '#ui/core/log/log.ts'
import { fetchConversationTextChatSplitById, saveConversationTextChatSplit } from '#ui/data/conversations/chatSplits.ts'
import { createNewConversationText, fetchConversationTextById } from '#ui/data/conversations/conversationTexts.ts'
import { createConversationTextProject, fetchConversationTextProject } from '#ui/data/projects/projectRows.ts'

interface SplitOfConversation { chatSplitId: string, conversationId: string }

function report(message: string, error: Error | undefined, ids: SplitOfConversation & { projectId?: string }): false {
  logError(`useSplitChat: ${message}`, { ...ids, message: error?.message, cause: error?.cause instanceof Error ? error.cause.message : '', error })
  return false
}

/** Makes the conversation again whose row is gone, for instance deleted in another window, so that the next message has a place. */
export async function ensureConversationRow(ids: SplitOfConversation): Promise<boolean> {
  if ((await fetchConversationTextById(ids.conversationId)).unwrap(row => row, () => undefined))
    return true
  const { activeConversation } = useActiveTextConversationSession()
  // A conversation that was left is known no longer, and one that was meant to go stays gone.
  if (activeConversation.id !== ids.conversationId)
    return false
  const projectId = activeConversation.projectId || DEFAULT_ORPHANAGE_PROJECT_ID
  const found = await fetchConversationTextProject(projectId)
  if (found.isErr)
    return report('Failed to verify project for missing conversation row', found.error, { ...ids, projectId })
  if (!found.value) {
    const created = await createConversationTextProject({ id: projectId, name: t('project.orphanageProjectName') })
    if (created.isErr && !(await fetchConversationTextProject(projectId)).unwrap(row => row, () => undefined))
      return report('Failed to create fallback project for missing conversation row', created.error, { ...ids, projectId })
  }
  const created = await createNewConversationText({
    id: ids.conversationId,
    title: activeConversation.title.trim() || t('conversation.newConversation'),
    projectId,
    type: typeOfKind(activeConversation),
    chatSplitsOrder: [ids.chatSplitId],
    shadowPersonaSettings: copyRecord(activeConversation.shadowPersonaSettings) ?? null,
    extras: copyRecord(activeConversation.extras) ?? null,
  })
  return created.isOk || report('Failed to recreate missing conversation row', created.error, { ...ids, projectId })
}

/** A stored split has a stored conversation, so the common case is one look. */
export async function ensureChatSplitRow(ids: SplitOfConversation): Promise<boolean> {
  const isStored = async () => Boolean((await fetchConversationTextChatSplitById(ids.chatSplitId)).unwrap(row => row, () => undefined))
  if (await isStored())
    return true
  // A split that was removed stays gone.
  if (!useActiveTextConversationSession().availableSplits.some(({ id }) => id === ids.chatSplitId) || !await ensureConversationRow(ids))
    return false
  const saved = await saveConversationTextChatSplit([{ id: ids.chatSplitId, conversationId: ids.conversationId }])
  return saved.isOk || await isStored() || report('Failed to ensure chat split row exists', saved.error, ids)
}
