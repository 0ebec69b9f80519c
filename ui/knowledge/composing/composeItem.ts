import type { KnowledgeStackComposeSettings } from '#ui/data/schema/knowledgeRecords.ts'
import type { AdvancedComposeSettings } from '../records/composeSettings.ts'
import type { ComposeItem } from '../sources/readItem.ts'
import type { ChunkingMethod } from './chunkText.ts'
import type { ComposeTimings } from './composeTimings.ts'
import type { PlacedChunk } from './textCutter.ts'
import { UnreadableFile } from '#ui/context/reading/unreadableFile.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { isTooLongForModel } from '../embedding/isTooLongForModel.ts'
import { defaultComposeSettings } from '../records/composeSettings.ts'
import { askStore, isMissingStore } from '../retrieval/askStore.ts'
import { isResumable, streamItemContent } from '../sources/readItem.ts'
import { isFileStitchable } from '../sources/stackFiles.ts'
import { createChunkWriter } from './chunkWriter.ts'
import { noTimings, timedPieces } from './composeTimings.ts'
import { createTextCounter } from './textCounter.ts'
import { createTextCutter } from './textCutter.ts'

/** What all items of a run share. */
export interface ComposeRun {
  knowledgeStackId: string
  settings: KnowledgeStackComposeSettings
  advanced: AdvancedComposeSettings
  signal: AbortSignal
  /** Waits until the model has time for one more request. */
  takeEmbeddingTurn: <T>(ask: () => Promise<T>) => Promise<T>
  /** Makes the store with the first vector, and holds all others to its length. */
  ensureStore: (dimensions: number) => Promise<void>
  /** Whether texts that the store holds keep their vectors. */
  reusesVectors: boolean
  /** Whether the stack's vectors are of texts that the model knows as documents. */
  hasMarkedTexts: boolean
  /** The embedding service takes no more for now. */
  onBusy: () => void
  /** How many items had chunks of a size that the model finds too long: a dense text now and then, or all. */
  tooLong: Map<number, number>
  /** Found out during the run: longer chunks do not fit the model. */
  chunkSizeCap?: number
}

export interface ItemComposeOptions {
  onProgress?: (progress: { progress: number, current?: number, total?: number }) => void
  /** Called when all pages up to this one are stored, and with 0 when the new chunks have begun to replace earlier ones. */
  onPageStored?: (page: number) => void
  lastCompletedPage?: number
  /** The id under which the store still has the item. */
  earlierId?: string
}

const SMALLEST_CHUNK = 200
/** After so many items with too long chunks, the whole run cuts smaller ones. */
const TOO_LONG_ITEMS = 3

/** Whether a file was made to hold words, unlike the many empty files among those of a program. */
const isDocument = ({ type, data }: ComposeItem) => type === 'file' && data.size !== 0 && !isFileStitchable(data.name, data.type)

/** A stack that was never composed has nothing to delete. */
export async function deleteItemChunks(knowledgeStackId: string, itemIds: string[]): Promise<void> {
  const deleted = itemIds.length ? await Result.from(() => askStore('batchDeleteChunksByItemIds', { knowledgeStackId, itemIds })) : undefined
  if (deleted?.isErr && !isMissingStore(deleted.error))
    throw deleted.error
}

/** Reads one source, cuts it into chunks and stores them. */
async function composeOnce(
  run: ComposeRun,
  item: ComposeItem,
  method: ChunkingMethod,
  chunkSize: number,
  options: ItemComposeOptions,
): Promise<ComposeTimings> {
  const { knowledgeStackId, signal, settings, advanced } = run
  const { onProgress, onPageStored, lastCompletedPage = 0 } = options
  const begin = performance.now()
  const timings = noTimings()
  /** The stored chunks of a PDF that is resumed. */
  const stored = lastCompletedPage ? await askStore('getChunksWithOverlapInfo', { knowledgeStackId, itemId: item.id }) : []
  // Counted from the last chunk, since some may have been deleted one by one.
  const writer = await createChunkWriter(run, item, { ...options, timings, firstOrder: (stored.at(-1)?.chunkOrder ?? -1) + 1 })
  const counter = createTextCounter(item, onProgress)
  counter.addStored(stored, lastCompletedPage)
  const cutter = createTextCutter(method, chunkSize, settings)

  async function writeChunks(cut: () => PlacedChunk[]): Promise<void> {
    const before = performance.now()
    const chunks = cut()
    timings.splittingChunksMs += performance.now() - before
    await writer.take(chunks)
  }

  const pieces = streamItemContent(item, { signal, streamingThresholdBytes: advanced.sentenceStreamingThresholdBytes, lastCompletedPage })
  for await (const piece of timedPieces(timings, 'fileReadingMs', pieces)) {
    signal.throwIfAborted()
    counter.add(piece)
    await writeChunks(() => cutter.take(piece))
    // With the method "file" there is one chunk, which is stored at the end.
    if (piece.pageNumber && isResumable(item) && method !== 'file' && await writer.flush())
      onPageStored?.(piece.pageNumber)
  }
  signal.throwIfAborted()
  await writeChunks(cutter.end)
  const totalChunks = stored.length + await writer.end()
  timings.processingMs = performance.now() - begin

  const { words, characters, gaps } = counter.counts()
  if (totalChunks > 0) {
    const counts = { words, characters, totalChunks, availableChunks: totalChunks, skippedChunks: 0 }
    await askStore('updateDocumentAnalytics', { knowledgeStackId, itemId: item.id, analytics: { counts, timings, ...gaps.pages + gaps.files > 0 && { gaps } } })
  }
  else {
    await deleteItemChunks(knowledgeStackId, [item.id])
    onPageStored?.(0)
    // Fails for a scan: the user would believe that it can be searched.
    if (words === 0 && isDocument(item))
      throw new UnreadableFile('noText')
  }
  return timings
}

/** Composes an item. When its chunks are too long for the model, they are cut smaller; after several such items, all that follow are, too. */
export async function composeItem(run: ComposeRun, item: ComposeItem, options: ItemComposeOptions): Promise<ComposeTimings> {
  let method: ChunkingMethod = run.settings.chunkingMethod ?? defaultComposeSettings.chunkingMethod
  let chunkSize = run.chunkSizeCap ?? (run.settings.chunkSize || defaultComposeSettings.chunkSize)
  for (;;) {
    try {
      return await composeOnce(run, item, method, chunkSize, options)
    }
    catch (error) {
      if (run.signal.aborted || !isTooLongForModel(error))
        throw error
      // A PDF that is resumed begins anew, too: its first pages had the larger size.
      options = { ...options, lastCompletedPage: 0 }
      if (method === 'file') {
        method = defaultComposeSettings.chunkingMethod
        continue
      }
      const smaller = Math.floor(chunkSize / 2)
      if (smaller < SMALLEST_CHUNK)
        throw error
      logWarn('[ks2] embedding context length hit; retrying with smaller chunk size', {
        knowledgeStackId: run.knowledgeStackId,
        itemId: item.id,
        chunkSize,
        nextChunkSize: smaller,
      })
      const count = (run.tooLong.get(chunkSize) ?? 0) + 1
      run.tooLong.set(chunkSize, count)
      if (count >= TOO_LONG_ITEMS)
        run.chunkSizeCap = Math.min(smaller, run.chunkSizeCap ?? smaller)
      chunkSize = smaller
    }
  }
}
