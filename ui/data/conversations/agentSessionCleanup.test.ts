/*
 * Checks that queued agent sessions are ended through the room's `endAgentSession` answer, which
 * is replaced here by one that records each id in `ended`.
 */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { Result } from '#ui/core/result.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { createConversationTextProject, deleteProjectSubtree } from '../projects/projectRows.ts'
import { flushAgentSessionCleanup, queueAgentSessionCleanup } from './agentSessionCleanup.ts'
import { saveConversationTextChatSplit } from './chatSplits.ts'
import { createNewConversationText, deleteConversationTexts } from './conversationTexts.ts'

const ended: string[] = []
let whileEnding = (_: string) => {}

beforeEach(async () => {
  vi.spyOn(console, 'info').mockImplementation(() => {})
  setActivePinia(createPinia())
  await openTestWorkspaceDb()
  // Emptied in place, because the recording answer and the tests share this one array.
  ended.length = 0
  const endAgentSession = async (id: string) => {
    ended.push(id)
    whileEnding(id)
  }
  onTestFinished(openRoomForTest({ answers: { endAgentSession } }))
})

it('ends a session that is queued while others are being ended', async () => {
  // The hook stays set for later tests but reacts only to the id `first`.
  whileEnding = id => void (id === 'first' && queueAgentSessionCleanup('second'))
  queueAgentSessionCleanup('first')
  await flushAgentSessionCleanup()
  // The first flush works on the ids it found at its start, so `second` has to survive in the
  // queue until this one.
  await flushAgentSessionCleanup()
  expect(ended).toEqual(['first', 'second'])
})

it('ends the sessions of deleted conversations and projects', async () => {
  await Result.orThrow(createConversationTextProject({ id: 'p', name: 'P' }))
  for (const [id, projectId] of [['alone', null], ['below', 'p'], ['kept', null]] as const) {
    await Result.orThrow(createNewConversationText({ id, title: id, projectId }))
    await Result.orThrow(saveConversationTextChatSplit([{ id, conversationId: id, agentSessionId: `session ${id}` }]))
  }
  await deleteConversationTexts(['alone'])
  await deleteProjectSubtree('p')
  // Polls, since the sessions may be ended after the deletions have returned. The session of
  // `kept` must not appear.
  await vi.waitFor(() => expect(ended).toEqual(['session alone', 'session below']))
})
