import type { KnowledgeStackComposeSettings } from '#ui/data/schema/knowledgeRecords.ts'

export type ChunkingMethod = NonNullable<KnowledgeStackComposeSettings['chunkingMethod']>

/** A piece of a text. Offsets count characters of that text; the own part leaves out what neighbours share. */
export interface TextChunk {
  chunkText: string
  chunkOrder: number
  startIndex: number
  endIndex: number
  originalStartIndex: number
  originalEndIndex: number
  overlapBefore: number
  overlapAfter: number
}

export interface ChunkingOptions { method: ChunkingMethod, chunkSize?: number, overlap?: number, minChunkSize?: number }

function chunkWithoutOverlap(text: string, startIndex: number, chunkOrder: number): TextChunk {
  const endIndex = startIndex + text.length
  return { chunkText: text, chunkOrder, startIndex, endIndex, originalStartIndex: startIndex, originalEndIndex: endIndex, overlapBefore: 0, overlapAfter: 0 }
}

const renumber = (chunks: TextChunk[]): TextChunk[] => chunks.map((chunk, chunkOrder) => ({ ...chunk, chunkOrder }))

/** Each sentence ends with its mark and is followed by white space. */
function* splitSentences(text: string): Generator<{ sentence: string, start: number, end: number }> {
  let start = 0
  const ends = [...text.matchAll(/(?<=[.!?])\s+/g)].map(({ index, 0: space }) => index + space.length)
  for (const next of [...ends, text.length]) {
    const sentence = text.slice(start, next).trimEnd()
    if (sentence.trim())
      yield { sentence, start, end: start + sentence.length }
    start = next
  }
}

/** An emoji takes two places in a text: a cut between them comes one place earlier. */
const isWithinCharacter = (text: string, index: number) => /[\uD800-\uDBFF]/.test(text.charAt(index - 1)) && /[\uDC00-\uDFFF]/.test(text.charAt(index))
const cutAt = (text: string, index: number): number => isWithinCharacter(text, index) ? index - 1 : index

/** Windows of one size that slide over the text and share their edges. */
export function chunkByWindow(text: string, size: number, overlap = 0): TextChunk[] {
  const shared = Math.min(Math.max(overlap, 0), Math.max(0, size - 1))
  const step = Math.max(1, size - shared)
  const chunks: TextChunk[] = []
  for (let place = 0, chunkOrder = 0; place < text.length; place += step, chunkOrder++) {
    const startIndex = cutAt(text, place)
    const endIndex = cutAt(text, Math.min(place + size, text.length))
    const overlapBefore = chunkOrder > 0 ? cutAt(text, place + Math.min(shared, place)) - startIndex : 0
    const overlapAfter = endIndex < text.length ? endIndex - cutAt(text, place + step) : 0
    const chunkText = text.slice(startIndex, endIndex)
    if (chunkText.trim())
      chunks.push({ chunkText, chunkOrder, startIndex, endIndex, originalStartIndex: startIndex + overlapBefore, originalEndIndex: endIndex - overlapAfter, overlapBefore, overlapAfter })
  }
  return chunks
}

/** A window that begins with an emoji may be one longer, and stays whole. */
export function splitOversizedChunk(chunk: TextChunk, maxChunkChars?: number, overlap = 0): TextChunk[] {
  if (!maxChunkChars || chunk.chunkText.length <= maxChunkChars + 1)
    return [chunk]
  const { startIndex: offset, chunkOrder } = chunk
  return chunkByWindow(chunk.chunkText, maxChunkChars, overlap).map(piece => ({
    ...piece,
    chunkOrder,
    startIndex: piece.startIndex + offset,
    endIndex: piece.endIndex + offset,
    originalStartIndex: piece.originalStartIndex + offset,
    originalEndIndex: piece.originalEndIndex + offset,
  }))
}

function chunk(text: string, { method, chunkSize, overlap }: ChunkingOptions): TextChunk[] {
  if ((method === 'character' || method === 'recursive-character') && !chunkSize)
    throw new Error(`chunkSize is required for ${method} chunking method.`)
  switch (method) {
    case 'character':
      return chunkByWindow(text, chunkSize!)
    case 'recursive-character':
      return chunkByWindow(text, chunkSize!, overlap)
    case 'sentence':
      return [...splitSentences(text)].map(({ sentence, start }, index) => chunkWithoutOverlap(sentence, start, index))
    case 'file':
      return [chunkWithoutOverlap(text, 0, 0)]
    default:
      throw new Error(`Unknown chunking method: ${method}`)
  }
}

export function chunkText(text: string, options: ChunkingOptions): TextChunk[] {
  const { method, minChunkSize = 0 } = options
  return renumber(chunk(text, options).filter(({ chunkText }) => method === 'file' || chunkText.length >= minChunkSize))
}

/** The same for a text that arrives piece by piece; it keeps no more than the unfinished chunk. */
export function createStreamingChunker(method: ChunkingMethod, chunkSize: number, overlap = 0) {
  if (method === 'file')
    throw new Error('File-level chunking does not support streaming.')
  const shared = method === 'recursive-character' ? Math.min(Math.max(overlap, 0), Math.max(0, chunkSize - 1)) : 0
  const step = Math.max(1, chunkSize - shared)
  let buffer = ''
  /** Where the buffer begins in the whole text. */
  let offset = 0
  let count = 0
  /** Where the next window begins, unless that is within a character. */
  let place = 0
  let lastEnd = 0

  function emit(text: string, startIndex: number, overlapAfter = 0): TextChunk {
    const overlapBefore = Math.max(0, lastEnd - startIndex)
    const endIndex = lastEnd = startIndex + text.length
    return { chunkText: text, chunkOrder: count++, startIndex, endIndex, originalStartIndex: startIndex + overlapBefore, originalEndIndex: Math.max(endIndex - overlapAfter, startIndex), overlapBefore, overlapAfter }
  }
  function drop(length: number): void {
    buffer = buffer.slice(length)
    offset += length
  }

  return {
    push(piece: string): TextChunk[] {
      buffer += piece
      const chunks: TextChunk[] = []
      if (method === 'sentence') {
        let start = 0
        // White space at the very end may go on in the next piece, so it ends no sentence yet.
        for (const { index, 0: space } of buffer.matchAll(/(?<=[.!?])\s+(?=\S)/g)) {
          const end = index + space.length
          if (buffer.slice(start, end).trim())
            chunks.push(emit(buffer.slice(start, end), offset + start))
          start = end
        }
        drop(start)
        return chunks
      }
      for (; offset + buffer.length - place >= chunkSize; place += step) {
        const [start, end, next] = [place, place + chunkSize, place + step].map(index => cutAt(buffer, index - offset)) as [number, number, number]
        chunks.push(emit(buffer.slice(start, end), offset + start, end - next))
      }
      drop(cutAt(buffer, place - offset))
      return chunks
    },
    end(): TextChunk | undefined {
      const rest = buffer
      const start = offset
      drop(rest.length)
      return rest.trim() ? emit(rest, start) : undefined
    },
  }
}
