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

interface ChosenDocument {
  reference: string
  /** The stacks in which it may lie. */
  stackIds: string[]
}

/** Each document of these chunks once, also a file that lies in two of the stacks. */
function documentsOf(chunks: FoundChunk[]): ChosenDocument[] {
  const keyOf = ({ knowledgeStackId, metadata: { itemId, documentMetadata } }: FoundChunk) => documentMetadata?.filePath ?? `${knowledgeStackId} ${itemId}`
  return [...Map.groupBy(chunks, keyOf).values()].map(([chunk]) => ({ reference: chunk!.metadata.itemId, stackIds: [chunk!.knowledgeStackId] }))
}

/** The documents that the model named, else those of the chunks. */
function chooseDocuments({ structuredQueryResult, chunks, stacks }: WholeDocumentsRequest): ChosenDocument[] {
  const names = structuredQueryResult?.documentReferences ?? []
  if (names.length === 0)
    return documentsOf(chunks)
  const named = names.map((name) => {
    const hits = chunks.filter(({ metadata: { itemId, documentMetadata } }) => [documentMetadata?.fileName, documentMetadata?.filePath, itemId].includes(name))
    return hits.length > 0 ? documentsOf(hits) : [{ reference: name, stackIds: stacks.map(({ id }) => id) }]
  })
  // Further files of a name must not push out one of another name.
  const all = [...named.map(([first]) => first!), ...named.flatMap(([, ...others]) => others)]
  // One may be named twice, such as by its path, too.
  return [...new Map(all.map(document => [JSON.stringify(document), document])).values()]
}

/** Whole documents in the place of chunks, when the question asks for them. Where one cannot be had, the other chunks stay behind them. Empty when the chunks have to do. */
export async function findWholeDocuments(request: WholeDocumentsRequest): Promise<FoundChunk[]> {
  const { structuredQueryResult, fullContentContextLimit, chunks, stacks, piiModelInfo, signal } = request
  if (structuredQueryResult?.contentContext !== 'fullContent' || fullContentContextLimit <= 0)
    return []
  const chosen = chooseDocuments(request)
  const documents = await Promise.all(chosen.slice(0, fullContentContextLimit).map(async ({ reference, stackIds }) => {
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
  // More may be chosen than are allowed.
  const isLacking = found.length < chosen.length
  return [
    ...found,
    ...chunks.filter(chunk =>
      isLacking && !found.some(({ knowledgeStackId, metadata }) => knowledgeStackId === chunk.knowledgeStackId && metadata.itemId === chunk.metadata.itemId),
    ),
  ]
}
