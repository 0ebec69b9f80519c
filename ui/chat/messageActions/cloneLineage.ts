/*
 * Copies messages of a chat split into a new split beside it or into a new conversation. The
 * exported functions differ in which messages they choose: each hands a callback to readChain,
 * which reads the records of the split and cuts them down to one straight chain. That bundle goes
 * through renewConversationBundle before it is written, and the result is announced. What throws
 * on the way ends up in reporting, so callers have to look at the Result instead of catching.
 */
import type { ConversationBundle } from '#ui/data/exchange/conversationBundle.ts'
import type { ConversationTextChatSplitRow, ConversationTextMessageRow, ConversationTextRow } from '#ui/data/schema/schema.ts'
import { USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { beginningOf } from '#ui/core/texts/beginningOf.ts'
import { fetchConversationTextChatSplitById } from '#ui/data/conversations/chatSplits.ts'
import { announceConversation } from '#ui/data/conversations/conversationTexts.ts'
import { textOfMessage } from '#ui/data/conversations/messageContent.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { readConversationBundle, renewConversationBundle, withChain, withoutBookmarks, writeConversationBundle, writeSplits } from '#ui/data/exchange/conversationBundle.ts'
import { typeOfSplit } from '#ui/data/exchange/copyConversation.ts'
import { existingProjectId } from '#ui/data/projects/projectRows.ts'
import { searchInBranch } from '../tree/searchInBranch.ts'

const TITLE_LENGTH = 50

/** The message and everything above it, the first message first. */
function collectLineage(messages: readonly ConversationTextMessageRow[], id: string): ConversationTextMessageRow[] {
  const byId = new Map(messages.map(message => [message.id, message]))
  const lineage: ConversationTextMessageRow[] = []
  // Goes up from parent to parent until none is found among the messages. The check with includes
  // ends the walk if the parents form a circle, which would otherwise never end.
  for (let next = byId.get(id); next && !lineage.includes(next); next = byId.get(next.branchParentId ?? ''))
    lineage.unshift(next)
  // With an unknown id the walk has no first step. Throwing keeps an empty chain from being
  // written as a copy.
  if (lineage.length === 0)
    throw new Error(`Target message not found: ${id}`)
  // Each message keeps only one child in the copy, so its rtdId is worked out from the next
  // message of the lineage and from all children it had. The last message has no next one.
  return lineage.map((message, index) => ({
    ...message,
    rtdId: searchInBranch(message, lineage[index + 1], messages.filter(({ branchParentId }) => branchParentId === message.id)),
  }))
}

/** Reads a split with the chosen messages alone, in one straight line, and with all records that belong to them. */
async function readChain(splitId: string, choose: (messages: ConversationTextMessageRow[]) => ConversationTextMessageRow[]): Promise<ConversationBundle> {
  const split = (await fetchConversationTextChatSplitById(splitId)).unwrap()
  // The read can succeed and still find no row, which unwrap lets through.
  if (!split)
    throw new Error('Failed to find original chat split')
  const bundle = withoutBookmarks(await readConversationBundle(getWorkspaceDb(), split.conversationId, splitId))
  return withChain(bundle, choose(bundle.messages))
}

/**
 * Logs the error and hands it back as well, so that the caller can still tell the user.
 */
async function reporting<T>(what: string, work: () => Promise<T>): Promise<Result<T>> {
  const done = await Result.from(work)
  if (done.isErr)
    logError(`Error cloning messages to ${what}`, done.error)
  return done
}

/** The copy is not in sync, so that its prompts do not go to the original, too. */
async function saveAsNewSplit(chain: ConversationBundle): Promise<ConversationTextChatSplitRow> {
  // Spreads the old extras first: only syncState changes, and the rest goes along.
  const splits = chain.splits.map(split => ({ ...split, extras: { ...split.extras, syncState: false } }))
  const split = await writeSplits(getWorkspaceDb(), chain.conversation.id, renewConversationBundle({ ...chain, splits }))
  announceConversation(chain.conversation)
  return split
}

export function cloneMessageAncestorsToNewSplit(messageId: string, splitId: string): Promise<Result<ConversationTextChatSplitRow>> {
  return reporting('new split', async () => saveAsNewSplit(await readChain(splitId, messages => collectLineage(messages, messageId))))
}

/** Only the given messages, one below the other in the given order, whatever branches they come from. */
export function cloneMessagesToNewSplit(messageIds: readonly string[], splitId: string): Promise<Result<ConversationTextChatSplitRow>> {
  // An id without a message gives an empty list, which flatMap drops. So unknown ids are skipped
  // here, while collectLineage throws for them.
  return reporting(
    'new split',
    async () => saveAsNewSplit(await readChain(splitId, messages => messageIds.flatMap(id => messages.find(message => message.id === id) ?? []))),
  )
}

export function cloneMessageAncestorsToNewConversation(messageId: string, splitId: string, projectId: string): Promise<Result<ConversationTextRow>> {
  return reporting('new conversation', async () => {
    const chain = await readChain(splitId, messages => collectLineage(messages, messageId))
    const prompt = chain.messages.find(({ role }) => role === USER_ROLE)
    const firstPrompt = prompt ? textOfMessage(prompt) : ''
    // The second argument sets what the new conversation must not take over: with archivedAt null,
    // the copy of an archived conversation is not archived itself.
    const conversation = await writeConversationBundle(getWorkspaceDb(), renewConversationBundle(chain, {
      title: firstPrompt ? `${beginningOf(firstPrompt, TITLE_LENGTH)}...` : t('conversation.clonedFrom', { id: chain.conversation.id }),
      type: typeOfSplit(chain.conversation),
      projectId: await existingProjectId(projectId),
      archivedAt: null,
      extras: null,
      shadowPersonaSettings: null,
    }))
    announceConversation(conversation)
    return conversation
  })
}
