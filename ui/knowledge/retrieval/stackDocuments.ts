import type { ChunkWithOverlapInfo, StitchableItem } from '#shared/channels/knowledgeStore.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import { askStore } from './askStore.ts'
import { markPlaceholders } from './markPlaceholders.ts'
import { cutIntoPieces, scrubTextsWithPiiModel } from './scrubTexts.ts'

export interface StackDocument extends Pick<StitchableItem, 'itemId' | 'itemName' | 'itemPath' | 'itemType'> { content: string, totalChunks: number }

interface DocumentRequest {
  knowledgeStackId: string
  /** The document's id, path or name. */
  reference: string
  /** Set when personal data must be removed from the text. */
  piiModelInfo?: ModelInfo
  signal?: AbortSignal
}

/** The text that the chunks were cut from. What neighbours share appears once; what lay between them counts as a line break. */
export function stitchChunks(chunks: Pick<ChunkWithOverlapInfo, 'chunkText' | 'chunkOrder' | 'overlapBefore' | 'startIndex' | 'endIndex'>[]): string {
  let text = ''
  let end: number | null = null
  for (const { chunkText, overlapBefore, startIndex, endIndex } of chunks.toSorted((a, b) => a.chunkOrder - b.chunkOrder)) {
    // A chunk that was deleted or too short to keep takes its share of the overlap with it.
    const isShared = overlapBefore > 0 && text.endsWith(chunkText.slice(0, overlapBefore))
    const isNext = isShared || text === '' || (startIndex !== null && startIndex === end)
    text += `${isNext ? '' : '\n'}${isShared ? chunkText.slice(overlapBefore) : chunkText}`
    end = endIndex
  }
  return text
}

/** The model that scrubs numbers the people of each piece anew. */
async function scrubDocument(text: string, itemId: string, piiModelInfo: ModelInfo, signal?: AbortSignal): Promise<string> {
  const pieces = cutIntoPieces(text)
  const scrubbed = await scrubTextsWithPiiModel(pieces, piiModelInfo, signal)
  return scrubbed.map((piece, index) => markPlaceholders(piece, pieces[index]!, itemId, `${itemId.slice(-4)}${index || ''}`)).join('')
}

/** Which of these sources the user has had ignored for retrieval. Models get nothing of them, not even their names. */
export async function findIgnored(knowledgeStackId: string, itemIds: string[], signal?: AbortSignal): Promise<Set<string>> {
  const documents = await askStore('getDocumentInfoByItemIds', { knowledgeStackId, itemIds }, signal)
  return new Set([...documents].flatMap(([itemId, { ignored }]) => ignored ? itemId : []))
}

/** A whole document of a stack, out of its store and never from the disk. */
export async function readStackDocument({ knowledgeStackId, reference, piiModelInfo, signal }: DocumentRequest): Promise<StackDocument> {
  const items = await askStore('getStitchableItems', { knowledgeStackId }, signal)
  const named = (['itemId', 'itemPath', 'itemName'] as const).flatMap(field => items.filter(item => item[field] === reference))
  const ignored = await findIgnored(knowledgeStackId, named.map(({ itemId }) => itemId), signal)
  // Another folder may have a file of the same name.
  const item = named.find(({ itemId }) => !ignored.has(itemId))
  if (!item)
    throw new Error(`No document "${reference}" in this knowledge stack`)
  const { itemId, itemName, itemPath, itemType } = item
  const chunks = await askStore('getChunksWithOverlapInfo', { knowledgeStackId, itemId }, signal)
  const text = stitchChunks(chunks)
  const content = piiModelInfo ? await scrubDocument(text, itemId, piiModelInfo, signal) : text
  return { itemId, itemName, itemPath, itemType, content, totalChunks: chunks.length }
}
