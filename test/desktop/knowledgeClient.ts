/*
 * Runs the knowledge area and the workspace storage inside the test process and calls them as a
 * page would, through the channel registry. Packed answers are unpacked before the caller gets
 * them, and events for the page and for its window gather in one list in the order they were sent.
 * Both areas are stopped when the test ends. A store is filled in a fixed order: database,
 * document, chunks, vectors, because chunks need the document's id and vectors name their chunks.
 */
import type { EventChannel, Events, RequestAnswer, RequestArgs, RequestChannel } from '#shared/channels/channels.ts'
import type { KnowledgeStoreRequests } from '#shared/channels/knowledgeStore.ts'
import { mkdtempSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import { createKnowledgeArea } from '#main/knowledge/knowledgeArea.ts'
import { createChannelRegistry } from '#main/shell/channelRegistry.ts'
import { createWorkspaceStorageArea } from '#main/storage/workspaceStorageArea.ts'
import { PackedValue, unpackValue } from '#shared/bridgeFrames.ts'

/**
 * Removes the common prefix from the channel names. The whole union is tested at once, so a single
 * request without that prefix would turn the type into never.
 */
type StoreOperation = keyof KnowledgeStoreRequests extends `knowledgeStackV2SqliteVec:${infer Operation}` ? Operation : never

/** The knowledge stacks' services as one page sees them, with the workspaces beside them. */
export function openKnowledge({ userDataPath = mkdtempSync(join(homedir(), 'knowledge-')) } = {}) {
  const channels = createChannelRegistry()
  const events: [channel: string, payload: any][] = []
  const log = { error: vi.fn(), warn: vi.fn(), info: vi.fn(), verbose: vi.fn(), debug: vi.fn(), silly: vi.fn(), log: vi.fn() }
  const send = <C extends EventChannel>(channel: C, payload: Events[C]) => void events.push([channel, payload])
  // The two areas need each other. The function delays reading area until it exists; calling it
  // before the next line has run would throw.
  const storage = createWorkspaceStorageArea({ userDataPath, log, areas: () => [area] })
  const area = createKnowledgeArea({ userDataPath, listDatabases: storage.listDatabases, host: { showOpenDialog: async () => ({ canceled: true, filePaths: [] }) }, createLog: () => log, notifyToWindow: send })
  area.register(channels)
  storage.register(channels)
  const leaving = new AbortController()
  // drained resolves at once, so this page never holds a sender back. The gone signal is what
  // leave() fires.
  const page = { send, drained: async () => {}, gone: leaving.signal }
  const stop = async () => {
    await Promise.all([area.stop!(), storage.stop!()])
  }
  let hasEnded = false
  onTestFinished(() => {
    // Set before stopping, so that calls which fail because of the stop are already covered by the
    // check in call().
    hasEnded = true
    return stop()
  })

  async function call<C extends RequestChannel>(channel: C, ...args: RequestArgs<C>): Promise<RequestAnswer<C>> {
    try {
      const answer = await channels.answer(page, channel, args)
      return (answer instanceof PackedValue ? unpackValue(answer.bytes) : answer) as RequestAnswer<C>
    }
    catch (error) {
      // Calls that a page still makes when its test has ended get no answer.
      if (hasEnded)
        return new Promise(() => {})
      throw error
    }
  }

  return {
    userDataPath,
    log,
    events,
    channels,
    page,
    stop,
    leave: () => leaving.abort(),
    call,
    /** An operation on the store of stack "s" in workspace "w", unless it names others. */
    store: <O extends StoreOperation>(operation: O, request: Omit<Parameters<KnowledgeStoreRequests[`knowledgeStackV2SqliteVec:${O}`]>[0], 'knowledgeStackId' | 'workspaceSlug'> & { knowledgeStackId?: string, workspaceSlug?: string }) =>
      call(`knowledgeStackV2SqliteVec:${operation}` as RequestChannel, { knowledgeStackId: 's', workspaceSlug: 'w', ...request } as never) as Promise<RequestAnswer<`knowledgeStackV2SqliteVec:${O}`>>,
    /** The payloads of one channel's events so far. */
    eventsOf: <C extends EventChannel>(name: C) => events.filter(([channel]) => channel === name).map(([, payload]) => payload as Events[C]),
  }
}

export type Knowledge = ReturnType<typeof openKnowledge>

/** Composes one item, a chunk for each text, which is a page of its own unless all lie on one. Its vectors have two numbers. */
export async function compose({ store }: Pick<Knowledge, 'store'>, itemId: string, texts: [text: string, vector: [number, number]][], { stack = 's', workspaceSlug = 'w', metadata = {} as Record<string, unknown>, isOnePage = false } = {}) {
  const place = { knowledgeStackId: stack, workspaceSlug }
  // Runs for each item, so it must accept a stack that already has a store, as when a test
  // composes a second item.
  await store('createDb', { ...place, vectorDimensions: 2 })
  const documentId = await store('upsertDocument', { ...place, document: { itemId, documentType: 'file', documentMetadata: metadata } })
  // Ids come from the position: two texts of item "a" become "a-0" on page 1 and "a-1" on page 2.
  // The vectors below rely on the same ids.
  await store('batchInsertChunks', { ...place, documentId, chunks: texts.map(([chunkText], chunkOrder) => ({ id: `${itemId}-${chunkOrder}`, chunkText, chunkOrder, metadata: { pageNumber: isOnePage ? 1 : chunkOrder + 1 } })) })
  await store('batchInsertVectors', { ...place, vectors: texts.map(([, vector], index) => ({ chunkId: `${itemId}-${index}`, vector: Float32Array.from(vector) })) })
  return documentId
}
