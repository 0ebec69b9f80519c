import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import type { EnvironmentVariable } from '#ui/core/environments/environmentConfig.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { StructuredQueryResult } from '#ui/webdata/query/generateStructuredQuery.ts'
import type { FoundChunk } from './foundChunk.ts'
import type { EffectiveStacksInfo } from './querySettings.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatList } from '#ui/core/i18n/languageFormats.ts'
import { logError } from '#ui/core/log/log.ts'
import { useNotificationLogger } from '#ui/core/log/notificationLogger.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { useModelSquadStore } from '#ui/models/squad/modelSquadStore.ts'
import { synthesizeSearchQuery } from '#ui/webdata/query/synthesizeSearchQuery.ts'
import { isLeftHalfway } from '../composing/queuedItems.ts'
import { isSearchable } from '../records/indexState.ts'
import { fetchKnowledgeStacksByIds } from '../records/knowledgeStacks.ts'
import { hasClassicStore } from '../records/nextGenMarker.ts'
import { knowledgeStackQueryDefaults } from './querySettings.ts'
import { searchStack } from './searchKnowledgeStack.ts'
import { findWholeDocuments } from './wholeDocuments.ts'

export interface StacksQuery {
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

/** The warning stays until the user closes it: a reply without the stacks looks like any other. */
function warn(stage: string, message: string, knowledgeStackId?: string): void {
  useAppToast().add({ severity: 'warn', summary: t('knowledgeStack.sources.notUsed'), detail: message })
  void useNotificationLogger().exposeWarn({ message, metadata: { type: 'ks', stage, knowledgeStackId } })
}

/** Whether the stack is composed from the beginning, so that only a part of it can be found. A stack that only takes in changes keeps its chunks meanwhile. */
const isComposedAnew = (stack: KnowledgeStackRow) => stack.status === 'processing' && !stack.vectorInfo?.totalChunks && !hasClassicStore(stack)

const told = new Set<string>()

/** For warnings that may hold for weeks: the user need not read them with every reply. */
export function warnOnce(key: string, message: string, knowledgeStackId?: string): void {
  if (!told.has(key))
    warn('search', message, knowledgeStackId)
  told.add(key)
}

function tellMissingPart(stack: KnowledgeStackRow): void {
  if (isComposedAnew(stack))
    return warn('search', t('knowledgeStack.sources.onlyPart', { stack: stack.title }), stack.id)
  if (isLeftHalfway(stack))
    warnOnce(stack.id, t('knowledgeStack.sources.onlyHalf', { stack: stack.title }), stack.id)
}

/** A stack that has yet to be composed may stay so for weeks, so the user is told once. */
function tellNotSearched(stack: KnowledgeStackRow, reason: string): void {
  const message = t('knowledgeStack.sources.notSearched', { stack: stack.title, reason })
  if (isSearchable(stack) || stack.status === 'processing')
    warn('search', message, stack.id)
  else
    warnOnce(`${stack.id} ${reason}`, message, stack.id)
}

const isPiiFailure = (error: Error) => error.message.includes('PII scrubbing')

/** What the chosen stacks hold on a question. Throws only when it was stopped; a stack that fails is left out, and the user can read why. */
export async function queryKnowledgeStacks(
  { query, settings, onWaitingMessageUpdate, modelInfo, signal, ...context }: StacksQuery,
): Promise<StacksQueryResult> {
  const { numberOfChunks, similarityThreshold, searchType, synthesizePrompt, enablePiiScrubbing, fullContentContextLimit, rerankModel } = settings
  signal.throwIfAborted()
  const rows = await fetchKnowledgeStacksByIds(settings.knowledgeStackIds)
  const stacks = settings.knowledgeStackIds.flatMap(id => rows.find(row => row.id === id) ?? [])
  // A chat keeps the ids of deleted stacks: for them no model needs to be asked.
  if (stacks.length === 0)
    return { chunks: [], totalChunksRetrieved: 0, searchQuery: query, fullContentDocumentReferences: [] }

  function failScrubbing(error: Error, searchQuery: string): StacksQueryResult {
    logError('Nothing from knowledge stacks goes along, since PII scrubbing failed', error)
    warn('piiScrubbing', t('knowledgeStack.sources.nothingSent', { reason: error.message }))
    return { chunks: [], totalChunksRetrieved: 0, searchQuery, fullContentDocumentReferences: [], piiScrubbingError: true }
  }

  let piiModelInfo: ModelInfo | undefined
  if (enablePiiScrubbing) {
    onWaitingMessageUpdate?.('waitingMessage.scrubbingPIIData')
    const found = await useModelSquadStore().findPIIScrubbingModel()
    if (found.isErr)
      return failScrubbing(found.error, query)
    piiModelInfo = found.value
  }

  let searchQuery = query
  let structuredQueryMetadata: StructuredQueryResult | undefined
  if (modelInfo && (synthesizePrompt || fullContentContextLimit > 0)) {
    const written = await synthesizeSearchQuery({
      ...context,
      originalQuery: query,
      synthesizeType: synthesizePrompt ? 'explicit' : 'implicit',
      modelInfo,
      onWaitingMessageUpdate,
      signal,
    })
    structuredQueryMetadata = written.structuredQueryResult
    // Unless the user wants the query rewritten, the model only judges how much to bring.
    if (synthesizePrompt)
      searchQuery = written.searchQuery
  }

  onWaitingMessageUpdate?.('waitingMessage.queryingKnowledgeStack')
  const found: FoundChunk[] = []
  /** The stacks that had anything to offer. */
  const answering: string[] = []
  const vectors = new Map<string, Promise<number[]>>()
  for (const stack of stacks) {
    const search = { query: searchQuery, matchCount: numberOfChunks, searchType, enablePiiScrubbing, piiModelInfo, rerankModel, signal, vectors }
    let result = await searchStack(stack, search)
    signal.throwIfAborted()
    if (result.isErr && searchType === 'hybrid' && !isPiiFailure(result.error)) {
      // A search by words works without the embedding service.
      const { message: reason } = result.error
      result = await searchStack(stack, { ...search, searchType: 'keyword' })
      signal.throwIfAborted()
      if (result.isOk)
        warn('search', t('knowledgeStack.sources.onlyWords', { stack: stack.title, reason }), stack.id)
    }
    if (result.isOk) {
      tellMissingPart(stack)
      found.push(...result.value.filter(({ similarity }) => similarity >= similarityThreshold).map(chunk => ({ ...chunk, knowledgeStackName: stack.title })))
      if (result.value.length > 0)
        answering.push(stack.title)
      continue
    }
    if (enablePiiScrubbing && isPiiFailure(result.error))
      return failScrubbing(result.error, searchQuery)
    logError('A knowledge stack could not be searched', { knowledgeStackId: stack.id, error: result.error })
    tellNotSearched(stack, result.error.message)
  }

  const documents = await findWholeDocuments({
    structuredQueryResult: structuredQueryMetadata,
    fullContentContextLimit,
    chunks: found,
    stacks,
    piiModelInfo,
    signal,
  })
  const chunks = documents.length > 0 ? documents : found
  // Tells that nothing was close enough, but not at the lowest threshold, which leaves out what nobody would miss, nor for a model that searches by itself: it may ask in other words.
  if (chunks.length === 0 && answering.length > 0 && similarityThreshold > knowledgeStackQueryDefaults.similarityThreshold.low && settings.mode === 'push') {
    warnOnce(
      `${context.chatSplitId} ${settings.knowledgeStackIds} ${similarityThreshold}`,
      t('knowledgeStack.sources.nothingClose', { stack: formatList(answering) }),
    )
  }
  return {
    chunks,
    totalChunksRetrieved: found.length,
    searchQuery,
    structuredQueryMetadata,
    fullContentDocumentReferences: documents.filter(({ isFullContent }) => isFullContent).map(({ metadata }) =>
      String(metadata.documentMetadata.filePath ?? metadata.itemId),
    ),
  }
}
