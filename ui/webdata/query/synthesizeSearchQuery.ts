import type { StructuredQueryResult, StructuredSynthesisRequest } from './generateStructuredQuery.ts'
import { logDebug, logWarn } from '#ui/core/log/log.ts'
import { buildKnowledgeQueryPrompt } from '#ui/models/prompts/promptBuilders.ts'
import { useSynthesizedQueryGenerator } from './useSynthesizedQueryGenerator.ts'

interface SearchQueryRequest extends Omit<StructuredSynthesisRequest, 'synthesizePrompt'> {
  /** Gets the catalogue key of what the reply waits for. */
  onWaitingMessageUpdate?: (key: string) => void
}

/** The query for a search in knowledge stacks. Whatever fails, the search goes on: at worst with the user's own words. */
export async function synthesizeSearchQuery(
  { onWaitingMessageUpdate, ...asked }: SearchQueryRequest,
): Promise<{ searchQuery: string, structuredQueryResult?: StructuredQueryResult }> {
  onWaitingMessageUpdate?.('waitingMessage.synthesizingQuery')
  const request = { ...asked, synthesizePrompt: await buildKnowledgeQueryPrompt() }
  // The client library is large, and few prompts need it here.
  const { generateStructuredQuery } = await import('./generateStructuredQuery.ts')
  const structured = await generateStructuredQuery(request)
  request.signal?.throwIfAborted()
  const structuredQuery = structured.isOk ? structured.value.synthesizedQuery.trim() : ''
  if (structured.isOk && structuredQuery) {
    logDebug('synthesizeSearchQuery: Query metadata:', structured.value)
    return { searchQuery: structuredQuery, structuredQueryResult: structured.value }
  }
  // A model that was too slow for this would only take as long for the simple query.
  if (structured.isErr && structured.error.name === 'TimeoutError')
    return { searchQuery: request.originalQuery }
  logWarn('synthesizeSearchQuery: Structured query failed, falling back to simple synthesis')
  const simple = await useSynthesizedQueryGenerator(request.conversationId, request.chatSplitId).generateQuery(request)
  request.signal?.throwIfAborted()
  return { searchQuery: simple.unwrap(query => query, () => '') || request.originalQuery }
}
