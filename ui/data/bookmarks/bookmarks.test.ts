/*
 * Runs the bookmark store against a test workspace database, so the store's lists and the queries
 * below it are checked together. The tests cover saving and deleting, renamed conversations and a
 * failed load.
 */
import { sql } from 'drizzle-orm'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { useBookmarkedEntitiesStore } from './bookmarkedEntitiesStore.ts'

beforeEach(async () => {
  // Several cases fail on purpose; this keeps console errors out of the test output.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await openTestWorkspaceDb()
  // A new Pinia for each test, so no list carries over from the one before.
  setActivePinia(createPinia())
})

it('keeps a list of bookmarks for each kind, in step with the database', async () => {
  const store = useBookmarkedEntitiesStore()
  const bookmark = (entityId: string) => ({ entity: 'conversation', entityId, content: entityId })
  // Nothing forbids a second bookmark for the same entity: 'a' is stored twice.
  await store.saveBookmarkedEntities('conversation', [bookmark('a'), bookmark('a'), bookmark('b')])
  // Both rows of 'a' go. The unknown id does no harm as long as something was deleted; alone, it
  // makes the next call fail.
  expect((await store.deleteBookmarkedEntityByEntityIds('conversation', ['a', 'none'])).unwrap()).toHaveLength(2)
  expect((await store.deleteBookmarkedEntityByEntityIds('conversation', ['none'])).isErr).toBe(true)
  expect((await store.saveBookmarkedEntities('conversation', [])).isErr).toBe(true)

  // Takes the array as it is now, not a live reference, so the last line compares the list kept in
  // memory with the one loaded afresh.
  const { bookmarkedConversations } = store
  expect(bookmarkedConversations).toMatchObject([{ entityId: 'b', content: 'b' }])
  await store.loadBookmarkedConversations()
  expect(store.bookmarkedConversations).toEqual(bookmarkedConversations)
})

it('names things after what their conversation is called now', async () => {
  const store = useBookmarkedEntitiesStore()
  // In a replacement string '$&' would stand for the matched text, so this title shows that it is
  // inserted literally.
  await getWorkspaceDb().run(sql`INSERT INTO conversationTexts (id, title) VALUES ('c', 'New $& name')`)
  const place = { conversationId: 'c', conversationTitle: 'Old' }
  // 'gone' has no conversation, so it must keep its stored content.
  await store.saveBookmarkedEntities('conversation', [{ entity: 'conversation', entityId: 'c', content: 'Old' }, { entity: 'conversation', entityId: 'gone', content: 'Gone' }])
  await store.saveBookmarkedEntities('conversationTextChatSplit', [{ entity: 'conversationTextChatSplit', entityId: 's', content: 'Split #2 Old', extras: place }])
  await store.saveBookmarkedEntities('conversationTextMessage', [{ entity: 'conversationTextMessage', entityId: 'm', content: 'Old text', extras: place }])
  // Saving puts the rows into the lists as stored; the present titles come only with loading.
  await Promise.all([store.loadBookmarkedConversations(), store.loadBookmarkedChats(), store.loadBookmarkedMessages()])
  expect(store.bookmarkedConversations.map(({ content }) => content)).toEqual(['New $& name', 'Gone'])
  expect(store.bookmarkedChats[0]!.content).toBe('Split #2 New $& name')
  // The message contains 'Old' as well, but its text is the user's content and stays; only the
  // title in extras changes.
  expect(store.bookmarkedMessages[0]).toMatchObject({ content: 'Old text', extras: { conversationTitle: 'New $& name' } })
})

it('keeps the list it has when loading fails', async () => {
  const store = useBookmarkedEntitiesStore()
  await store.saveBookmarkedEntities('conversationTextMessage', [{ entity: 'conversationTextMessage', entityId: 'm', content: 'text' }])
  // Without the table the next query fails, and the row saved before must survive in the list.
  await getWorkspaceDb().run(sql`DROP TABLE bookmarkedEntites`)
  await store.loadBookmarkedMessages()
  expect(store.bookmarkedMessages).toHaveLength(1)
})
