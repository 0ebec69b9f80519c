/*
 * Runs one test of the session lists with a faked agent, lock check and database exchange. The
 * agent reports three sessions: one belongs to a chat in the open workspace, one to a chat in the
 * protected workspace, and only the third may be listed. The fake exchange notes each slug it is
 * asked for, so the test also shows which databases were touched.
 */
import type { WorkspaceDatabase } from '#ui/data/database/workspaceDatabase.ts'
import { createPinia, setActivePinia } from 'pinia'
import { expect, it, vi } from 'vitest'
import { openTestClient, openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { getWorkspaceDb, prepareWorkspaceDatabase } from '#ui/data/database/workspaceDb.ts'
import { schemaConversationTexts as conversations, schemaConversationTextChatSplits as splits } from '#ui/data/schema/schema.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { createSessionLists } from './sessionLists.ts'

const opened: string[] = []
/**
 * The fakes read this only when they are called, so it is enough that the test fills it before it
 * lists sessions.
 */
let vault: WorkspaceDatabase
vi.mock('./requestAgents.ts', () => ({ requestAgents: async () => ({ sessions: ['here', 'secret', 'other'].map(sessionId => ({ sessionId })), nextCursor: null }) }))
vi.mock('#ui/data/lock/lockRecord.ts', async original => ({
  ...await original<object>(),
  async isWorkspaceProtected(slug: string) {
    // A failing check for one workspace must not make the whole listing fail.
    if (slug === 'away')
      throw new Error('The disk is away')
    return slug === 'vault'
  },
}))
vi.mock('#ui/data/exchange/withWorkspaceDatabase.ts', () => ({
  withWorkspaceDatabase({ slug }: { slug: string }, work: (db: WorkspaceDatabase) => unknown) {
    opened.push(slug)
    return work(vault)
  },
}))

/**
 * The fixed id suffices because each database gets just one chat.
 */
async function addChat(db: WorkspaceDatabase, agentSessionId: string): Promise<void> {
  await db.insert(conversations).values({ id: 'c', title: 'Chat' })
  await db.insert(splits).values({ conversationId: 'c', agentSessionId })
}

it('offers no session of a workspace with a passphrase in another one, and opens no other database', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  setActivePinia(createPinia())
  await openTestWorkspaceDb()
  const client = openTestClient()
  await prepareWorkspaceDatabase(client)
  vault = client.getDatabase()
  await addChat(getWorkspaceDb(), 'here')
  await addChat(vault, 'secret')
  const store = useWorkspacesStore()
  await store.ensureLoaded()
  store.workspaces.push(...['vault', 'plain', 'away'].map(slug => ({ ...store.workspaces[0]!, id: slug, slug, isActive: false })))

  const { lists, listSessions } = createSessionLists()
  await listSessions({ agentId: 'claude', cwd: '' })
  expect(lists.claude!.sessions.map(({ sessionId }) => sessionId)).toEqual(['other'])
  // "plain" is skipped as unprotected, and "away" fails its check before its database is asked
  // for.
  expect(opened).toEqual(['vault'])
})
