import type { ExtraContext } from '#ui/chat/request/requestContext.ts'
import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import type { EnvironmentVariable } from '#ui/data/environments/environmentConfig.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { StructuredQueryResult } from '#ui/webdata/query/generateStructuredQuery.ts'
import type { FoundChunk } from './foundChunk.ts'
import type { EffectiveStacksInfo } from './querySettings.ts'
import type { StackSearch } from './searchKnowledgeStack.ts'
import { withoutStickyPrompt } from '#ui/chat/request/stickyPrompt.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { useModelSquadStore } from '#ui/models/squad/modelSquadStore.ts'
import { synthesizeSearchQuery } from '#ui/webdata/query/synthesizeSearchQuery.ts'
import { fetchKnowledgeStacksByIds } from '../records/knowledgeStacks.ts'
import { searchStack } from './searchKnowledgeStack.ts'
import { tellMissingPart, tellNothingClose, tellNothingSent, tellNotSearched, tellOnlyWords } from './searchWarnings.ts'
import { findWholeDocuments } from './wholeDocuments.ts'

export interface StacksQuery extends Pick<ExtraContext, 'crewContext' | 'personaContext'> {
  query: string
  settings: EffectiveStacksInfo
  conversationId: string
  chatSplitId: string
  lineageMessageNodes: readonly MessageNode[]
  /** Writes a better query, and judges whether whole documents are needed. */
  modelInfo?: ModelInfo
  combinedEnvVars?: EnvironmentVariable[]
  /** Gets the catalogue key of what the reply waits for. */
  onWaitingMessageUpdate?: (key: string) => void
  signal: AbortSignal
}

export interface StacksQueryResult {
  chunks: FoundChunk[]
  /** How many chunks fitted well enough, also when whole documents took their place. */
  totalChunksRetrieved: number
  searchQuery: string
  structuredQueryMetadata?: StructuredQueryResult
  /** Paths of the documents that are given whole. */
  fullContentDocumentReferences: string[]
  /** Personal data could not be removed, so nothing is given at all. */
  piiScrubbingError?: true
}

const isPiiFailure = (error: Error) => error.message.includes('PII scrubbing')

/** What the chosen stacks hold on a question. Throws only when it was stopped; a stack that fails is left out, and the user can read why. */
export async function queryKnowledgeStacks(request: StacksQuery): Promise<StacksQueryResult> {
  const { query, settings, conversationId, onWaitingMessageUpdate, signal } = request
  signal.throwIfAborted()
  const rows = await fetchKnowledgeStacksByIds(settings.knowledgeStackIds)
  const stacks = settings.knowledgeStackIds.flatMap(id => rows.find(row => row.id === id) ?? [])
  // A chat keeps the ids of deleted stacks: for them no model needs to be asked.
  if (stacks.length === 0)
    return { chunks: [], totalChunksRetrieved: 0, searchQuery: query, fullContentDocumentReferences: [] }

  const scrubber = await findScrubbingModel(request)
  if (scrubber.isErr)
    return withholdAll(scrubber.error, query)
  const piiModelInfo = scrubber.value
  const { searchQuery: written, structuredQueryResult } = await writeQuery(request)
  const searchQuery = withoutStickyPrompt(written)

  onWaitingMessageUpdate?.('waitingMessage.queryingKnowledgeStack')
  const searched = await searchStacks(stacks, settings, { query: searchQuery, conversationId, piiModelInfo, signal })
  if (searched.isErr)
    return withholdAll(searched.error, searchQuery)
  const { found, answering } = searched.value

  const { fullContentContextLimit } = settings
  const documents = await findWholeDocuments({ structuredQueryResult, fullContentContextLimit, chunks: found, stacks, piiModelInfo, signal })
  const chunks = documents.length > 0 ? documents : found
  if (chunks.length === 0 && answering.length > 0)
    tellNothingClose(request.chatSplitId, settings, answering)
  return {
    chunks,
    totalChunksRetrieved: found.length,
    searchQuery,
    structuredQueryMetadata: structuredQueryResult,
    fullContentDocumentReferences: documents.filter(({ isFullContent }) => isFullContent).map(({ metadata }) =>
      String(metadata.documentMetadata.filePath ?? metadata.itemId),
    ),
  }
}

/** The model that removes personal data from what is found, if the settings want that. */
async function findScrubbingModel({ settings, onWaitingMessageUpdate }: StacksQuery): Promise<Result<ModelInfo | undefined>> {
  if (!settings.enablePiiScrubbing)
    return Result.ok(undefined)
  onWaitingMessageUpdate?.('waitingMessage.scrubbingPIIData')
  return useModelSquadStore().findPIIScrubbingModel()
}

/** Gives nothing at all, since it might hold personal data. */
function withholdAll(error: Error, searchQuery: string): StacksQueryResult {
  logError('Nothing from knowledge stacks goes along, since PII scrubbing failed', error)
  tellNothingSent(error.message)
  return { chunks: [], totalChunksRetrieved: 0, searchQuery, fullContentDocumentReferences: [], piiScrubbingError: true }
}

/** What the stacks are searched for, and a model's judgement of how much to bring. */
async function writeQuery(
  { query, settings, modelInfo, ...context }: StacksQuery,
): Promise<{ searchQuery: string, structuredQueryResult?: StructuredQueryResult }> {
  const { synthesizePrompt, fullContentContextLimit } = settings
  const isModelNeeded = synthesizePrompt || fullContentContextLimit > 0
  if (!modelInfo || !isModelNeeded)
    return { searchQuery: query }
  const written = await synthesizeSearchQuery({ ...context, originalQuery: query, synthesizeType: synthesizePrompt ? 'explicit' : 'implicit', modelInfo })
  // Unless the user wants the query rewritten, the model only judges how much to bring.
  return synthesizePrompt ? written : { ...written, searchQuery: query }
}

/** Searches one stack after the other. Fails only where personal data could not be removed. */
async function searchStacks(
  stacks: KnowledgeStackRow[],
  { numberOfChunks: matchCount, similarityThreshold, searchType, enablePiiScrubbing, rerankModel }: EffectiveStacksInfo,
  asked: Pick<StackSearch, 'query' | 'conversationId' | 'piiModelInfo'> & { signal: AbortSignal },
): Promise<Result<{ found: FoundChunk[], answering: string[] }>> {
  const search = { ...asked, matchCount, searchType, enablePiiScrubbing, rerankModel, vectors: new Map<string, Promise<number[]>>() }
  const found: FoundChunk[] = []
  /** The stacks that had anything to offer. */
  const answering: string[] = []
  for (const stack of stacks) {
    const result = await searchByWordsAtLeast(stack, search)
    if (result.isOk) {
      tellMissingPart(stack)
      found.push(...result.value.filter(({ similarity }) => similarity >= similarityThreshold).map(chunk => ({ ...chunk, knowledgeStackName: stack.title })))
      if (result.value.length > 0)
        answering.push(stack.title)
      continue
    }
    if (enablePiiScrubbing && isPiiFailure(result.error))
      return Result.err(result.error)
    logError('A knowledge stack could not be searched', { knowledgeStackId: stack.id, error: result.error })
    tellNotSearched(stack, result.error.message)
  }
  return Result.ok({ found, answering })
}

/** A search by words works without the embedding service. */
async function searchByWordsAtLeast(stack: KnowledgeStackRow, search: StackSearch & { signal: AbortSignal }): Promise<Result<FoundChunk[]>> {
  const result = await searchStack(stack, search)
  search.signal.throwIfAborted()
  if (result.isOk || search.searchType !== 'hybrid' || isPiiFailure(result.error))
    return result
  const byWords = await searchStack(stack, { ...search, searchType: 'keyword' })
  search.signal.throwIfAborted()
  if (byWords.isOk)
    tellOnlyWords(stack, result.error.message)
  return byWords
}
