/*
 * Runs the functions for conversations, splits, messages and attachments against a test database,
 * and checks what they return as well as what is read afterwards. Before each test a new database
 * gets the conversation 'c' with the splits 's' and 't', so tests don't depend on each other's
 * rows. Where a column must hold unreadable text, raw SQL writes it, past the JSON encoding of the
 * schema.
 */
import type { WorkspaceDatabase } from '../database/workspaceDatabase.ts'
import { useEventBus } from '@vueuse/core'
import { sql } from 'drizzle-orm'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { DEFAULT_ORPHANAGE_PROJECT_ID } from '../folders.ts'
import { schemaConversationTextProjects, schemaPersonas, schemaPersonaVersions, schemaSettings } from '../schema/schema.ts'
import { removeAttachmentFromMessage, removeAttachmentsFromMessages, removeAttachmentsFromPersonas } from './attachmentReferences.ts'
import { fetchChatSplitsWithMessagesByConversationId, fetchConversationTextWithChatSplits, findChatSplitsUsingAttachment, saveConversationTextChatSplit, updateConversationTextChatSplit } from './chatSplits.ts'
import { createNewConversationText, fetchConversationTextById, unarchiveConversationTexts, updateConversationText } from './conversationTexts.ts'
import { followDeletedWords, forgetOldDeletedWords } from './deletedWords.ts'
import { deleteConversationTextMessages, fetchChatSplitMessages, fetchConversationTextMessageById, saveNewConversationTextMessages, unhideMessagesOfSplit, updateConversationTextMessage, updateConversationTextMessagesByIds } from './messages.ts'
import { clearConversationStreamingFlags } from './streamingFlags.ts'

let db: WorkspaceDatabase
/**
 * A user message in split 's'. `more` is spread last, so it can replace these defaults.
 */
const message = (id: string, more = {}) => ({ id, chatSplitId: 's', role: 'user', ...more })

beforeEach(async () => {
  for (const level of ['debug', 'info', 'log', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockImplementation(() => {})
  db = await openTestWorkspaceDb()
  // The bookmark and the streaming split are there for later tests: the first has to survive
  // merges and cleanup, the second has to go when streaming flags are cleared.
  await createNewConversationText({ id: 'c', title: 'Plans', chatSplitsOrder: ['t', 's'], extras: { isBookmarked: true, streamingChatSplitIds: ['s'] } })
  // Has to follow the conversation, to which the splits refer.
  await saveConversationTextChatSplit([{ id: 's', conversationId: 'c' }, { id: 't', conversationId: 'c' }])
})

describe('conversations', () => {
  it('keep what is stored when an id is taken, also when a column of theirs is unreadable', async () => {
    await saveNewConversationTextMessages([message('m')])
    await db.run(sql`UPDATE conversationTexts SET extras = 'undefined' WHERE id = 'c'`)
    // The repair empties the unreadable extras, and the stored title wins over the new one.
    expect((await createNewConversationText({ id: 'c', title: 'Another' })).unwrap()).toMatchObject({ title: 'Plans', extras: null })
    // Shows that the row was kept and not replaced, since its messages would have gone with it.
    expect(await fetchChatSplitMessages('s')).toHaveLength(1)

    await updateConversationTextChatSplit('s', { agentId: 'stored' })
    // One call mixes a taken id with a free one: 's' comes back as stored, while 'u' is still
    // inserted.
    const saved = (await saveConversationTextChatSplit([{ id: 's', conversationId: 'c', agentId: 'new' }, { id: 'u', conversationId: 'c', agentId: 'new' }])).unwrap()
    expect(saved.map(({ id, agentId }) => [id, agentId])).toEqual([['s', 'stored'], ['u', 'new']])
  })

  it('show all their messages, though a column of one is unreadable', async () => {
    await saveNewConversationTextMessages([message('m'), message('n', { extras: { branchLabel: 'Short' } })])
    // Two kinds of damage: a word that is no JSON at all, and a list that breaks off.
    await db.run(sql`UPDATE conversationTextMessages SET modelInfo = 'undefined', attachments = '[{' WHERE id = 'm'`)
    expect(await fetchChatSplitMessages('s')).toMatchObject([{ id: 'm', modelInfo: null, attachments: null }, { id: 'n', extras: { branchLabel: 'Short' } }])
  })

  it('leave no words in the index of the search for longer than a day', async () => {
    followDeletedWords()
    await saveNewConversationTextMessages([message('m', { content: { text: 'Zurich' } }), message('n', { content: { text: 'Geneva' } })])
    // Looks for the bytes of the word in the raw blocks of the index, because a normal search
    // would no longer find a deleted message even while its words are still stored. The words are
    // asked for in lower case, as the index holds them.
    const knows = async (word: string) => (await db.values<[number]>(sql`SELECT sum(instr(block, CAST(${word} AS BLOB))) FROM search_data`))[0]![0] > 0
    await deleteConversationTextMessages(['m'])
    // The note of the deletion is only moments old, so this call must leave the index alone.
    await forgetOldDeletedWords()
    expect(await knows('zurich')).toBe(true)
    // 25 hours is just past the limit of one day. Only `Date` is faked, so that timers the
    // database may need go on running, and the real clock returns even if the call fails.
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 25 * 60 * 60 * 1000 })
    await forgetOldDeletedWords().finally(() => vi.useRealTimers())
    expect([await knows('zurich'), await knows('geneva')]).toEqual([false, true])
    // The note must be gone as well, or the next call would merge the index again for nothing.
    expect(await db.select().from(schemaSettings)).not.toContainEqual(expect.objectContaining({ key: 'conversation.wordsDeletedAt' }))
  })

  it('lay new extras over the stored ones, and replace the value of a key whole', async () => {
    const announced = vi.fn()
    const stop = useEventBus(BUS_MESSAGES.CONVERSATION_UPDATED).on(announced)
    await updateConversationTextChatSplit('s', { extras: { isDocked: true, activeLineagePath: { a: 1 }, custom: 'kept' } })
    // The merge goes one level deep: `{ b: 2 }` replaces `{ a: 1 }` and is not joined with it,
    // while the keys that aren't mentioned stay.
    const split = await updateConversationTextChatSplit('s', { extras: { activeLineagePath: { b: 2 } } })
    expect(split.unwrap().extras).toEqual({ isDocked: true, activeLineagePath: { b: 2 }, custom: 'kept' })
    expect((await updateConversationText('c', { title: 'New' })).unwrap()).toMatchObject({ title: 'New', extras: { isBookmarked: true } })
    // The second argument is the payload of the event bus, which is undefined because `emit` gets
    // only the event.
    expect(announced).toHaveBeenLastCalledWith(expect.objectContaining({ conversationId: 'c', projectId: null, archivedAt: null }), undefined)
    // The bus outlives the test, so the listener has to be removed.
    stop()

    // The cast gets the entry past the compiler, so that the check at run time is what has to
    // refuse it.
    const entry = { id: 'e', content: '', priority: 'high', status: 'lost' } as never
    expect((await updateConversationTextChatSplit('s', { extras: { agentModePlan: { entries: [entry] } } })).isErr).toBe(true)
  })

  it('keep what several writers add to the extras at the same time', async () => {
    // The writer in the middle brings no extras. It must not write back an older state of them
    // either.
    await Promise.all([
      updateConversationTextChatSplit('s', { extras: { activeLineagePath: { a: 1 } } }),
      updateConversationTextChatSplit('s', { modelInfo: { id: 'm', providerId: 'p' } }),
      updateConversationTextChatSplit('s', { extras: { foldingMarkerMessageId: 'x' } }),
    ])
    // An empty update changes nothing and serves here to read the split.
    expect((await updateConversationTextChatSplit('s', {})).unwrap().extras).toEqual({ activeLineagePath: { a: 1 }, foldingMarkerMessageId: 'x' })
  })

  it('come back in "Misc" when their project is gone', async () => {
    // No project with this id was ever stored, which looks the same as a deleted one.
    await updateConversationText('c', { projectId: 'deleted', archivedAt: '2026-01-01 00:00:00', lastActivityAt: '2026-01-01 00:00:00' })
    // 'none' has no row and is passed over without failing the rest.
    expect((await unarchiveConversationTexts(['c', 'none'])).unwrap()).toMatchObject([{ id: 'c', archivedAt: null, projectId: DEFAULT_ORPHANAGE_PROJECT_ID }])
    expect(await db.select().from(schemaConversationTextProjects)).toMatchObject([{ id: DEFAULT_ORPHANAGE_PROJECT_ID, name: 'Misc' }])
  })

  it('are archived by their last use, to which coming back and old messages with times of another form count', async () => {
    const lastActivity = async () => (await fetchConversationTextById('c')).unwrap()!.lastActivityAt!
    // Saving a message with an old time sets the last activity of its conversation to that time,
    // not to now.
    await saveNewConversationTextMessages([message('m', { updatedAt: '2026-01-01T10:00:00.000Z' })])
    // The form matters because times are compared as text: "T" sorts after a space, so mixed forms
    // of the same day would be put in the wrong order.
    expect(await lastActivity()).toBe('2026-01-01 10:00:00')
    await unarchiveConversationTexts(['c'])
    // Restoring counts as use, so the time is now that of the running clock. Comparing strings
    // works since the year comes first.
    expect(await lastActivity() > '2026-01-02').toBe(true)
  })

  it('come to rest after a reply was cut off', async () => {
    await saveNewConversationTextMessages([message('m', { extras: { isStreaming: true, agentModeGit: { branch: 'x' } } })])
    expect((await clearConversationStreamingFlags('c')).isOk).toBe(true)
    // The list of streaming splits is gone, the bookmark stays.
    expect((await fetchConversationTextById('c')).unwrap()?.extras).toEqual({ isBookmarked: true })
    // `isStreaming` gives way to the status 'aborted', and the other extras of the message are
    // untouched.
    expect((await fetchConversationTextMessageById('m')).unwrap()?.extras).toEqual({ agentModeGit: { branch: 'x' }, status: 'aborted' })
  })

  it('answer soundly for what is not there', async () => {
    // Reading a missing id is a success with undefined, whereas the changes below have to fail.
    expect((await fetchConversationTextById('none')).unwrap()).toBeUndefined()
    expect(await fetchChatSplitsWithMessagesByConversationId('none')).toEqual([])
    // `Promise.all` would reject if one of these threw, so this also checks that failures arrive
    // as results. The last two are an empty list and a message for a split that doesn't exist.
    const failures = await Promise.all([
      fetchConversationTextWithChatSplits('none'),
      updateConversationText('none', { title: 'x' }),
      updateConversationTextChatSplit('none', {}),
      updateConversationTextMessage('none', { extras: { a: 1 } }),
      clearConversationStreamingFlags('none'),
      saveNewConversationTextMessages([]),
      saveNewConversationTextMessages([{ chatSplitId: 'none', role: 'user' }]),
    ])
    expect(failures.map(({ isErr }) => isErr)).toEqual(failures.map(() => true))
  })
})

describe('messages', () => {
  it('keep the order of their branches when all are copied within one second', async () => {
    // All copies share one `createdAt`, so the time can't order them. Each text is its position,
    // which makes a swap visible.
    const copies = Array.from({ length: 450 }, (_, at) => ({ chatSplitId: 's', role: 'assistant', content: [{ type: 'text' as const, text: `${at}` }], createdAt: '2026-01-31 12:00:00' }))
    // Of a whole list, the first message is returned.
    expect((await saveNewConversationTextMessages(copies)).unwrap().content).toEqual(copies[0]!.content)
    expect((await fetchChatSplitMessages('s')).map(({ content }) => content)).toEqual(copies.map(({ content }) => content))
  })

  it('are saved without references to rows that are gone', async () => {
    // A copied message may name rows that no longer exist. These references become null, and the
    // message is saved all the same.
    const saved = await saveNewConversationTextMessages([message('m', { rtdId: 'gone', knowledgeStackChunksId: 'gone' })])
    expect(saved.unwrap()).toMatchObject({ rtdId: null, knowledgeStackChunksId: null })
  })

  it('never become their own parent', async () => {
    await saveNewConversationTextMessages([message('a'), message('b')])
    // 'a' is among the messages to change and is also the new parent: it keeps null, while 'b'
    // gets it.
    await updateConversationTextMessagesByIds(['a', 'b'], { branchParentId: 'a' })
    expect((await fetchChatSplitMessages('s')).map(({ id, branchParentId }) => [id, branchParentId])).toEqual([['a', null], ['b', 'a']])
  })

  it('are shown again without coming back into context', async () => {
    const kinds = [null, 'hidden', 'isolatedContext', 'isolatedContextHidden'] as const
    await saveNewConversationTextMessages(kinds.map((visibility, at) => message(`m${at}`, { visibility })))
    await unhideMessagesOfSplit('s')
    // Only the hidden half of each state is lifted: 'hidden' becomes null, but
    // 'isolatedContextHidden' becomes 'isolatedContext' and so stays out of the context.
    expect((await fetchChatSplitMessages('s')).map(({ visibility }) => visibility)).toEqual([null, null, 'isolatedContext', 'isolatedContext'])
  })
})

it('takes a deleted attachment out of everything that refers to it', async () => {
  // The neighbours differ in `isSelected`, absent and false, to show that they are kept exactly as
  // they were.
  const attachments = [{ id: 'x' }, { id: 'gone', isSelected: true }, { id: 'y', isSelected: false }]
  const rest = [attachments[0], attachments[2]]
  await saveNewConversationTextMessages([message('m', { attachments }), message('n', { attachments }), message('o')])
  // An unreadable list in one message must not stop the removal from the others.
  await db.run(sql`UPDATE conversationTextMessages SET attachments = 'undefined' WHERE id = 'o'`)
  expect(await removeAttachmentFromMessage('m', 'gone')).toMatchObject([{ id: 'm', attachments: rest }])
  // Only 'n' is returned, since 'm' lost the attachment in the step before. 'other' is used
  // nowhere and does no harm.
  expect(await removeAttachmentsFromMessages(['gone', 'other'])).toMatchObject([{ id: 'n', attachments: rest }])

  await updateConversationTextChatSplit('s', { attachments })
  expect(await findChatSplitsUsingAttachment('gone')).toMatchObject([{ id: 's', conversationTitle: 'Plans' }])

  const persona = { name: 'P', systemPrompt: { text: '' }, partialSelectableAttachments: attachments }
  await db.insert(schemaPersonas).values({ id: 'p', ...persona })
  // A version has its own copy of the attachments, so it must be changed along with its persona,
  // though only the persona is returned.
  await db.insert(schemaPersonaVersions).values({ personaId: 'p', versionNumber: 1, ...persona })
  expect(await removeAttachmentsFromPersonas(['gone'])).toMatchObject([{ id: 'p', partialSelectableAttachments: rest }])
  expect(await db.select().from(schemaPersonaVersions)).toMatchObject([{ partialSelectableAttachments: rest }])
})
