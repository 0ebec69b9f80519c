/*
 * Runs `storeForReply` against a test database whose updates are made to fail, and checks the
 * toast, the retries and the final content.
 */
import { eq, sql } from 'drizzle-orm'
import { expect, it, onTestFinished, vi } from 'vitest'
import { ref } from 'vue'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { provideToasts } from '#ui/core/notices/toast.ts'
import { finishOpenWork } from '#ui/core/page/onBeforeQuit.ts'
import { updateConversationTextMessage } from '#ui/data/conversations/messages.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { schemaConversationTextMessages } from '#ui/data/schema/schema.ts'
import { storeForReply } from './storeForReply.ts'

it('tells of a reply that a full disk did not take, and stores it once there is room', async () => {
  for (const level of ['debug', 'info', 'error'] as const)
    vi.spyOn(console, level).mockImplementation(() => {})
  const toasts = ref<{ description?: string }[]>([])
  provideToasts({ toasts } as never)
  await openTestWorkspaceDb()
  const db = getWorkspaceDb()
  // Lets the message name a split 's' that has no row.
  await db.run(sql`PRAGMA foreign_keys = OFF`)
  await db.insert(schemaConversationTextMessages).values({ id: 'm', role: 'assistant', content: [], chatSplitId: 's' })
  // Only updates fail, so the message can still be read.
  await db.run(sql`CREATE TRIGGER isFull BEFORE UPDATE ON conversationTextMessages BEGIN SELECT RAISE(ABORT, 'disk is full'); END`)
  const stored = async () => (await db.select().from(schemaConversationTextMessages).where(eq(schemaConversationTextMessages.id, 'm')))[0]!.content

  // Fakes nothing but `setTimeout`, which drives the retries.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const content = [{ type: 'text' as const, text: 'All of it' }]
  // No row has the id 'deleted', so that call ends without a toast or a retry. Hence the single
  // toast below.
  for (const id of ['m', 'deleted'])
    await storeForReply(id, () => updateConversationTextMessage(id, { content }))
  await finishOpenWork()
  await vi.advanceTimersByTimeAsync(10_000)
  expect(toasts.value).toMatchObject([{ description: expect.stringContaining('disk is full') }])
  expect(await stored()).toEqual([])

  await db.run(sql`DROP TRIGGER isFull`)
  // The retry at 10 s failed and set another for about 20 s. Advancing to 30 s leaves room for a
  // timer that was set late.
  await vi.advanceTimersByTimeAsync(20_000)
  expect(await stored()).toEqual(content)
})
