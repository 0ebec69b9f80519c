/*
 * Puts back database rows that are gone while their conversation is still on screen, from the top
 * down: project, conversation, chat split, messages. Each level is looked up first and written
 * only if it is not found, and a failure higher up ends the work below it. What is written comes
 * from the open session and from the lineage that the caller passes in. Callers get a boolean;
 * database errors are logged here and become `false`.
 */
import type { NewMessage } from '#ui/data/conversations/messages.ts'
import type { MessageNode } from '../tree/messageNode.ts'
import { kindOfFlags } from '#ui/core/conversations/conversationKinds.ts'
import { ROOT_NODE_PREFIX, SYSTEM_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { copyRecord } from '#ui/core/json.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { fetchConversationTextChatSplitById, saveConversationTextChatSplit } from '#ui/data/conversations/chatSplits.ts'
import { createNewConversationText, fetchConversationTextById } from '#ui/data/conversations/conversationTexts.ts'
import { fetchChatSplitMessages, saveNewConversationTextMessages } from '#ui/data/conversations/messages.ts'
import { DEFAULT_ORPHANAGE_PROJECT_ID } from '#ui/data/folders.ts'
import { ensureProject } from '#ui/data/projects/projectRows.ts'
import { useActiveTextConversationSession } from '../session/activeTextConversationSession.ts'

interface SplitOfConversation { chatSplitId: string, conversationId: string }

/**
 * The return type is the literal `false`, so a caller can log and fail in one expression:
 * `saved.isOk || report(...)`.
 */
function report(message: string, error: Error | undefined, ids: SplitOfConversation & { projectId?: string }): false {
  logError(message, { ...ids, message: error?.message, cause: error?.cause instanceof Error ? error.cause.message : '', error })
  return false
}

/** Makes the conversation again whose row is gone, for instance deleted in another window, so that the next message has a place. */
async function ensureConversationRow(ids: SplitOfConversation): Promise<boolean> {
  // A read that fails counts as a missing row here, just like one that finds nothing.
  if ((await fetchConversationTextById(ids.conversationId)).unwrap(row => row, () => undefined))
    return true
  const { activeConversation } = useActiveTextConversationSession()
  // Only the open conversation can be made again. Others are no longer known, or were deleted on purpose.
  if (activeConversation.id !== ids.conversationId)
    return false
  // An empty project id also falls back to the default, because of `||`.
  const projectId = activeConversation.projectId || DEFAULT_ORPHANAGE_PROJECT_ID
  const project = await ensureProject(projectId)
  if (project.isErr)
    return report('Failed to ensure a project for missing conversation row', project.error, { ...ids, projectId })
  // The old id is used again, so that whatever refers to this conversation still fits.
  const created = await createNewConversationText({
    id: ids.conversationId,
    title: activeConversation.title.trim() || t('conversation.newConversation'),
    projectId,
    type: kindOfFlags(activeConversation)?.storedType ?? null,
    chatSplitsOrder: [ids.chatSplitId],
    shadowPersonaSettings: copyRecord(activeConversation.shadowPersonaSettings) ?? null,
    extras: copyRecord(activeConversation.extras) ?? null,
  })
  return created.isOk || report('Failed to recreate missing conversation row', created.error, { ...ids, projectId })
}

/** A stored split has a stored conversation, so the common case is one look. */
export async function ensureChatSplitRow(ids: SplitOfConversation): Promise<boolean> {
  // A function and not a value, because the answer may change: it is asked again after a failed
  // save.
  const isStored = async () => Boolean((await fetchConversationTextChatSplitById(ids.chatSplitId)).unwrap(row => row, () => undefined))
  if (await isStored())
    return true
  // A split that was removed stays gone.
  if (!useActiveTextConversationSession().availableSplits.some(({ id }) => id === ids.chatSplitId) || !await ensureConversationRow(ids))
    return false
  const saved = await saveConversationTextChatSplit([{ id: ids.chatSplitId, conversationId: ids.conversationId }])
  // Another window may have stored the split since the first look. The save may then fail, but the
  // row is there, and that is all the caller needs.
  return saved.isOk || await isStored() || report('Failed to ensure chat split row exists', saved.error, ids)
}

/** Stores what is shown once more when its rows are gone, so that the next message has something to hang under. */
export async function restoreRows(ids: SplitOfConversation, lineage: readonly MessageNode[]): Promise<boolean> {
  if (!await ensureChatSplitRow(ids))
    return false
  // Without the stored rows nobody can tell which messages are missing, so a failed read ends the
  // restoring before anything is written.
  const stored = await Result.from(() => fetchChatSplitMessages(ids.chatSplitId))
  if (stored.isErr)
    return report('Failed to read the messages of a restored split', stored.error, ids)
  // Of a lineage with a system message, A, B and C, where only A is stored, B and C remain. System
  // messages are never written back.
  const missing = lineage.filter(({ id, role }) => role !== SYSTEM_ROLE && !stored.value.some(row => row.id === id))
  if (missing.length === 0)
    return true
  // The fields taken out here are left out of the saved rows. A parent whose id has the root
  // prefix becomes null, so the message is stored as a first one.
  const saved = await saveNewConversationTextMessages(missing.map(({ children, siblingCount, isLeaf, foldingMarkerMessageId, ...row }) => ({
    ...copyRecord(row) as NewMessage,
    branchParentId: row.branchParentId?.startsWith(ROOT_NODE_PREFIX) ? null : row.branchParentId,
  })))
  return saved.isOk || report('Failed to restore the messages of a split', saved.error, ids)
}
