/*
 * Opens what a bookmark points to and removes bookmarks, for conversations, chats and messages
 * alike. What differs between the kinds sits in tables keyed by kind: one looks up where the item
 * stands now, another clears its bookmarked flag. Items that are loaded in the active session are
 * changed there, so that the screen follows; the rest is written to the stored rows. The place
 * remembered in the bookmark itself serves when the lookup finds nothing, and tells in which chat
 * to look for a message.
 */
import type { Result } from '#ui/core/result.ts'
import type { BookmarkKind } from '#ui/data/bookmarks/bookmarks.ts'
import type { BookmarkedEntityRow } from '#ui/data/schema/schema.ts'
import { useRouter } from 'vue-router'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { clearChatNavigation, setChatNavigation } from '#ui/chat/session/chatNavigation.ts'
import { findNode } from '#ui/chat/tree/searchTree.ts'
import { useMessageTree } from '#ui/chat/tree/useMessageTree.ts'
import { conversationRoute } from '#ui/core/conversations/conversationRoute.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { tellDone, tellError, useAppToast } from '#ui/core/notices/toast.ts'
import { useBookmarkedEntitiesStore } from '#ui/data/bookmarks/bookmarkedEntitiesStore.ts'
import { fetchConversationTextChatSplitById, updateConversationTextChatSplit } from '#ui/data/conversations/chatSplits.ts'
import { fetchConversationTextById, updateConversationText } from '#ui/data/conversations/conversationTexts.ts'
import { fetchConversationTextMessageById, updateConversationTextMessage } from '#ui/data/conversations/messages.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'

/** What a bookmark of a chat or message remembers of where that stands. */
export interface BookmarkPlace { conversationId?: string, conversationTitle?: string, chatSplitId?: string }

/**
 * A row without extras gives an empty place, so its fields can be taken out without a check and
 * are simply undefined.
 */
export const placeOf = ({ extras }: BookmarkedEntityRow): BookmarkPlace => extras ?? {}

/** Message keys of the kinds; with a count they name one or many. */
export const KIND_NAMES: Record<BookmarkKind, string> = {
  conversation: 'bookmarks.conversation',
  conversationTextChatSplit: 'bookmarks.chat',
  conversationTextMessage: 'bookmarks.message',
}

/** Leads from a bookmark to its thing, and takes bookmarks away. */
export function useBookmarkActions() {
  const router = useRouter()
  const session = useActiveTextConversationSession()
  const store = useBookmarkedEntitiesStore()
  const projects = useConversationTextProjectsStore()
  const toast = useAppToast()
  const nameOf = (kind: BookmarkKind) => t(KIND_NAMES[kind], { count: 1 })

  /** Where the item is now: its chat may have moved to another conversation. Undefined if it was deleted. */
  const find: Record<BookmarkKind, (id: string) => Promise<Result<BookmarkPlace | undefined>>> = {
    // A missing row stays a successful result with no value, while a failed lookup stays an error.
    // jumpTo relies on this to tell a deleted item from one that could not be read.
    conversation: async id => (await fetchConversationTextById(id)).map(row => row && { conversationId: id }),
    conversationTextChatSplit: async id =>
      (await fetchConversationTextChatSplitById(id)).map(row => row && { conversationId: row.conversationId, chatSplitId: id }),
    // A message is followed to its chat, and the chat's row names the conversation. A message
    // whose chat is gone therefore counts as deleted too, and an error of the first lookup is
    // handed on unchanged.
    async conversationTextMessage(id) {
      const message = await fetchConversationTextMessageById(id)
      return message.isOk && message.value ? find.conversationTextChatSplit(message.value.chatSplitId) : message.map(() => undefined)
    },
  }

  // Decides between the two ways of writing: a chat among the session's splits is changed through
  // the session, another one in its stored row.
  const isOpen = (chatSplitId?: string) => session.availableSplits.some(({ id }) => id === chatSplitId)

  // Makes a hidden chat visible before it is opened. For the session the other extras are copied
  // in beside isHidden, since the value passed stands for the extras as a whole.
  const showSplit = (id: string) => isOpen(id)
    ? session.setChatSplitAttributesByKey(id, 'extras', { ...session.availableSplits.find(split => split.id === id)?.extras, isHidden: false })
    : updateConversationTextChatSplit(id, { extras: { isHidden: false } })

  const unmark: Record<BookmarkKind, (id: string, place: BookmarkPlace) => Promise<unknown>> = {
    conversation(id) {
      // The extras of the open conversation are replaced by a new object that keeps the other
      // fields. The tree node and the stored row are updated whether it is open or not.
      if (session.activeConversation.id === id)
        session.activeConversation.extras = { ...session.activeConversation.extras, isBookmarked: false }
      projects.updateConversationNodeBookmarkedStatus(id, false)
      return updateConversationText(id, { extras: { isBookmarked: false } })
    },
    conversationTextChatSplit: id => isOpen(id)
      ? session.updateBookmarkedStatusForSplit(id, false)
      : updateConversationTextChatSplit(id, { extras: { isBookmarked: false } }),
    conversationTextMessage(id, { chatSplitId }) {
      // The message tree is asked for only when the remembered chat is open. Without a node in it,
      // just the stored row below is written.
      const node = chatSplitId && isOpen(chatSplitId) ? findNode(id, useMessageTree(chatSplitId).messageTree.value) : null
      if (node)
        node.extras = { ...node.extras, isBookmarked: false }
      return updateConversationTextMessage(id, { extras: { isBookmarked: false } })
    },
  }

  return {
    /** Answers whether it led anywhere. */
    async jumpTo(row: BookmarkedEntityRow): Promise<boolean> {
      const kind = row.entity as BookmarkKind
      const found = await find[kind](row.entityId)
      // A failed lookup ends here without the notice of deletion, because it does not prove that
      // the item is gone.
      if (found.isErr)
        return false
      // The present place wins over the remembered one: a chat bookmarked in conversation A and
      // since moved to B leads to B.
      const { conversationId, chatSplitId } = found.value ?? placeOf(row)
      if (!found.value) {
        toast.add({ severity: 'info', summary: t('done'), detail: t('bookmarkItem.deletedInfoMessage.detail', { item: nameOf(kind) }), life: 5000 })
        // For a deleted message its conversation is opened, if there still is one.
        if (kind !== 'conversationTextMessage' || !conversationId || !(await fetchConversationTextById(conversationId)).unwrap(Boolean, () => false))
          return false
      }
      if (!conversationId)
        return false
      // Only a message that still exists gives a target to scroll to. In the other cases an
      // earlier target is cleared, or it would still be set during this jump.
      if (found.value && kind === 'conversationTextMessage')
        setChatNavigation({ chatMessageToScrollTo: row.entityId, chatSplitId })
      else
        clearChatNavigation()
      // Done before the route changes, so that the chat is no longer hidden when its conversation
      // opens.
      if (kind === 'conversationTextChatSplit')
        await showSplit(row.entityId)
      await router.push(conversationRoute({ cid: conversationId }))
      return true
    },
    /** Answers whether the bookmark is gone. */
    async remove(row: BookmarkedEntityRow): Promise<boolean> {
      const kind = row.entity as BookmarkKind
      await unmark[kind](row.entityId, placeOf(row))
      const removed = await store.deleteBookmarkedEntityByEntityIds(kind, [row.entityId])
      // The message and the answer both follow the deletion of the bookmark's own row.
      removed.isOk
        ? tellDone(t('removeBookmarkedItem.successMessage.detail', { item: nameOf(kind) }))
        : tellError(t('removeBookmarkedItem.errorMessage.detail', { item: nameOf(kind) }))
      return removed.isOk
    },
  }
}
