/*
 * Takes the context of a chat request and hands it on unchanged, with resolved stack settings,
 * with search tools, or with a prompt that names a stored record of chunks. In the direct path the
 * question goes to queryKnowledgeStacks, keepChunks saves what was found, and the record's id goes
 * into both the report and the prompt node. Changes to the context are made in copies, so the
 * caller's object keeps its fields.
 */
import type { MiddlewareContext } from '#ui/chat/request/requestContext.ts'
import { withTools } from '#ui/chat/request/requestSteps.ts'
import { setWaitingMessage } from '#ui/core/conversations/waitingMessages.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logDebug } from '#ui/core/log/log.ts'
import { findQuestion, resolvePrompt } from '#ui/webdata/run/resolvePrompt.ts'
import { keepChunks } from './keptChunks.ts'
import { resolveEffectiveKnowledgeStacksInfo } from './querySettings.ts'
import { queryKnowledgeStacks } from './queryStacks.ts'
import { warnOnce } from './searchWarnings.ts'

/** Searches the chosen stacks before the model is asked, or gives the model tools for it. Whatever fails, the reply comes. */
export async function collectKnowledgeStacks(context: MiddlewareContext): Promise<MiddlewareContext> {
  const { extraContext, lineageMessageNodes, modelUsageSourceMetadata: { conversationId, chatSplitId }, signal } = context
  const { knowledgeStacksContext, streamingNode, combinedEnvVars, crewContext, personaContext } = extraContext
  const { prompt } = resolvePrompt(lineageMessageNodes)
  const query = findQuestion(context)
  if (!knowledgeStacksContext.knowledgeStacksInfo?.knowledgeStackIds.length)
    return context
  if (!globalThis.desktopApi) {
    warnOnce(chatSplitId, t('knowledgeStack.sources.desktopOnly'))
    return context
  }

  const settings = await resolveEffectiveKnowledgeStacksInfo(knowledgeStacksContext.knowledgeStacksInfo)
  // Later steps get the settings by which the stacks are searched in the end.
  const resolved = { ...context, extraContext: { ...extraContext, knowledgeStacksContext: { ...knowledgeStacksContext, knowledgeStacksInfo: settings } } }
  // Checked before the mode is looked at, so a request without a question gets no search tools
  // either.
  if (!query || !conversationId || !chatSplitId)
    return resolved
  const { modelInfo } = knowledgeStacksContext
  const onWaitingMessageUpdate = (key: string) => setWaitingMessage(streamingNode.id, key)
  const search = { settings, conversationId, chatSplitId, lineageMessageNodes, modelInfo, combinedEnvVars, crewContext, personaContext, onWaitingMessageUpdate }

  if (settings.mode === 'mcp_server') {
    const { createKnowledgeStackTools } = await import('./stackTools.ts')
    return withTools(resolved, createKnowledgeStackTools({ ...search, report: context.report }))
  }
  // A reply that is being continued has its chunks already.
  if (streamingNode.knowledgeStackChunksId && lineageMessageNodes.at(-1)?.id === streamingNode.id)
    return resolved

  const found = await queryKnowledgeStacks({ ...search, query, signal })
  if (found.chunks.length === 0) {
    logDebug('middlewareKnowledgeStacksCollector: No relevant chunks found')
    return resolved
  }
  // An abort during the search ends here, before a record is written that no reply would name.
  signal.throwIfAborted()
  const knowledgeStackChunksId = await keepChunks(found, settings)
  // Reported even if saving failed: the id is then undefined, but the stacks and the count still
  // arrive.
  context.report({
    knowledgeStacks: {
      knowledgeStackIds: settings.knowledgeStackIds,
      chunksRetrieved: found.totalChunksRetrieved,
      knowledgeStackChunksId,
      structuredQueryMetadata: found.structuredQueryMetadata,
    },
  })
  if (!knowledgeStackChunksId)
    return resolved
  // Nodes are compared by identity, so the prompt must be the very object from
  // lineageMessageNodes; a copy would match nothing and the id would be lost.
  return { ...resolved, lineageMessageNodes: lineageMessageNodes.map(node => node === prompt ? { ...node, knowledgeStackChunksId } : node) }
}
