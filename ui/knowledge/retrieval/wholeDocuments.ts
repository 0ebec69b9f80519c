import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { StructuredQueryResult } from '#ui/webdata/query/generateStructuredQuery.ts'
import type { FoundChunk } from './foundChunk.ts'
import { logDebug, logError } from '#ui/core/log/log.ts'
import { readStackDocument } from './stackDocuments.ts'

interface WholeDocumentsRequest {
  /** A model's judgement of what the question needs. */
  structuredQueryResult?: StructuredQueryResult
  /** How many documents at most. */
  fullContentContextLimit: number
  chunks: FoundChunk[]
  stacks: KnowledgeStackRow[]
  piiModelInfo?: ModelInfo
  signal?: AbortSignal
}

/** The documents that the model named, else those of the chunks, with the stack in which each may lie. */
function chooseDocuments({ structuredQueryResult, chunks, stacks }: WholeDocumentsRequest): { reference: string, stackIds: string[] }[] {
  const names = structuredQueryResult?.documentReferences ?? []
  if (names.length === 0) {
    const documentOf = ({ knowledgeStackId, metadata: { itemId } }: FoundChunk) => ({ reference: itemId, stackIds: [knowledgeStackId] })
    return [...new Map(chunks.map(chunk => [`${chunk.knowledgeStackId} ${chunk.metadata.itemId}`, documentOf(chunk)])).values()]
  }
  return names.map((name) => {
    const hit = chunks.find(({ metadata: { itemId, documentMetadata } }) => [documentMetadata?.fileName, documentMetadata?.filePath, itemId].includes(name))
    return hit ? { reference: hit.metadata.itemId, stackIds: [hit.knowledgeStackId] } : { reference: name, stackIds: stacks.map(({ id }) => id) }
  })
}

/** Whole documents in the place of chunks, when the question asks for them. Where one cannot be had, the other chunks stay behind them. Empty when the chunks have to do. */
export async function findWholeDocuments(request: WholeDocumentsRequest): Promise<FoundChunk[]> {
  const { structuredQueryResult, fullContentContextLimit, chunks, stacks, piiModelInfo, signal } = request
  if (structuredQueryResult?.contentContext !== 'fullContent' || fullContentContextLimit <= 0)
    return []
  const documents = await Promise.all(chooseDocuments(request).slice(0, fullContentContextLimit).map(async ({ reference, stackIds }) => {
    for (const knowledgeStackId of stackIds) {
      try {
        return { knowledgeStackId, ...await readStackDocument({ knowledgeStackId, reference, piiModelInfo, signal }) }
      }
      catch (error) {
        signal?.throwIfAborted()
        logError('processFullContentContext: Error fetching full content for', reference, error)
      }
    }
    return undefined
  }))
  const found = documents.filter(document => document !== undefined).map(
    ({ knowledgeStackId, itemId, itemName, itemPath, itemType, content, totalChunks }): FoundChunk => {
      const ofStack = chunks.filter(chunk => chunk.knowledgeStackId === knowledgeStackId)
      const known = ofStack.find(({ metadata }) => metadata.itemId === itemId)?.metadata
      const knowledgeStackName = stacks.find(({ id }) => id === knowledgeStackId)?.title
      return {
        chunkId: `fullContent-${knowledgeStackId}-${itemId}`,
        chunkText: content,
        metadata: {
          itemId,
          documentType: known?.documentType ?? itemType,
          knowledgeStackId,
          knowledgeStackName,
          documentMetadata: known?.documentMetadata ?? { fileName: itemName, filePath: itemPath },
          isFullContent: true,
          totalChunks,
        },
        score: 1,
        similarity: 1,
        searchType: 'fullContent',
        knowledgeStackId,
        knowledgeStackName,
        isFullContent: true,
      }
    },
  )
  if (found.length === 0)
    return []
  logDebug('processFullContentContext: Replaced chunks with full content', found.length)
  // More may be named than are allowed.
  const isLacking = found.length < (structuredQueryResult.documentReferences?.length || documents.length)
  return [
    ...found,
    ...chunks.filter(chunk =>
      isLacking && !found.some(({ knowledgeStackId, metadata }) => knowledgeStackId === chunk.knowledgeStackId && metadata.itemId === chunk.metadata.itemId),
    ),
  ]
}
