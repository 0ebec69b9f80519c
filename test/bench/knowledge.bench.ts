/*
 * Builds a knowledge stack through the channels of the knowledge area and times writing, searching
 * and deleting. Requests go straight to the channel registry, without a socket, so the times are
 * those of the area itself. After the writing, a second connection to the same file runs the bare
 * vector query, which sets the limit for the search. The deletions come last, so that the searches
 * still meet the full 100,000 chunks.
 */
import type { RequestArgs, RequestChannel } from '#shared/channels/channels.ts'
import type { BenchRow } from './benchRow.ts'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { createKnowledgeArea } from '#main/knowledge/knowledgeArea.ts'
import { openStore } from '#main/knowledge/storeFile.ts'
import { createChannelRegistry } from '#main/shell/channelRegistry.ts'
import { silentPage } from '#test/desktop/silentPage.ts'

const FILES = 2000
const CHUNKS_EACH = 50
const VECTOR_LENGTH = 384
const WORDS = 'the lighthouse keeper told a story about ferry and harbour while rain fell over stones sand river and mountain'.split(' ')

const stack = { knowledgeStackId: 'bench', workspaceSlug: 'bench' }
/**
 * Passes warnings and errors to the console and drops the rest, which would fill the output and
 * cost time.
 */
const log = { error: console.error, warn: console.warn, info() {}, verbose() {}, debug() {}, silly() {}, log() {} }

const randomVector = () => Float32Array.from({ length: VECTOR_LENGTH }, () => Math.random() - 0.5)
const randomText = () => Array.from({ length: 170 }, () => WORDS[Math.floor(Math.random() * WORDS.length)]).join(' ')

async function measure(work: () => unknown): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

/**
 * Sorts the given array in place and takes the middle: index 5 of 11 times.
 */
const middle = (times: number[]) => times.sort((a, b) => a - b)[times.length >> 1]!

/** A stack of 100,000 chunks: written as a compose does it, searched, and changed. */
export default async function (): Promise<BenchRow[]> {
  const userDataPath = mkdtempSync(join(tmpdir(), 'bench-knowledge-'))
  const channels = createChannelRegistry()
  const area = createKnowledgeArea({ userDataPath, listDatabases: async () => [], host: { showOpenDialog: () => Promise.reject(new Error('No dialogs')) }, createLog: () => log, notifyToWindow: () => {} })
  area.register(channels)
  const page = silentPage()
  // Being async, it turns an error thrown at once by the registry into a rejected promise, like
  // any other failure.
  const call = async <C extends RequestChannel>(channel: C, ...args: RequestArgs<C>): Promise<any> => channels.answer(page, channel, args)

  // The random data is made before the clock starts. A pool of 1,000 is enough: file 0 takes
  // entries 0 to 49, file 1 takes 7 to 56, and over all files each entry is used 100 times.
  const vectors = Array.from({ length: 1000 }, randomVector)
  const texts = Array.from({ length: 1000 }, randomText)
  await call('knowledgeStackV2SqliteVec:createDb', { ...stack, vectorDimensions: VECTOR_LENGTH })
  const written = await measure(async () => {
    for (let file = 0; file < FILES; file++) {
      // The document comes first, because its id is what ties the chunks to the file. The later
      // deletions find them by `itemId`.
      const documentId = await call('knowledgeStackV2SqliteVec:upsertDocument', { ...stack, document: { itemId: `f${file}`, documentType: 'file' } })
      const chunks = Array.from({ length: CHUNKS_EACH }, (_, chunkOrder) => ({ chunkOrder, chunkText: texts[(file * 7 + chunkOrder) % 1000]!, vector: vectors[(file * 7 + chunkOrder) % 1000]! }))
      await call('knowledgeStackV2SqliteVec:batchInsertChunks', { ...stack, documentId, chunks })
    }
  })

  // The folder and the name of the file are the workspace and the stack, which are both `bench`
  // here.
  const db = openStore(join(userDataPath, 'data.ks/dbs/bench/bench.db'), log)
  // The 15 neighbours match the `matchCount` of the search below, so that both look for the same
  // number.
  const bareScan = db.prepare('SELECT rowid, distance FROM knowledgeStackVectors WHERE embedding MATCH ? AND k = 15')
  const searches: number[] = []
  const scans: number[] = []
  const delays = monitorEventLoopDelay({ resolution: 1 })
  let heldUp = 0
  // Measures both in turns, so that a busy moment of the machine slows both.
  for (let round = 0; round < 11; round++) {
    scans.push(await measure(() => bareScan.all(randomVector())))
    // The delay is recorded only during the search. The bare scan is synchronous and blocks the
    // event loop itself, so it would otherwise count as a hold-up by the area.
    delays.reset()
    delays.enable()
    searches.push(await measure(() => call('knowledgeStackV2SqliteVec:search', { ...stack, searchType: 'semantic', queryEmbedding: randomVector(), matchCount: 15 })))
    delays.disable()
    heldUp = Math.max(heldUp, delays.max / 1e6)
  }
  db.close()
  const deletions: number[] = []
  // Eleven different files, so that each deletion finds its 50 chunks still there.
  for (let file = 100; file < 111; file++)
    deletions.push(await measure(() => call('knowledgeStackV2SqliteVec:deleteChunksByItemId', { ...stack, itemId: `f${file}` })))
  await area.stop!()
  rmSync(userDataPath, { recursive: true, force: true })

  // The writing time is scaled from 100,000 chunks to 5,000: 12,000 ms become 600 ms. The search
  // may take one and a half times the bare scan of the same run.
  return [
    { name: 'knowledge: write 5,000 chunks with vectors', value: written / (FILES * CHUNKS_EACH) * 5000, unit: 'ms', limit: 1000 },
    { name: 'knowledge: search 100,000 chunks by meaning', value: middle(searches), unit: 'ms', limit: 1.5 * middle(scans) },
    { name: 'knowledge: others wait for that search', value: heldUp, unit: 'ms', limit: 50 },
    { name: 'knowledge: delete one file of 50 chunks', value: middle(deletions), unit: 'ms', limit: 50 },
  ]
}
