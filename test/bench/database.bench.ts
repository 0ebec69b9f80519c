/*
 * Measures a workspace database at two levels: statements run directly on a connection in this
 * process, and requests that go over the bridge to the storage area. Both work on one file in a
 * temporary folder, where the area opens it by its path. The steps build on each other: the empty
 * database is created, filled, changed, prepared again and searched before the bridge starts. The
 * direct read and the socket echo are measured mainly to set the limit for a query over the
 * bridge.
 */
import type { NativeStatement } from '#shared/channels/workspaceStorage.ts'
import type { BenchRow } from './benchRow.ts'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { DatabaseSync } from 'node:sqlite'
import { WebSocket, WebSocketServer } from 'ws'
import { runStatement } from '#main/storage/statements.ts'
import { createWorkspaceStorageArea } from '#main/storage/workspaceStorageArea.ts'
import { openPage, startBridge } from '#test/desktop/bridgeClient.ts'
import { openTestClient } from '#test/testWorkspaceDb.ts'
import { searchMessages } from '#ui/data/conversations/messageSearch.ts'
import { activateWorkspaceDatabaseClient, prepareWorkspaceDatabase } from '#ui/data/database/workspaceDb.ts'

const CONVERSATIONS = 1250
const MESSAGES_EACH = 40
/**
 * The path as the storage area takes it, relative to the `data` folder. It has to name the same
 * file that the benchmark opens and fills itself.
 */
const D = 'workspaces/bench/vorn.cloud.db'
/** Reads every message, as a search without an index does. */
const SEARCH: NativeStatement = { sql: `SELECT count(*) FROM conversationTextMessages a, conversationTextMessages b WHERE a.id = b.branchParentId AND a.content LIKE '%no such words%'` }
/**
 * Reads one row of a conversation that neither the updates nor the deletions below touch, so that
 * it stays the same throughout.
 */
const READ: NativeStatement = { sql: 'SELECT id, role, content, createdAt FROM conversationTextMessages WHERE chatSplitId = ? ORDER BY createdAt, id LIMIT 1', params: ['s7'], method: 'all' }

/** 50,000 messages, each the answer to the one before. */
function fill(db: DatabaseSync): void {
  const words = 'a reply of ordinary length that the search has to know by its words '.repeat(12)
  const conversation = db.prepare('INSERT INTO conversationTexts (id, title) VALUES (?, ?)')
  const split = db.prepare('INSERT INTO conversationTextChatSplits (id, conversationId) VALUES (?, ?)')
  const message = db.prepare('INSERT INTO conversationTextMessages (id, chatSplitId, branchParentId, role, content) VALUES (?, ?, ?, ?, ?)')
  db.exec('BEGIN')
  for (let at = 0; at < CONVERSATIONS; at++) {
    conversation.run(`c${at}`, `Conversation ${at}`)
    split.run(`s${at}`, `c${at}`)
    // Parents stay within a conversation: `m7-0` has none and `m7-1` points to `m7-0`. The two
    // numbers at the end of the text make each message different.
    for (let depth = 0; depth < MESSAGES_EACH; depth++)
      message.run(`m${at}-${depth}`, `s${at}`, depth > 0 ? `m${at}-${depth - 1}` : null, depth % 2 ? 'assistant' : 'user', JSON.stringify([{ type: 'text', text: `${words}${at} ${depth}` }]))
  }
  db.exec('COMMIT')
}

/** Milliseconds of one round, the middle one of several. */
async function median(rounds: number, work: (round: number) => unknown): Promise<number> {
  const times: number[] = []
  for (let round = 0; round < rounds; round++) {
    const start = performance.now()
    await work(round)
    times.push(performance.now() - start)
  }
  return times.sort((a, b) => a - b)[Math.floor(rounds / 2)]!
}

/** The longest time in milliseconds in which nothing else in this process had its turn. */
async function longestHoldUp(work: () => Promise<unknown>): Promise<number> {
  const delays = monitorEventLoopDelay({ resolution: 1 })
  delays.enable()
  await work()
  delays.disable()
  // The histogram counts in nanoseconds, so 12,000,000 become 12 ms.
  return delays.max / 1e6
}

async function openEcho() {
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0, perMessageDeflate: false })
  server.on('connection', socket => socket.on('message', data => socket.send(data)))
  await once(server, 'listening')
  const socket = new WebSocket(`ws://127.0.0.1:${(server.address() as { port: number }).port}`, { perMessageDeflate: false })
  await once(socket, 'open')
  return {
    // Trips must follow one another. With two under way, the first reply would settle both, as
    // both listeners wait for the next message.
    trip: (message: Uint8Array) => new Promise((resolve) => {
      socket.once('message', resolve)
      socket.send(message)
    }),
    close() {
      socket.terminate()
      server.close()
    },
  }
}

/** Writes and reads in a workspace of 50,000 messages. */
export default async function (): Promise<BenchRow[]> {
  const userDataPath = mkdtempSync(join(tmpdir(), 'bench-database-'))
  const folder = join(userDataPath, 'data/workspaces/bench')
  mkdirSync(folder, { recursive: true })
  const db = new DatabaseSync(join(folder, 'vorn.cloud.db'))
  // With WAL, the area's connection and this one can use the file side by side, and a reader
  // doesn't block the writer. Foreign keys are off in SQLite unless a connection or its driver
  // turns them on, and the deletions below depend on them for the rows that refer to a
  // conversation.
  db.exec('PRAGMA journal_mode = WAL; PRAGMA foreign_keys = ON; PRAGMA synchronous = NORMAL')
  const client = openTestClient(db)
  const start = performance.now()
  await prepareWorkspaceDatabase(client)
  const created = performance.now() - start
  fill(db)

  // Rounds 0 to 100 change `m0-20` to `m300-20`, a different message each time, so no round
  // profits from the one before.
  const update = await median(101, round => runStatement(db, {
    sql: 'UPDATE conversationTextMessages SET content = ? WHERE id = ?',
    params: [JSON.stringify([{ type: 'text', text: `changed ${'words '.repeat(150)}${round}` }]), `m${round * 3}-20`],
    method: 'run',
  }))
  // Takes `c1000` to `c1020`, far from the changed messages and from the conversation with number
  // 7 that is used below.
  const remove = await median(21, round => runStatement(db, { sql: 'DELETE FROM conversationTexts WHERE id = ?', params: [`c${1000 + round}`], method: 'run' }))
  // The tables exist by now, so this times what preparing costs for a database that is already
  // filled.
  const reopen = await median(5, () => prepareWorkspaceDatabase(client))
  activateWorkspaceDatabaseClient(client)
  const find = (text: string) => median(5, () => searchMessages(text, 50))
  // The first text occurs in no message. The second is long and made mostly of words that the
  // filler text holds, so the two load the search in different ways.
  const [findWord, findPassage] = [await find('Fenster'), await find(`${'What the search has to know by its words, '.repeat(10)} and more.`)]

  const bridge = await startBridge()
  const area = createWorkspaceStorageArea({ userDataPath, log: console })
  area.register(bridge.channels)
  const page = await openPage(bridge)
  const echo = await openEcho()
  // Near the size of the answer to `READ`, whose text alone has about 820 characters, so that the
  // echo carries a similar load.
  const message = Buffer.alloc(1000)
  const overBridge: number[] = []
  const bareEcho: number[] = []
  // Measures both in turns, so that a busy moment of the machine slows both.
  for (let round = 0; round < 5; round++) {
    overBridge.push(await median(1001, () => page.request('workspaceStorage:dbQuery', { dbPath: D, ...READ })))
    bareEcho.push(await median(1001, () => echo.trip(message)))
  }
  // Sets the title to itself, so that it is a real write that can be repeated 1,001 times and
  // leaves the data as it was.
  const throughThread = await median(1001, () => page.request('workspaceStorage:dbQuery', { dbPath: D, sql: 'UPDATE conversationTexts SET title = title WHERE id = \'c7\'', method: 'run' }))
  // Watches the event loop of this process, in which the bridge runs, while the slow search is
  // under way. It tells how long other requests would wait, not how long the search takes.
  const heldUp = await longestHoldUp(() => page.request('workspaceStorage:dbQuery', { dbPath: D, ...SEARCH }))
  const direct = await median(1001, () => runStatement(db, READ))
  echo.close()
  page.close()
  // The area stops before the bridge, and both connections are closed before the folder goes,
  // because Windows doesn't delete a file that is still open.
  await area.stop!()
  await bridge.stop()
  db.close()
  rmSync(userDataPath, { recursive: true, force: true })

  // The query's limit is two echoes and the direct read: 0.05 ms and 0.02 ms give (0.1 + 0.02) ×
  // 1000 = 120 µs. Values measured in milliseconds are turned into microseconds in the same way.
  return [
    { name: 'database: create a workspace', value: created, unit: 'ms' },
    { name: 'database: open one of 50,000 messages', value: reopen, unit: 'ms' },
    { name: 'database: look for a word that none of them has', value: findWord, unit: 'ms', limit: 1000 },
    { name: 'database: look for a pasted passage', value: findPassage, unit: 'ms', limit: 1000 },
    { name: 'database: change one message', value: update, unit: 'ms', limit: 5 },
    { name: 'database: delete a conversation of 40 messages', value: remove, unit: 'ms', limit: 50 },
    { name: 'database: query over the bridge', value: Math.min(...overBridge) * 1000, unit: 'µs', limit: (2 * Math.min(...bareEcho) + direct) * 1000 },
    { name: 'database: change over the bridge', value: throughThread * 1000, unit: 'µs' },
    { name: 'database: others wait for a search', value: heldUp, unit: 'ms', limit: 50 },
  ]
}
