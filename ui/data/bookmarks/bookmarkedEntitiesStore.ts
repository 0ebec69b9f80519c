/*
 * Holds reactive copies of the stored bookmarks and changes them only after the database has
 * answered. Loading replaces a list, saving appends the rows that were written, and deleting takes
 * out those that were removed. After a failure the lists stay as they were; saving and deleting
 * hand the Result to the caller, while loading drops it.
 */
import type { BookmarkedEntityRow } from '../schema/schema.ts'
import type { BookmarkKind, NewBookmark } from './bookmarks.ts'
import { defineStore } from 'pinia'
import { ref } from 'vue'
import { deleteBookmarks, fetchBookmarks, insertBookmarks } from './bookmarks.ts'

/** The user's bookmarks, a list for each kind of thing. */
export const useBookmarkedEntitiesStore = defineStore('bookmarkedEntitiesStore', () => {
  const lists = {
    conversation: ref<BookmarkedEntityRow[]>([]),
    conversationTextChatSplit: ref<BookmarkedEntityRow[]>([]),
    conversationTextMessage: ref<BookmarkedEntityRow[]>([]),
  }

  async function load(entity: BookmarkKind): Promise<void> {
    const rows = await fetchBookmarks(entity)
    if (rows.isOk)
      lists[entity].value = rows.value
  }

  return {
    bookmarkedChats: lists.conversationTextChatSplit,
    bookmarkedMessages: lists.conversationTextMessage,
    bookmarkedConversations: lists.conversation,
    loadBookmarkedChats: () => load('conversationTextChatSplit'),
    loadBookmarkedConversations: () => load('conversation'),
    loadBookmarkedMessages: () => load('conversationTextMessage'),
    async saveBookmarkedEntities(entity: BookmarkKind, rows: NewBookmark[]) {
      // The rows go into the list of the given kind without a look at their own entity, so both
      // must agree.
      const saved = await insertBookmarks(rows)
      if (saved.isOk)
        lists[entity].value = [...lists[entity].value, ...saved.value]
      return saved
    },
    async deleteBookmarkedEntityByEntityIds(entity: BookmarkKind, entityIds: string[]) {
      const deleted = await deleteBookmarks(entity, entityIds)
      // Compares row ids, not entity ids, so exactly the rows that the database reported leave the
      // list.
      if (deleted.isOk)
        lists[entity].value = lists[entity].value.filter(row => !deleted.value.some(({ id }) => id === row.id))
      return deleted
    },
  }
})
