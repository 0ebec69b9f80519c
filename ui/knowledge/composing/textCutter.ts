import type { TextPiece } from '#ui/context/reading/documentReader.ts'
import type { KnowledgeStackComposeSettings } from '#ui/data/schema/knowledgeRecords.ts'
import type { ChunkingMethod, TextChunk } from './chunkText.ts'
import { defaultComposeSettings } from '../records/composeSettings.ts'
import { chunkText, createStreamingChunker, splitOversizedChunk } from './chunkText.ts'
import { createShortChunkJoiner } from './joinShortChunks.ts'

/** A chunk that names its page, sheet or packed file. */
export type PlacedChunk = TextChunk & { metadata?: Record<string, unknown> }

interface TextCutter {
  /** The chunks that are complete with this piece. */
  take: (piece: TextPiece) => PlacedChunk[]
  /** The chunks of what is left. */
  end: () => PlacedChunk[]
}

/** Makes chunks of a source, whose text comes piece by piece. */
export function createTextCutter(method: ChunkingMethod, chunkSize: number, settings: KnowledgeStackComposeSettings): TextCutter {
  return method === 'file' ? keepWhole() : cutSections(method, chunkSize, settings)
}

/** One chunk holds the whole source. */
function keepWhole(): TextCutter {
  const contents: string[] = []
  return {
    take({ content }) {
      contents.push(content)
      return []
    },
    end() {
      const text = contents.join('\n')
      return text.trim() ? chunkText(text, { method: 'file' }) : []
    },
  }
}

/** Where a piece stands in its source. */
function placeOf({ pageNumber, printedPage, sheetName, rowCount, columnCount, filePath }: TextPiece): PlacedChunk['metadata'] {
  const known = Object.entries({ pageNumber, printedPage, sheetName, rowCount, columnCount, filePath }).filter(([, value]) => value !== undefined)
  return known.length > 0 ? Object.fromEntries(known) : undefined
}

/** No chunk reaches over two pages, sheets or packed files: it would name the wrong one. */
function cutSections(method: ChunkingMethod, chunkSize: number, settings: KnowledgeStackComposeSettings): TextCutter {
  // A larger overlap would make a chunk, and a paid vector, for almost every letter.
  const overlap = Math.min(settings.chunkOverlapping ?? defaultComposeSettings.chunkOverlapping, Math.floor(chunkSize / 2))
  const joiner = createShortChunkJoiner(settings.chunkSizesToIgnore ?? defaultComposeSettings.chunkSizesToIgnore, chunkSize)
  const beginSection = () => createStreamingChunker(method, chunkSize, overlap)
  let chunker = beginSection()
  let place: PlacedChunk['metadata']

  const joinShort = (chunks: TextChunk[]) => joiner.push(chunks.flatMap(chunk => splitOversizedChunk(chunk, chunkSize, overlap)))
  const withPlace = (chunks: TextChunk[]): PlacedChunk[] => chunks.map(chunk => ({ ...chunk, metadata: place }))

  function endSection(): PlacedChunk[] {
    const last = chunker.end()
    chunker = beginSection()
    return withPlace([...joinShort(last ? [last] : []), ...joiner.end()])
  }

  return {
    take(piece) {
      const { content, pageNumber, sheetName, filePath } = piece
      const ofFileBefore = filePath === place?.filePath ? [] : endSection()
      place = placeOf(piece)
      const isSection = Boolean(pageNumber || sheetName)
      const chunks = withPlace(joinShort(chunker.push(isSection ? `${content}\n` : content)))
      return [...ofFileBefore, ...chunks, ...isSection ? endSection() : []]
    },
    end: endSection,
  }
}
