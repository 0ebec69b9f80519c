/*
 * Sets and removes the bookmarks of messages, which are kept in two places: as entries in the
 * bookmarks store, and as the flag isBookmarked in the extras of each message. The store is
 * changed first, and settle turns its result into a toast and an answer. Only if that went well
 * does markNodes set the flags, so a failed change leaves the messages as they were and can be
 * tried again.
 */
import type { NewBookmark } from '#ui/data/bookmarks/bookmarks.ts'
import type { MessageNode } from '../tree/messageNode.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { tellDone, tellError, useAppToast } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'
import { beginningOf } from '#ui/core/texts/beginningOf.ts'
import { useBookmarkedEntitiesStore } from '#ui/data/bookmarks/bookmarkedEntitiesStore.ts'
import { updateConversationTextMessage } from '#ui/data/conversations/messages.ts'
import { readableMarkdown } from '../messages/content/messageTexts.ts'
import { useActiveTextConversationSession } from '../session/activeTextConversationSession.ts'

const EXCERPT_LENGTH = 200
const ENTITY = 'conversationTextMessage'

/**
 * Takes the conversation from the active session, not from the message, so the messages have to
 * belong to the conversation that is open.
 */
function bookmarkOf(message: MessageNode): NewBookmark {
  const { id, role, chatSplitId } = message
  const { id: conversationId, title } = useActiveTextConversationSession().activeConversation
  return {
    entity: ENTITY,
    entityId: id,
    content: beginningOf(readableMarkdown(message), EXCERPT_LENGTH),
    extras: { role, chatSplitId, conversationTitle: title, conversationId },
  }
}

/** The toast and the answer of one change to the user's bookmarks. */
function settle(changed: Result<unknown>, count: number, texts: { failure: string, success: string, action: string }): Result<string> {
  const item = t('message.title', {}, count)
  if (changed.isErr) {
    tellError(t(texts.failure, { item }))
    return Result.err(new Error(`Failed to ${texts.action} the bookmarked entities`))
  }
  tellDone(t(texts.success, { item }))
  // Adds only a "d" to the action, as in "save" and "saved", so an action has to end in "e".
  return Result.ok(`Successfully ${texts.action}d the bookmarked entities`)
}

async function markNodes(nodes: MessageNode[], isBookmarked: boolean): Promise<void> {
  for (const node of nodes) {
    // Changes the node in the tree, too, as bookmarkMessages reads the flag from there.
    node.extras = { ...node.extras, isBookmarked }
    await updateConversationTextMessage(node.id, { extras: { isBookmarked } })
  }
}

async function saveMessageBookmarks(rows: NewBookmark[]): Promise<Result<string>> {
  const saved = await useBookmarkedEntitiesStore().saveBookmarkedEntities(ENTITY, rows)
  return settle(saved, rows.length, { success: 'bookmarkItem.successMessage.detail', failure: 'bookmarkItem.errorMessage.detail', action: 'save' })
}

async function removeMessageBookmarks(rows: Pick<NewBookmark, 'entityId'>[]): Promise<Result<string>> {
  const removed = await useBookmarkedEntitiesStore().deleteBookmarkedEntityByEntityIds(ENTITY, rows.map(({ entityId }) => entityId))
  return settle(removed, rows.length, {
    success: 'removeBookmarkedItem.successMessage.detail',
    failure: 'removeBookmarkedItem.errorMessage.detail',
    action: 'remove',
  })
}

export async function bookmarkMessages(nodes: MessageNode[]): Promise<void> {
  // Leaves out what is bookmarked already, so that it gets no second entry and the toast counts
  // only new ones: of three messages with one marked, it speaks of two.
  const fresh = nodes.filter(({ extras }) => !extras?.isBookmarked)
  if (fresh.length === 0) {
    return useAppToast().add({
      severity: 'info',
      summary: t('bookmarkItem.alreadyBookmarked.summary'),
      detail: t('bookmarkItem.alreadyBookmarked.detail'),
      life: 5000,
    })
  }
  if ((await saveMessageBookmarks(fresh.map(bookmarkOf))).isOk)
    await markNodes(fresh, true)
}

/**
 * Filters nothing, unlike bookmarkMessages: messages without a bookmark count in the toast as
 * well.
 */
export async function unbookmarkMessages(nodes: MessageNode[]): Promise<void> {
  if ((await removeMessageBookmarks(nodes.map(({ id }) => ({ entityId: id })))).isOk)
    await markNodes(nodes, false)
}
