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

/** How far windows lie apart, and how far a cut may move back. Each window still begins behind the one before. */
function spacing(size: number, overlap: number): { step: number, reach: number } {
  const step = Math.max(1, size - Math.max(overlap, 0))
  return { step, reach: Math.min(size >> 3, step - 1) }
}

/** What ends with a whole line, else with a whole cell or word: half a number is another number. Behind a digit, a blank or comma may stand within a number, as in "1 234 567". Japanese and Chinese have no blanks. */
const WHOLE = /^.*\n|^.*(?:[;\t]|\D[\s,])|^.*[。、|]|^.*[^\d.,](?=[\d.,]+$)/s
/** An emoji takes two places in a text. */
const isWithinCharacter = (text: string, index: number) => /[\uD800-\uDBFF]/.test(text.charAt(index - 1)) && /[\uDC00-\uDFFF]/.test(text.charAt(index))

/** Of more blanks in a row only so many count as letters: those between the columns of a wide table say nothing. */
const WIDEST_GAP = 8
const WIDER_GAP = ' '.repeat(WIDEST_GAP + 1)
const WIDER_GAPS = new RegExp(`${WIDER_GAP}+`, 'g')
/** A text of little but blanks is still cut. */
const MOST_STRETCH = 4

/** Where so many letters of a text end; behind its end when it has fewer. */
function placeAfter(text: string, count: number, start = 0): number {
  let end = start + count
  // Most texts have no such gaps, and are cut by the thousand.
  if (!text.slice(start, end).includes(WIDER_GAP))
    return end
  const furthest = start + MOST_STRETCH * count
  for (const { index, 0: gap } of text.slice(start, furthest).matchAll(WIDER_GAPS)) {
    if (start + index + WIDEST_GAP >= end)
      break
    end += gap.length - WIDEST_GAP
  }
  return Math.min(end, furthest)
}

/** The place of a cut near the end of so many letters. */
function cutAfter(text: string, count: number, reach: number, start = 0): number {
  const index = placeAfter(text, count, start)
  if (index >= text.length)
    return text.length
  const begin = placeAfter(text, count - reach, start)
  const whole = WHOLE.exec(text.slice(begin, index))
  return whole ? begin + whole[0].length : isWithinCharacter(text, index) ? index + 1 : index
}

/** Windows of about one size that slide over the text and share their edges. */
export function chunkByWindow(text: string, size: number, overlap = 0): TextChunk[] {
  const { step, reach } = spacing(size, overlap)
  const chunks: TextChunk[] = []
  for (let startIndex = 0, lastEnd = 0, chunkOrder = 0; startIndex < text.length; chunkOrder++) {
    const endIndex = cutAfter(text, size, reach, startIndex)
    const next = cutAfter(text, step, reach, startIndex)
    const overlapBefore = lastEnd - startIndex
    const overlapAfter = endIndex < text.length ? endIndex - next : 0
    const chunkText = text.slice(startIndex, endIndex)
    if (chunkText.trim()) {
      chunks.push({
        chunkText,
        chunkOrder,
        startIndex,
        endIndex,
        originalStartIndex: startIndex + overlapBefore,
        originalEndIndex: endIndex - overlapAfter,
        overlapBefore,
        overlapAfter,
      })
    }
    startIndex = next
    lastEnd = endIndex
  }
  return chunks
}

/** A window that ends with an emoji may be one longer, and stays whole. */
export function splitOversizedChunk(chunk: TextChunk, maxChunkChars?: number, overlap = 0): TextChunk[] {
  if (!maxChunkChars || chunk.chunkText.length <= placeAfter(chunk.chunkText, maxChunkChars + 1))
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
  const { step, reach } = spacing(chunkSize, method === 'recursive-character' ? overlap : 0)
  let buffer = ''
  /** Where the buffer begins in the whole text. */
  let offset = 0
  let count = 0
  let lastEnd = 0

  function emit(text: string, startIndex: number, overlapAfter = 0): TextChunk {
    const overlapBefore = Math.max(0, lastEnd - startIndex)
    const endIndex = lastEnd = startIndex + text.length
    return {
      chunkText: text,
      chunkOrder: count++,
      startIndex,
      endIndex,
      originalStartIndex: startIndex + overlapBefore,
      originalEndIndex: Math.max(endIndex - overlapAfter, startIndex),
      overlapBefore,
      overlapAfter,
    }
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
      // What fills a window to the last letter may be the end of the text.
      while (buffer.length > chunkSize && buffer.length > placeAfter(buffer, chunkSize)) {
        const end = cutAfter(buffer, chunkSize, reach)
        const next = cutAfter(buffer, step, reach)
        chunks.push(emit(buffer.slice(0, end), offset, end - next))
        drop(next)
      }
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
