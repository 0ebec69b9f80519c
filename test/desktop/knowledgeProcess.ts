/*
 * Fills a store through the store service in a process of its own, in the data folder given as its
 * first argument.
 */
import { createService } from '#main/knowledge/storeService.ts'

/** Writes a store of 200 chunks and then waits to be killed. */
const stores = createService({ settings: { userDataPath: process.argv[2]!, writesStores: true }, log: { ...console, debug: () => {} }, notifyToWindow: () => {} })
const stack = { knowledgeStackId: 's', workspaceSlug: 'w' }
const chunks = Array.from({ length: 200 }, (_, chunkOrder) => ({ id: `a-${chunkOrder}`, chunkText: `ferry ${chunkOrder}`, chunkOrder }))

await stores['knowledgeStackV2SqliteVec:createDb']({ ...stack, vectorDimensions: 2 })
const documentId = await stores['knowledgeStackV2SqliteVec:upsertDocument']({ ...stack, document: { itemId: 'a', documentType: 'file' } })
await stores['knowledgeStackV2SqliteVec:batchInsertChunks']({ ...stack, documentId, chunks })
await stores['knowledgeStackV2SqliteVec:batchInsertVectors']({ ...stack, vectors: chunks.map(({ id }) => ({ chunkId: id, vector: Float32Array.from([1, 0]) })) })
// Printed after the last call was answered, so a reader of the output knows that all 200 chunks
// and vectors were accepted.
process.stdout.write('written\n')
// A pending timer keeps Node from exiting by itself.
setInterval(() => {}, 1000)
