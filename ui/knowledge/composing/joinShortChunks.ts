import type { TextChunk } from './chunkText.ts'

const isShort = ({ chunkText }: TextChunk, shortest: number) => chunkText.trim().length < shortest

function join(first: TextChunk, { chunkText, overlapBefore, overlapAfter, endIndex, originalEndIndex }: TextChunk): TextChunk {
  return { ...first, chunkText: first.chunkText + chunkText.slice(overlapBefore), overlapAfter, endIndex, originalEndIndex }
}

/** Joins chunks that are too short to say much to a neighbour, so that they can be found. Without a neighbour such a chunk stands alone, and a full one takes no more. */
export function createShortChunkJoiner(shortest: number, chunkSize: number) {
  let held: TextChunk | undefined
  return {
    push(chunks: TextChunk[]): TextChunk[] {
      const whole: TextChunk[] = []
      for (const chunk of chunks.filter(({ chunkText }) => chunkText.trim())) {
        if (held && held.chunkText.length <= chunkSize && (isShort(held, shortest) || isShort(chunk, shortest))) {
          held = join(held, chunk)
          continue
        }
        whole.push(...held ? [held] : [])
        held = chunk
      }
      return whole
    },
    end(): TextChunk[] {
      const last = held ? [held] : []
      held = undefined
      return last
    },
  }
}
