import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { FoundChunk } from './foundChunk.ts'
import { askStore } from './askStore.ts'
import { markPlaceholders } from './markPlaceholders.ts'
import { scrubTextsWithPiiModel } from './scrubTexts.ts'

/** The chunks with their texts scrubbed. Each is scrubbed once and kept in its store for the next time, also when the others are stopped or fail. */
export async function scrubChunksPii(chunks: FoundChunk[], piiModelInfo: ModelInfo, signal?: AbortSignal): Promise<FoundChunk[]> {
  const isNew = ({ scrubbedChunk }: FoundChunk) => !scrubbedChunk
  const fresh = chunks.filter(isNew)
  const texts = await scrubTextsWithPiiModel(fresh.map(({ chunkText }) => chunkText), piiModelInfo, signal, async (scrubbedChunk, index) => {
    const { knowledgeStackId, chunkId } = fresh[index]!
    // A text that cannot be stored is scrubbed again next time.
    await Promise.allSettled([askStore('updateScrubbedChunk', { knowledgeStackId, chunkId, scrubbedChunk }, signal)])
  })
  signal?.throwIfAborted()

  return chunks.map((chunk) => {
    const scrubbedChunk = isNew(chunk) ? texts[fresh.indexOf(chunk)]! : chunk.scrubbedChunk!
    const lengths = isNew(chunk) && { originalTextLength: chunk.chunkText.length, scrubbedTextLength: scrubbedChunk.length }
    return {
      ...chunk,
      chunkText: markPlaceholders(scrubbedChunk, chunk.chunkText, chunk.metadata.itemId, chunk.chunkId.slice(-4)),
      scrubbedChunk,
      metadata: { ...chunk.metadata, piiScrubbed: true, usedCachedScrubbedChunk: !isNew(chunk), ...lengths },
    }
  })
}
