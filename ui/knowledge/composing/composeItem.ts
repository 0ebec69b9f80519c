import type { KnowledgeStackChunkInput, TextGaps } from '#shared/channels/knowledgeStore.ts'
import type { TextPiece } from '#ui/context/reading/documentReader.ts'
import type { KnowledgeStackComposeSettings } from '#ui/data/schema/knowledgeRecords.ts'
import type { EmbeddingModelReference } from '../embedding/generateEmbeddings.ts'
import type { AdvancedComposeSettings } from '../records/composeSettings.ts'
import type { ComposeItem } from '../sources/readItem.ts'
import type { ChunkingMethod, TextChunk } from './chunkText.ts'
import type { ComposeTimings } from './composeTimings.ts'
import { UnreadableFile } from '#ui/context/reading/unreadableFile.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { countWords } from '#ui/core/texts/cutWords.ts'
import { untilUnlocked } from '#ui/models/registry/untilUnlocked.ts'
import { generateEmbeddings } from '../embedding/generateEmbeddings.ts'
import { isTooLongForModel } from '../embedding/isTooLongForModel.ts'
import { DEFAULT_EMBEDDING_MODEL_PROVIDER_ID, defaultComposeSettings } from '../records/composeSettings.ts'
import { askStore, isMissingStore } from '../retrieval/askStore.ts'
import { streamItemContent } from '../sources/readItem.ts'
import { isFileStitchable } from '../sources/stackFiles.ts'
import { createStreamingChunker, splitOversizedChunk } from './chunkText.ts'
import { noTimings, timed, timedPieces } from './composeTimings.ts'
import { buildItemDocumentMetadata } from './itemDocument.ts'
import { createShortChunkJoiner } from './joinShortChunks.ts'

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

export interface ItemComposeResult { totalChunks: number, availableChunks: number, skippedChunks: number, wordCount: number, characterCount: number, timings: ComposeTimings }

export interface ItemComposeOptions {
  onProgress?: (progress: { progress: number, current?: number, total?: number }) => void
  /** Called when all pages up to this one are stored, and with 0 when the new chunks have begun to replace earlier ones. */
  onPageStored?: (page: number) => void
  lastCompletedPage?: number
  /** The id under which the store still has the item. */
  earlierId?: string
}

type PendingChunk = TextChunk & { metadata?: Record<string, unknown> }

const SMALLEST_CHUNK = 200
/** Up to so many new chunks are held back until their text ends. Those of longer texts and of PDFs are stored as they come. */
const MOST_HELD = 1000
/** More vectors of an item would fill the memory. */
const MOST_REUSED = 10_000
/** After so many items with too long chunks, the whole run cuts smaller ones. */
const TOO_LONG_ITEMS = 3

/** Whether a file was made to hold words, unlike the many empty files among those of a program. */
const isDocument = ({ type, data }: ComposeItem) => type === 'file' && data.size !== 0 && !isFileStitchable(data.name, data.type)

/** Only PDFs can be read from a later page on. */
export const isResumable = ({ type, data }: ComposeItem): boolean => type === 'file' && /pdf$/i.test(data.type || data.name)

/** A stack that was never composed has nothing to delete. */
export async function deleteItemChunks(knowledgeStackId: string, itemIds: string[]): Promise<void> {
  const deleted = itemIds.length ? await Result.from(() => askStore('batchDeleteChunksByItemIds', { knowledgeStackId, itemIds })) : undefined
  if (deleted?.isErr && !isMissingStore(deleted.error))
    throw deleted.error
}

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

/** Reads one source, cuts it into chunks and stores them with their vectors, a batch at a time. */
async function composeOnce(run: ComposeRun, item: ComposeItem, method: ChunkingMethod, chunkSize: number, { onProgress, onPageStored, lastCompletedPage = 0, earlierId = item.id }: ItemComposeOptions): Promise<ItemComposeResult> {
  const { knowledgeStackId, signal, settings, advanced } = run
  // A larger overlap would make a chunk, and a paid vector, for almost every letter.
  const overlap = Math.min(settings.chunkOverlapping ?? defaultComposeSettings.chunkOverlapping, Math.floor(chunkSize / 2))
  const joiner = createShortChunkJoiner(settings.chunkSizesToIgnore ?? defaultComposeSettings.chunkSizesToIgnore, chunkSize)
  const model = settings.embeddingModel as EmbeddingModelReference
  const begin = performance.now()
  const timings = noTimings()
  /** The stored chunks of a PDF that is resumed. */
  const stored = lastCompletedPage ? await askStore('getChunksWithOverlapInfo', { knowledgeStackId, itemId: item.id }) : []
  const known = await findKnownVectors(run, earlierId)
  const gaps: TextGaps = { pages: lastCompletedPage - new Set(stored.map(({ metadata }) => metadata.pageNumber)).size, files: 0 }
  const storedTexts = stored.map(({ chunkText, overlapBefore }) => chunkText.slice(overlapBefore ?? 0))
  const result: ItemComposeResult = {
    totalChunks: stored.length,
    availableChunks: stored.length,
    skippedChunks: 0,
    wordCount: storedTexts.reduce((sum, text) => sum + countWords(text), 0),
    characterCount: storedTexts.reduce((sum, { length }) => sum + length, 0),
    timings,
  }
  const size = item.type === 'file' ? item.data.size ?? 0 : 0
  // Counted from the last chunk, since some may have been deleted one by one.
  let nextOrder = (stored.at(-1)?.chunkOrder ?? -1) + 1
  let documentId: string | undefined
  let pending: PendingChunk[] = []
  const held: KnowledgeStackChunkInput[][] = []
  let isHeld = true
  let embeddedCount = 0
  let progress = 0
  let isInsideWord = false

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

  async function storePending(): Promise<void> {
    const chunks = pending
    pending = []
    if (chunks.length === 0)
      return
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
    result.availableChunks += chunks.length
    embeddedCount += newTexts.length
    isHeld &&= embeddedCount <= (isResumable(item) ? 0 : MOST_HELD)
    if (!isHeld)
      await storeHeld()
  }

  async function take(chunks: TextChunk[], metadata?: Record<string, unknown>): Promise<void> {
    for (const chunk of chunks) {
      result.totalChunks++
      pending.push({ ...chunk, chunkOrder: nextOrder++, metadata })
      if (pending.length >= advanced.chunkInsertBatchSize)
        await storePending()
    }
  }

  function countText({ content, pageNumber, totalPages, isUnreadable }: TextPiece): void {
    gaps.pages += Number(pageNumber !== undefined && !content.trim())
    gaps.files += Number(isUnreadable === true)
    result.characterCount += content.length
    // A word that was cut between two pieces counts once.
    result.wordCount += countWords(content) - (isInsideWord && /^\S/.test(content) ? 1 : 0)
    isInsideWord = /\S$/.test(content)
    const percent = pageNumber && totalPages ? pageNumber / totalPages * 100 : size ? result.characterCount / size * 100 : 0
    const next = Math.min(99, Math.max(progress, Math.round(percent)))
    if (next !== progress || pageNumber)
      onProgress?.({ progress: progress = next, current: pageNumber, total: totalPages })
  }

  let chunker = method === 'file' ? undefined : createStreamingChunker(method, chunkSize, overlap)
  let place: { filePath?: string, metadata?: Record<string, unknown> } = {}
  function takeText(cut: () => TextChunk | TextChunk[] | undefined): Promise<void> {
    const before = performance.now()
    const chunks = joiner.push([cut() ?? []].flat().flatMap(chunk => splitOversizedChunk(chunk, chunkSize, overlap)))
    timings.splittingChunksMs += performance.now() - before
    return take(chunks, place.metadata)
  }

  /** No chunk reaches over two pages, sheets or packed files: it would name the wrong one. */
  async function endSection(): Promise<void> {
    await takeText(() => chunker!.end())
    await take(joiner.end(), place.metadata)
    chunker = createStreamingChunker(method, chunkSize, overlap)
  }

  const whole: string[] = []
  const pieces = streamItemContent(item, { signal, streamingThresholdBytes: advanced.sentenceStreamingThresholdBytes, lastCompletedPage })
  for await (const piece of timedPieces(timings, 'fileReadingMs', pieces)) {
    signal.throwIfAborted()
    const { content, pageNumber, printedPage, sheetName, rowCount, columnCount, filePath } = piece
    countText(piece)
    if (!chunker) {
      whole.push(content)
      continue
    }
    if (filePath !== place.filePath)
      await endSection()
    const known = Object.entries({ pageNumber, printedPage, sheetName, rowCount, columnCount, filePath }).filter(([, value]) => value !== undefined)
    place = { filePath, metadata: known.length ? Object.fromEntries(known) : undefined }
    await takeText(() => chunker!.push(pageNumber || sheetName ? `${content}\n` : content))
    if (pageNumber || sheetName)
      await endSection()
    if (pageNumber && isResumable(item)) {
      await storePending()
      if (!isHeld)
        onPageStored?.(pageNumber)
    }
  }
  signal.throwIfAborted()
  const text = whole.join('\n')
  if (chunker)
    await endSection()
  else if (text.trim())
    await take([{ chunkText: text, chunkOrder: 0, startIndex: 0, endIndex: text.length, originalStartIndex: 0, originalEndIndex: text.length, overlapBefore: 0, overlapAfter: 0 }])
  await storePending()
  await storeHeld()
  timings.processingMs = performance.now() - begin
  if (nextOrder > 0) {
    const { totalChunks, availableChunks, skippedChunks, wordCount: words, characterCount: characters } = result
    await askStore('updateDocumentAnalytics', { knowledgeStackId, itemId: item.id, analytics: { counts: { words, characters, totalChunks, availableChunks, skippedChunks }, timings, ...gaps.pages + gaps.files > 0 && { gaps } } })
  }
  else {
    await deleteItemChunks(knowledgeStackId, [item.id])
    onPageStored?.(0)
    // Fails for a scan: the user would believe that it can be searched.
    if (result.wordCount === 0 && isDocument(item))
      throw new UnreadableFile('noText')
  }
  return result
}

/** Composes an item. When its chunks are too long for the model, they are cut smaller; after several such items, all that follow are, too. */
export async function composeItem(run: ComposeRun, item: ComposeItem, options: ItemComposeOptions): Promise<ItemComposeResult> {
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
      logWarn('[ks2] embedding context length hit; retrying with smaller chunk size', { knowledgeStackId: run.knowledgeStackId, itemId: item.id, chunkSize, nextChunkSize: smaller })
      const count = (run.tooLong.get(chunkSize) ?? 0) + 1
      run.tooLong.set(chunkSize, count)
      if (count >= TOO_LONG_ITEMS)
        run.chunkSizeCap = Math.min(smaller, run.chunkSizeCap ?? smaller)
      chunkSize = smaller
    }
  }
}
