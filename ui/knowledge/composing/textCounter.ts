import type { ChunkWithOverlapInfo, TextGaps } from '#shared/channels/knowledgeStore.ts'
import type { TextPiece } from '#ui/context/reading/documentReader.ts'
import type { ComposeItem } from '../sources/readItem.ts'
import type { ItemComposeOptions } from './composeItem.ts'
import { countWords } from '#ui/core/texts/cutWords.ts'

/** Counts the words of a source while it is read, and what of it has no text. Tells how far the reading is. */
export function createTextCounter({ type, data }: ComposeItem, onProgress: ItemComposeOptions['onProgress']) {
  const size = type === 'file' ? data.size ?? 0 : 0
  const gaps: TextGaps = { pages: 0, files: 0 }
  let words = 0
  let characters = 0
  let progress = 0
  let isInsideWord = false

  function tellProgress({ pageNumber, totalPages }: TextPiece): void {
    const percent = pageNumber && totalPages ? pageNumber / totalPages * 100 : size ? characters / size * 100 : 0
    const next = Math.min(99, Math.max(progress, Math.round(percent)))
    if (next === progress && !pageNumber)
      return
    progress = next
    onProgress?.({ progress, current: pageNumber, total: totalPages })
  }

  return {
    /** Counts the pages of a PDF that were stored before it is resumed. A page without chunks had no text. */
    addStored(chunks: ChunkWithOverlapInfo[], lastPage: number): void {
      gaps.pages += lastPage - new Set(chunks.map(({ metadata }) => metadata.pageNumber)).size
      for (const { chunkText, overlapBefore } of chunks) {
        const text = chunkText.slice(overlapBefore ?? 0)
        characters += text.length
        words += countWords(text)
      }
    },
    add(piece: TextPiece): void {
      const { content, pageNumber, isUnreadable } = piece
      gaps.pages += Number(pageNumber !== undefined && !content.trim())
      gaps.files += Number(isUnreadable === true)
      characters += content.length
      // A word that was cut between two pieces counts once.
      words += countWords(content) - (isInsideWord && /^\S/.test(content) ? 1 : 0)
      isInsideWord = /\S$/.test(content)
      tellProgress(piece)
    },
    counts: () => ({ words, characters, gaps }),
  }
}
