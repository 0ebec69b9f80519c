export type ChunkingMethod = 'character' | 'recursive-character' | 'sentence' | 'file'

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
export function* splitSentences(text: string): Generator<{ sentence: string, start: number, end: number }> {
  let start = 0
  const ends = [...text.matchAll(/(?<=[.!?])\s+/g)].map(({ index, 0: space }) => index + space.length)
  for (const next of [...ends, text.length]) {
    const sentence = text.slice(start, next).trimEnd()
    if (sentence.trim())
      yield { sentence, start, end: start + sentence.length }
    start = next
  }
}

/** Windows of one size that slide over the text and share their edges. */
export function chunkByWindow(text: string, size: number, overlap = 0): TextChunk[] {
  const shared = Math.min(Math.max(overlap, 0), Math.max(0, size - 1))
  const step = Math.max(1, size - shared)
  const chunks: TextChunk[] = []
  for (let start = 0, chunkOrder = 0; start < text.length; start += step, chunkOrder++) {
    const endIndex = Math.min(start + size, text.length)
    const overlapBefore = chunkOrder > 0 ? Math.min(shared, start) : 0
    const overlapAfter = endIndex < text.length ? Math.min(shared, size) : 0
    const chunkText = text.slice(start, endIndex)
    if (chunkText.trim())
      chunks.push({ chunkText, chunkOrder, startIndex: start, endIndex, originalStartIndex: start + overlapBefore, originalEndIndex: Math.min(endIndex - overlapAfter, text.length), overlapBefore, overlapAfter })
  }
  return chunks
}

export function splitOversizedChunk(chunk: TextChunk, maxChunkChars?: number, overlap = 0): TextChunk[] {
  if (!maxChunkChars || chunk.chunkText.length <= maxChunkChars)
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
      return Array.from({ length: Math.ceil(text.length / chunkSize!) }, (_, index) => chunkWithoutOverlap(text.slice(index * chunkSize!, (index + 1) * chunkSize!), index * chunkSize!, index))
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
  let offset = 0
  let count = 0

  function emit(text: string, startIndex: number, isLast = false): TextChunk {
    const overlapBefore = count > 0 ? Math.min(shared, startIndex, text.length) : 0
    const overlapAfter = isLast ? 0 : shared
    const endIndex = startIndex + text.length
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
        // White space at the very end may go on in the next piece.
        for (const { index, 0: space } of buffer.matchAll(/(?<=[.!?])\s+(?=\S)/g)) {
          const end = index + space.length
          if (buffer.slice(start, end).trim())
            chunks.push(emit(buffer.slice(start, end), offset + start))
          start = end
        }
        drop(start)
        return chunks
      }
      let start = 0
      for (; buffer.length - start >= chunkSize; start += step)
        chunks.push(emit(buffer.slice(start, start + chunkSize), offset + start))
      drop(start)
      return chunks
    },
    end(): TextChunk | undefined {
      const rest = buffer
      const start = offset
      drop(rest.length)
      return rest.trim() ? emit(rest, start, true) : undefined
    },
  }
}
