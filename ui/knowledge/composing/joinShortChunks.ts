import type { TextChunk } from './chunkText.ts'

const isShort = ({ chunkText }: TextChunk, shortest: number) => chunkText.trim().length < shortest

function join(first: TextChunk, { chunkText, overlapBefore, overlapAfter, endIndex, originalEndIndex }: TextChunk): TextChunk {
  return { ...first, chunkText: first.chunkText + chunkText.slice(overlapBefore), overlapAfter, endIndex, originalEndIndex }
}

/** What is too short to say much joins its neighbour, so that it can be found. Without one it stands alone, and one that is full takes no more. */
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
