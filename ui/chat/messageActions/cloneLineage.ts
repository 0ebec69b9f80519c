import type { ConversationTextChatSplitRow, ConversationTextMessageRow, ConversationTextRow } from '#ui/data/schema/schema.ts'
import { USER_ROLE } from '#ui/core/constants/messages.ts'
import { generateId } from '#ui/core/generateId.ts'
import { logError, logInfo } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { adaptStoredMessageContent, getMessageContentText } from '#ui/data/branches/messageContent.ts'
import { deleteConversationTextChatSplits, findConversationTextChatSplitWithMessagesById, saveConversationTextChatSplit } from '#ui/data/conversations/chatSplits.ts'
import { createNewConversationText, deleteConversationText } from '#ui/data/conversations/conversationTexts.ts'
import { saveNewConversationTextMessages } from '#ui/data/conversations/messages.ts'

const TITLE_LENGTH = 50

/** The message and everything above it, the first message first. */
function collectLineage(messages: readonly ConversationTextMessageRow[], id: string): ConversationTextMessageRow[] {
  const byId = new Map(messages.map(message => [message.id, message]))
  const lineage: ConversationTextMessageRow[] = []
  for (let next = byId.get(id); next && !lineage.includes(next); next = byId.get(next.branchParentId ?? ''))
    lineage.unshift(next)
  if (lineage.length === 0)
    throw new Error(`Target message not found: ${id}`)
  return lineage
}

interface Clone { split: Omit<ConversationTextChatSplitRow, 'createdAt'>, messages: Omit<ConversationTextMessageRow, 'createdAt' | 'updatedAt'>[] }

/** The copy is in no list of bookmarks. */
function withoutBookmark<T extends { isBookmarked?: unknown }>({ isBookmarked, ...extras }: T): Omit<T, 'isBookmarked'> {
  return extras
}

/** A copy of some of a split's messages as a split of its own: one straight line under new ids. */
async function cloneChain(splitId: string, choose: (messages: ConversationTextMessageRow[]) => ConversationTextMessageRow[]): Promise<Result<Clone>> {
  const found = await findConversationTextChatSplitWithMessagesById(splitId)
  if (found.isErr || !found.value) {
    logError('Failed to find original chat split', splitId)
    return Result.err(found.isErr ? found.error : new Error('Failed to find original chat split'))
  }
  const { messages, createdAt, ...split } = found.value
  const chain = choose(messages)
  const newSplitId = generateId()
  const newIds = new Map(chain.map(({ id }) => [id, generateId()]))
  const folded = split.extras?.foldingMarkerMessageId
  return Result.ok({
    split: { ...split, id: newSplitId, extras: split.extras && { ...withoutBookmark(split.extras), activeLineagePath: null, ...folded && { foldingMarkerMessageId: newIds.get(folded) ?? null } } },
    messages: chain.map(({ createdAt, updatedAt, ...message }, index) => ({
      ...message,
      id: newIds.get(message.id)!,
      chatSplitId: newSplitId,
      branchParentId: newIds.get(chain[index - 1]?.id ?? '') ?? null,
      content: adaptStoredMessageContent(message.content),
      // Its original may still be written; the copy stays as it is.
      extras: message.extras && { ...withoutBookmark(message.extras), isStreaming: false },
    })),
  })
}

const cloneLineage = (messageId: string, splitId: string) => cloneChain(splitId, messages => collectLineage(messages, messageId))

async function reporting<T>(what: string, work: () => Promise<Result<T>>): Promise<Result<T>> {
  const done = await Result.from(work)
  if (done.isErr) {
    logError(`Error cloning message ancestors to ${what}`, done.error)
    return Result.err(done.error)
  }
  return done.value
}

function failed<T>(message: string, error: Error): Result<T> {
  logError(message, error)
  return Result.err(error)
}

async function saveAsNewSplit(clone: Result<Clone>, splitId: string): Promise<Result<ConversationTextChatSplitRow>> {
  if (clone.isErr)
    return Result.err(clone.error)
  const { split, messages } = clone.value
  const saved = await saveConversationTextChatSplit([split])
  if (saved.isErr)
    return failed('Failed to create new chat split', saved.error)
  const copied = await saveNewConversationTextMessages(messages)
  if (copied.isErr) {
    await deleteConversationTextChatSplits([split.id])
    return failed('Failed to clone messages to new split', copied.error)
  }
  logInfo('Successfully cloned messages to new split', splitId, split.id, messages.length)
  return Result.ok(saved.value[0]!)
}

export function cloneMessageAncestorsToNewSplit(messageId: string, splitId: string): Promise<Result<ConversationTextChatSplitRow>> {
  logInfo('cloneMessageAncestorsToNewSplit...', messageId, splitId)
  return reporting('new split', async () => saveAsNewSplit(await cloneLineage(messageId, splitId), splitId))
}

/** Only the given messages, one below the other in the given order, whatever branches they come from. */
export function cloneMessagesToNewSplit(messageIds: readonly string[], splitId: string): Promise<Result<ConversationTextChatSplitRow>> {
  logInfo('cloneMessagesToNewSplit...', messageIds.length, splitId)
  return reporting('new split', async () => saveAsNewSplit(await cloneChain(splitId, messages => messageIds.flatMap(id => messages.find(message => message.id === id) ?? [])), splitId))
}

export function cloneMessageAncestorsToNewConversation(messageId: string, splitId: string, projectId: string): Promise<Result<ConversationTextRow>> {
  logInfo('cloneMessageAncestorsToNewConversation...', messageId, splitId, projectId)
  return reporting('new conversation', async () => {
    const clone = await cloneLineage(messageId, splitId)
    if (clone.isErr)
      return Result.err(clone.error)
    const { split, messages } = clone.value
    const firstPrompt = getMessageContentText(messages.find(({ role }) => role === USER_ROLE)?.content)
    const created = await createNewConversationText({
      title: firstPrompt ? `${firstPrompt.slice(0, TITLE_LENGTH)}...` : `Cloned from ${split.conversationId}`,
      projectId,
      chatSplitsOrder: [split.id],
      extras: { isBookmarked: false },
    })
    if (created.isErr)
      return failed('Failed to create new conversation', created.error)
    const conversationId = created.value.id
    const saved = await saveConversationTextChatSplit([{ ...split, conversationId }])
    const copied = saved.isOk ? await saveNewConversationTextMessages(messages) : saved
    if (copied.isErr) {
      await deleteConversationText(conversationId)
      return failed(saved.isErr ? 'Failed to create new chat split' : 'Failed to clone messages to new split', copied.error)
    }
    logInfo('Successfully cloned message ancestors to new conversation', splitId, conversationId, split.id, messages.length)
    return created
  })
}
