/*
 * Tests the writer of replies on two levels. The helpers that match tool calls and name an ending
 * get plain values and need no database. The last test runs a real writer on a test database
 * prepared by openReply, makes the storing of tool calls fail, and moves a fake clock forward to
 * see them stored after all.
 */
import type { MessageExtras } from '#ui/data/schema/messageExtras.ts'
import type { ResponseBag } from '../request/requestContext.ts'
import type { MessageNode } from '../tree/messageNode.ts'
import type { ReplyUpdate } from './replyWriter.ts'
import { sql } from 'drizzle-orm'
import { createPinia, setActivePinia } from 'pinia'
import { expect, it, onTestFinished, vi } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { findConversationTextMessageToolCalls } from '#ui/data/conversations/messageSideRows.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { schemaConversationTextMessages } from '#ui/data/schema/schema.ts'
import { createReplyWriter, endingOf, toolCallRecords } from './replyWriter.ts'

// Uses are matched by name and in order: the second search gets 'Mail' although a read lies
// between. A text part makes no record, and a call without a use keeps its record with an
// undefined toolsetName.
it('stores each call with the use of the same tool that belongs to it', () => {
  const call = (toolCallId: string, toolName: string) => ({ type: 'tool-call' as const, toolCallId, toolName, input: {}, output: toolCallId })
  const used = [{ name: 'search', toolsetName: 'Web', callTimestamp: 1 }, { name: 'read', toolsetName: 'Files', callTimestamp: 2 }, { name: 'search', toolsetName: 'Mail', callTimestamp: 3 }]
  expect(toolCallRecords([call('a', 'search'), { type: 'text', text: 'Hm' }, call('b', 'search'), call('c', 'read'), call('d', 'own')], used)).toMatchObject([
    { toolCallId: 'a', toolsetName: 'Web', callTimestamp: 1, output: 'a' },
    { toolCallId: 'b', toolsetName: 'Mail', callTimestamp: 3 },
    { toolCallId: 'c', toolsetName: 'Files' },
    { toolCallId: 'd', toolUsed: 'own', toolsetName: undefined },
  ])
})

it('says that a reply ended with a call, where an answer would have followed', () => {
  const call = { type: 'tool-call' as const, toolCallId: 'a', toolName: 'search', input: {}, output: 'found' }
  // Both replies have the same finishReason, so only the last part can make the difference: a call
  // gives 'steps', a text after it gives null.
  expect([[call], [call, { type: 'text' as const, text: 'Done' }]].map(parts => endingOf({ finishReason: 'tool-calls' }, parts).endReason)).toEqual(['steps', null])
})

async function openReply(extras: MessageExtras = {}, found: ResponseBag = {}) {
  // The store has to be active and the database open before the writer is created at the end.
  setActivePinia(createPinia())
  await openTestWorkspaceDb()
  const db = getWorkspaceDb()
  // The message names the split 's', for which no row is inserted here; enforced foreign keys
  // could refuse it.
  await db.run(sql`PRAGMA foreign_keys = OFF`)
  await db.insert(schemaConversationTextMessages).values({ id: 'm', role: 'assistant', content: [], chatSplitId: 's' })
  const node = { id: 'm', role: 'assistant', content: [], children: [], extras } as unknown as MessageNode
  return { db, node, writer: createReplyWriter({ chatSplitId: 's', conversationId: 'c', node, found }) }
}

it('stores the calls of a reply once a full disk has room again', async () => {
  const { db, writer } = await openReply()
  // The trigger refuses inserts into the table of tool calls alone, so the message row can still
  // be written.
  await db.run(sql`CREATE TRIGGER isFull BEFORE INSERT ON conversationTextMessageToolCalls BEGIN SELECT RAISE(ABORT, 'disk is full'); END`)
  // The clock is replaced before the writer records anything, so a retry it sets with setTimeout
  // waits for the test. Other timers and dates stay real.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  // Registered at once, so the real clock also returns when an expectation fails.
  onTestFinished(() => void vi.useRealTimers())
  writer.record({ status: 'finishedStreaming', parts: [{ type: 'tool-call', toolCallId: 'a', toolName: 'search', input: {}, output: 'found' }] } as unknown as ReplyUpdate)
  await writer.settled()
  const stored = async () => (await findConversationTextMessageToolCalls('m')).unwrap().length
  // Shows that the first attempt did fail and that settled resolves all the same; without this the
  // final count would prove no retry.
  expect(await stored()).toBe(0)
  await db.run(sql`DROP TRIGGER isFull`)
  await vi.advanceTimersByTimeAsync(10_000)
  // Moving the clock only starts the retry; its database work may take longer, so the count is
  // polled.
  await vi.waitFor(async () => expect(await stored()).toBe(1))
})
