/*
 * Checks how agent sessions are found by git branch, how message content is split and flattened,
 * and which question a search falls back on. A test workspace database is opened before each test
 * and filled with one conversation of two splits, to which `save` adds messages. Only the branch
 * lookup reads those rows. The other tests hand plain values to functions and compare what comes
 * back, so their tables of cases can grow without touching the stored data.
 */
import type { WorkspaceDatabase } from '../database/workspaceDatabase.ts'
import { beforeEach, describe, expect, it } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { schemaConversationTextChatSplits, schemaConversationTextMessages, schemaConversationTexts } from '../schema/schema.ts'
import { findAgentModeSessionsOnGitBranch } from './agentSessionsOnBranch.ts'
import { buildCrewContinuationPrompt, resolveEffectiveUserQuery } from './effectiveUserQuery.ts'
import { buildMessagePartsFromText, flattenMessageContentToText } from './messageContent.ts'

let db: WorkspaceDatabase

/** Messages as [id, parent], each a second after the one before. */
async function save(splitId: string, ...messages: [id: string, parent: string | null, extras?: Record<string, unknown>][]) {
  // The position in the call becomes the seconds, padded to two digits so that the times also sort
  // correctly as text: the third message gets 00:00:02.000. Counting restarts with every call, so
  // the first messages of two splits share a time.
  await db.insert(schemaConversationTextMessages).values(messages.map(([id, branchParentId, extras], at) => (
    { id, branchParentId, extras, chatSplitId: splitId, role: 'user', createdAt: `2026-01-01 00:00:${String(at).padStart(2, '0')}.000` })))
}

beforeEach(async () => {
  db = await openTestWorkspaceDb()
  await db.insert(schemaConversationTexts).values({ id: 'c', title: 'Refactoring', type: 'agentMode' })
  // Split `t` has no workspace path on purpose: the lookup has to report null for it.
  await db.insert(schemaConversationTextChatSplits).values([{ id: 's', conversationId: 'c', workspacePath: '/code' }, { id: 't', conversationId: 'c' }])
})

it('finds the agent sessions of a git branch, each by its newest message', async () => {
  const on = (branch: string) => ({ agentModeGit: { gitRoot: '/code', branch, commitSha: 'abc' } })
  // Message 3 is the newest of split `s` but lies on another branch, so the session must be
  // reported by message 2.
  await save('s', ['1', null, on('main')], ['2', null, on('main')], ['3', null, on('other')])
  await save('t', ['4', null, on('main')])
  const sessions = await findAgentModeSessionsOnGitBranch({ gitRootPath: ' /code ', branch: 'main' })
  expect(sessions.map(({ chatSplitId, messageId, workspacePath }) => [chatSplitId, messageId, workspacePath])).toEqual([['s', '2', '/code'], ['t', '4', null]])
  expect(await findAgentModeSessionsOnGitBranch({ gitRootPath: '/code', branch: ' ' })).toEqual([])
})

describe('the content of a message', () => {
  it('is taken apart when it is of the older form', () => {
    // Reasoning details come before the reasoning found in think tags, and a detail of unknown
    // type is dropped.
    expect(buildMessagePartsFromText({ text: '<think>hm</think>Yes', reasoningDetails: [{ type: 'text', text: 'a', signature: 'sig' }, { type: 'unknown' }] })).toEqual([
      { type: 'reasoning', text: 'a', providerOptions: { anthropic: { signature: 'sig' } } },
      { type: 'reasoning', text: 'hm' },
      { type: 'text', text: 'Yes' },
    ])
    expect(buildMessagePartsFromText({ text: ' ' })).toEqual([])
  })

  // The first case also covers a null entry, which is skipped, and surrounding spaces, which are
  // trimmed.
  it.each([
    ['text', [{ type: 'text', text: ' a ' }, null, { type: 'reasoning', text: 'b' }], 'a\nb'],
    ['a file without a name', [{ type: 'file' }], '[File: attachment]'],
    ['a picture', [{ type: 'image', mediaType: 'image/png' }, { type: 'image' }], '[Image: image/png]\n[Image]'],
    ['tools', [{ type: 'tool-call', toolName: 'search' }, { type: 'tool-result', output: { hits: 2 } }], '[Tool call: search]\n[Tool result: tool] {"hits":2}'],
    ['the older form', { text: 'plain' }, 'plain'],
    ['nothing', null, ''],
  ])('reads as plain text: %s', (_, content, text) => {
    expect(flattenMessageContentToText(content as never)).toBe(text)
  })
})

describe('the question that a search answers', () => {
  const user = (text: string, extras: Record<string, unknown> = {}) => ({ role: 'user', content: { text }, extras })
  // Built by the real function, so the test follows any change to the wording that the resolver
  // must recognise.
  const continuation = buildCrewContinuationPrompt('Ada')

  it.each([
    ['what the user asks now', [user('first'), user('second')], 'other', 'other', false],
    ['the last visible question when nothing is asked', [user('first'), user('hidden', { hiddenFromCrewContext: true })], undefined, 'first', false],
    ['never the prompt of a crew to itself', [user('first'), user(continuation, { hiddenFromCrewContext: true })], continuation, 'first', true],
    ['nothing in an empty chat', [], undefined, '', false],
  ])('is %s', (_, lineageMessageNodes, requestedQuery, effectiveQuery, didSanitizeRequestedQuery) => {
    expect(resolveEffectiveUserQuery({ lineageMessageNodes, requestedQuery })).toMatchObject({ effectiveQuery, didSanitizeRequestedQuery })
  })
})
