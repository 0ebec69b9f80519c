/*
 * Collects vectors of several items in one shared buffer and writes them once enough have come
 * together. The rest stays in memory until `flush` is called, so a run has to end with it. A batch
 * that fails as a whole is written again vector by vector, and only what fails then is thrown.
 */
import type { KnowledgeStackVectorInput } from '#shared/channels/knowledgeStore.ts'
import { logError, logWarn } from '#ui/core/log/log.ts'

const BATCH_SIZE = 256

/** Writes a run's vectors in large batches. What could not be written fails the item that it belongs to. */
export function createVectorBatchInserter({ insertMany, insertOne, batchSize = BATCH_SIZE }: {
  insertMany: (vectors: KnowledgeStackVectorInput[]) => Promise<unknown>
  insertOne: (vector: KnowledgeStackVectorInput) => Promise<unknown>
  batchSize?: number
}) {
  let buffer: KnowledgeStackVectorInput[] = []

  async function flush(): Promise<void> {
    const batch = buffer
    // Emptied before the first await: vectors added during the write go to the next batch, and
    // none is taken twice.
    buffer = []
    if (batch.length === 0)
      return
    try {
      await insertMany(batch)
    }
    catch (error) {
      logWarn('Falling back to individual vector insertion', error)
      const failures: Error[] = []
      for (const vector of batch) {
        await insertOne(vector).catch((error: Error) => {
          logError(`Failed to insert individual vector ${vector.chunkId}:`, error)
          failures.push(error)
        })
      }
      if (failures.length)
        throw Object.assign(new Error(`Failed to insert ${failures.length} out of ${batch.length} vectors. Example: ${failures[0]!.message}`, { cause: failures[0] }), { name: 'VectorInsertError' })
    }
  }

  return {
    flush,
    async addMany(vectors: KnowledgeStackVectorInput[]): Promise<void> {
      buffer.push(...vectors)
      if (buffer.length >= batchSize)
        await flush()
    },
    /** For what belongs to an item that is given up. */
    drop(chunkIds: ReadonlySet<string>): void {
      // Reaches only what still waits here; a batch that `flush` has already taken is written
      // nevertheless.
      buffer = buffer.filter(({ chunkId }) => !chunkIds.has(chunkId))
    },
  }
}

export type VectorBatchInserter = ReturnType<typeof createVectorBatchInserter>
