/*
 * Runs the branch lookup against a test database that holds one agent conversation with two
 * splits, only one of which has a folder. Messages carry their git state in extras, and their
 * order in a call of save decides which is newest.
 */
import type { WorkspaceDatabase } from '#ui/data/database/workspaceDatabase.ts'
import { beforeEach, expect, it } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { schemaConversationTextChatSplits, schemaConversationTextMessages, schemaConversationTexts } from '#ui/data/schema/schema.ts'
import { findAgentModeSessionsOnGitBranch } from './agentSessionsOnBranch.ts'

let db: WorkspaceDatabase

/** Each message a second after the one before. */
async function save(splitId: string, ...messages: [id: string, extras: Record<string, unknown>][]) {
  // Padding keeps the times sortable as text, as "09" comes before "10". Counting restarts with
  // each call, so messages 1 and 4 share second 00.
  await db.insert(schemaConversationTextMessages).values(messages.map(([id, extras], at) => (
    { id, extras, chatSplitId: splitId, role: 'user', createdAt: `2026-01-01 00:00:${String(at).padStart(2, '0')}.000` })))
}

beforeEach(async () => {
  db = await openTestWorkspaceDb()
  await db.insert(schemaConversationTexts).values({ id: 'c', title: 'Refactoring', type: 'agentMode' })
  await db.insert(schemaConversationTextChatSplits).values([{ id: 's', conversationId: 'c', workspacePath: '/code' }, { id: 't', conversationId: 'c' }])
})

it('finds the agent sessions of a git branch, each by its newest message', async () => {
  const on = (branch: string) => ({ agentModeGit: { gitRoot: '/code', branch, commitSha: 'abc' } })
  // Message 3 is newer but on another branch, so message 2 must stand for this split.
  await save('s', ['1', on('main')], ['2', on('main')], ['3', on('other')])
  await save('t', ['4', on('main')])
  const sessions = await findAgentModeSessionsOnGitBranch({ gitRootPath: ' /code ', branch: 'main' })
  // Newest first: message 2 is from second 01, message 4 from second 00.
  expect(sessions.map(({ chatSplitId, messageId, workspacePath }) => [chatSplitId, messageId, workspacePath])).toEqual([['s', '2', '/code'], ['t', '4', null]])
  expect(await findAgentModeSessionsOnGitBranch({ gitRootPath: '/code', branch: ' ' })).toEqual([])
})
