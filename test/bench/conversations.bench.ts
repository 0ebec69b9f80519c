/*
 * Opens a conversation of 5,000 messages through the page's data functions, on an SQLite database
 * in memory. A small backend passes their statements straight to the database and counts them, so
 * that one row doesn't depend on the speed of the machine. The order matters: preparing the client
 * makes the tables that the filling needs, and the data functions, which are given no client, need
 * it activated first.
 */
import type { DatabaseBackend } from '#ui/data/database/databaseBackend.ts'
import type { BenchRow } from './benchRow.ts'
import { DatabaseSync } from 'node:sqlite'
import { runBatch, runStatement } from '#main/storage/statements.ts'
import { Result } from '#ui/core/result.ts'
import { fetchConversationTextWithChatSplits, findConversationTextChatSplitWithMessagesById } from '#ui/data/conversations/chatSplits.ts'
import { WorkspaceDatabaseClient } from '#ui/data/database/workspaceDatabaseClient.ts'
import { activateWorkspaceDatabaseClient, prepareWorkspaceDatabase } from '#ui/data/database/workspaceDb.ts'

/** One split whose messages each answer the one before. */
function fill(db: DatabaseSync, split: string, count: number): void {
  const content = JSON.stringify([{ type: 'text', text: 'a reply of ordinary length that the search has to know by its words '.repeat(12) }])
  db.prepare('INSERT INTO conversationTexts (id, title) VALUES (?, ?)').run(split, split)
  db.prepare('INSERT INTO conversationTextChatSplits (id, conversationId) VALUES (?, ?)').run(split, split)
  const message = db.prepare('INSERT INTO conversationTextMessages (id, chatSplitId, branchParentId, role, content) VALUES (?, ?, ?, ?, ?)')
  // One transaction for all the rows spares a commit for each insert. The first message has no
  // parent; after that `open-1` points to `open-0`, and so on, which gives a single branch as deep
  // as the count.
  db.exec('BEGIN')
  for (let at = 0; at < count; at++)
    message.run(`${split}-${at}`, split, at > 0 ? `${split}-${at - 1}` : null, at % 2 ? 'assistant' : 'user', content)
  db.exec('COMMIT')
}

async function median(work: () => Promise<unknown>): Promise<number> {
  const times: number[] = []
  for (let round = 0; round < 7; round++) {
    const start = performance.now()
    await work()
    times.push(performance.now() - start)
  }
  // Of seven sorted times the one at index 3 is the middle, so up to three slow rounds don't move
  // the result.
  return times.sort((a, b) => a - b)[3]!
}

/** Reading long conversations through the data functions of the page. */
export default async function (): Promise<BenchRow[]> {
  const db = new DatabaseSync(':memory:')
  let statements = 0
  const backend: Partial<DatabaseBackend> = {
    async query(statement) {
      statements++
      return runStatement(db, statement)
    },
    async batch(all) {
      // A batch counts as the statements in it, so that batching can't hide them from the limit.
      statements += all.length
      return runBatch(db, all)
    },
  }
  const client = new WorkspaceDatabaseClient('bench/conversations.db', { openBackend: () => backend as DatabaseBackend })
  await prepareWorkspaceDatabase(client)
  activateWorkspaceDatabaseClient(client)
  fill(db, 'open', 5000)

  const open = async () => {
    const conversation = (await fetchConversationTextWithChatSplits('open')).unwrap()
    for (const { id } of conversation.chatSplits)
      await Result.orThrow(findConversationTextChatSplitWithMessagesById(id))
  }
  // Preparing the database has already counted statements, so the counter starts anew. Its value
  // is kept before the timed rounds below, which go on counting.
  statements = 0
  await open()
  const statementsToOpen = statements

  return [
    { name: 'open a split of 5,000 messages: statements', value: statementsToOpen, unit: '', limit: 10 },
    { name: 'open a split of 5,000 messages', value: await median(open), unit: 'ms' },
  ]
}
