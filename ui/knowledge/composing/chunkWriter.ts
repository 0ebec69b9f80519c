import type { KnowledgeStackChunkInput } from '#shared/channels/knowledgeStore.ts'
import type { EmbeddingModelReference } from '../embedding/generateEmbeddings.ts'
import type { ComposeItem } from '../sources/readItem.ts'
import type { ComposeRun, ItemComposeOptions } from './composeItem.ts'
import type { ComposeTimings } from './composeTimings.ts'
import type { PlacedChunk } from './textCutter.ts'
import { untilUnlocked } from '#ui/models/registry/untilUnlocked.ts'
import { generateEmbeddings } from '../embedding/generateEmbeddings.ts'
import { DEFAULT_EMBEDDING_MODEL_PROVIDER_ID } from '../records/composeSettings.ts'
import { askStore, isMissingStore } from '../retrieval/askStore.ts'
import { isResumable } from '../sources/readItem.ts'
import { timed } from './composeTimings.ts'
import { buildItemDocumentMetadata } from './itemDocument.ts'

/** Up to so many new chunks are held back until their text ends. Those of longer texts and of PDFs are stored as they come. */
const MOST_HELD = 1000
/** More vectors of an item would fill the memory. */
const MOST_REUSED = 10_000

/** The constructor and `set` take thirty times as long for a list. */
function toVector(numbers: number[]): Float32Array {
  const vector = new Float32Array(numbers.length)
  for (let place = 0; place < numbers.length; place++)
    vector[place] = numbers[place]!
  return vector
}

/** The vectors that the store has of an item, by their texts. A file that grows stays the same but for its end. */
async function findKnownVectors({ knowledgeStackId, reusesVectors }: ComposeRun, itemId: string): Promise<Map<string, Float32Array>> {
  const known = new Map<string, Float32Array>()
  if (!reusesVectors)
    return known
  try {
    const isTooLarge = await askStore('getChunkCountForItemId', { knowledgeStackId, itemId }) > MOST_REUSED
    // Read in parts: all vectors at once would hold up the page and all searches.
    for (let after = isTooLarge ? undefined : -1; after !== undefined;) {
      const found = await askStore('getVectorsOfItem', { knowledgeStackId, itemId, after })
      found.forEach(({ chunkText, vector }) => known.set(chunkText, vector))
      after = found.at(-1)?.chunkOrder
    }
  }
  catch (error) {
    if (!isMissingStore(error))
      throw error
  }
  return known
}

interface ChunkWriterOptions extends ItemComposeOptions {
  timings: ComposeTimings
  /** The place of the first new chunk among those of its source. */
  firstOrder: number
}

/** Stores the chunks of a source with their vectors, a batch at a time. */
export async function createChunkWriter(
  run: ComposeRun,
  item: ComposeItem,
  { timings, firstOrder, onPageStored, lastCompletedPage, earlierId = item.id }: ChunkWriterOptions,
) {
  const { knowledgeStackId, signal } = run
  const model = run.settings.embeddingModel as EmbeddingModelReference
  const known = await findKnownVectors(run, earlierId)
  const mostHeld = isResumable(item) ? 0 : MOST_HELD
  let documentId: string | undefined
  let pending: PlacedChunk[] = []
  const held: KnowledgeStackChunkInput[][] = []
  let takenCount = 0
  let embeddedCount = 0

  /** The first chunks take the place of earlier ones as late as this: while the model cannot be reached, search goes on finding those. */
  async function store(chunks: KnowledgeStackChunkInput[]): Promise<void> {
    const document = { itemId: item.id, documentType: item.type, documentMetadata: buildItemDocumentMetadata(item), ignored: item.data.ignored ?? false }
    if (!documentId && !lastCompletedPage) {
      documentId = await askStore('replaceDocument', { knowledgeStackId, document, chunks })
      onPageStored?.(0)
      return
    }
    documentId ??= await askStore('upsertDocument', { knowledgeStackId, document })
    await askStore('batchInsertChunks', { knowledgeStackId, documentId, chunks })
  }

  async function storeHeld(): Promise<void> {
    for (const chunks of held.splice(0))
      await timed(timings, 'databaseWriteMs', () => store(chunks))
  }

  const embed = (texts: string[]) => run.takeEmbeddingTurn(async () => {
    signal.throwIfAborted()
    // The model on this device needs no key.
    if (model.providerId !== DEFAULT_EMBEDDING_MODEL_PROVIDER_ID)
      await untilUnlocked(signal)
    return timed(timings, 'embeddingChunksMs', () => generateEmbeddings(texts, model, { signal, hasMarkedTexts: run.hasMarkedTexts, onBusy: run.onBusy }))
  })

  async function addVectors(chunks: PlacedChunk[]): Promise<void> {
    signal.throwIfAborted()
    const newTexts = chunks.map(({ chunkText }) => chunkText).filter(text => !known.has(text))
    const vectors = newTexts.length === 0 ? [] : await embed(newTexts)
    // A new vector is preferred: only its length tells that the model has changed.
    await run.ensureStore((vectors[0] ?? known.get(chunks[0]!.chunkText))?.length ?? 0)
    const missing = newTexts.findIndex((_, index) => !vectors[index]?.length)
    if (missing >= 0)
      throw new Error(`Missing embedding for chunk at index ${missing}`)
    signal.throwIfAborted()
    const made = vectors.values()
    held.push(chunks.map(chunk => ({ ...chunk, vector: known.get(chunk.chunkText) ?? toVector(made.next().value!) })))
    embeddedCount += newTexts.length
  }

  /** Answers whether all chunks until now are stored, and none is held back. */
  async function flush(): Promise<boolean> {
    const chunks = pending
    pending = []
    if (chunks.length > 0)
      await addVectors(chunks)
    const isStored = embeddedCount > mostHeld
    if (isStored)
      await storeHeld()
    return isStored
  }

  return {
    async take(chunks: PlacedChunk[]): Promise<void> {
      for (const chunk of chunks) {
        pending.push({ ...chunk, chunkOrder: firstOrder + takenCount++ })
        if (pending.length >= run.advanced.chunkInsertBatchSize)
          await flush()
      }
    },
    flush,
    /** Answers how many chunks there were. */
    async end(): Promise<number> {
      await flush()
      await storeHeld()
      return takenCount
    },
  }
}
