import type { BookmarkedEntityRow } from '#ui/data/schema/schema.ts'
import type { BookmarkKind, NewBookmark } from './bookmarks.ts'
import { defineStore } from 'pinia'
import { ref } from 'vue'
import { deleteBookmarks, fetchBookmarks, fetchBookmarksByEntityIds, insertBookmarks, updateBookmark } from './bookmarks.ts'

/** The user's bookmarks, a list for each kind of thing. */
export const useBookmarkedEntitiesStore = defineStore('bookmarkedEntitiesStore', () => {
  const lists = {
    conversation: ref<BookmarkedEntityRow[]>([]),
    conversationTextChatSplit: ref<BookmarkedEntityRow[]>([]),
    conversationTextMessage: ref<BookmarkedEntityRow[]>([]),
  }
  const hasLoadedBookmarkedMessages = ref(false)

  async function load(entity: BookmarkKind): Promise<void> {
    const rows = await fetchBookmarks(entity)
    if (rows.isOk)
      lists[entity].value = rows.value
  }

  return {
    bookmarkedChats: lists.conversationTextChatSplit,
    bookmarkedMessages: lists.conversationTextMessage,
    bookmarkedConversations: lists.conversation,
    hasLoadedBookmarkedMessages,
    loadBookmarkedChats: () => load('conversationTextChatSplit'),
    loadBookmarkedConversations: () => load('conversation'),
    async loadBookmarkedMessages() {
      await load('conversationTextMessage')
      hasLoadedBookmarkedMessages.value = true
    },
    async saveBookmarkedEntities(entity: BookmarkKind, rows: NewBookmark[]) {
      const saved = await insertBookmarks(rows)
      if (saved.isOk)
        lists[entity].value = [...lists[entity].value, ...saved.value]
      return saved
    },
    async updateBookmarkedEntity(entity: BookmarkKind, entityId: string, values: Partial<NewBookmark>) {
      const updated = await updateBookmark(entity, entityId, values)
      if (updated.isOk)
        lists[entity].value = lists[entity].value.map(row => updated.value.find(({ id }) => id === row.id) ?? row)
      return updated.map(([row]) => row!)
    },
    async deleteBookmarkedEntityByEntityIds(entity: BookmarkKind, entityIds: string[]) {
      const deleted = await deleteBookmarks(entity, entityIds)
      if (deleted.isOk)
        lists[entity].value = lists[entity].value.filter(row => !deleted.value.some(({ id }) => id === row.id))
      return deleted
    },
    async fetchOneBookmarkedEntityByEntityAndEntityId(entity: BookmarkKind, entityId: string) {
      return (await fetchBookmarksByEntityIds(entity, [entityId])).map(([row]) => row)
    },
    fetchBookmarkedEntitiesByEntityAndEntityIds: fetchBookmarksByEntityIds,
  }
})
