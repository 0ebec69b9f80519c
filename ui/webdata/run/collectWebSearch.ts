import type { MiddlewareContext } from '#ui/chat/request/requestContext.ts'
import type { RTDSource } from '#ui/data/schema/selections.ts'
import type { SearchInfo } from '../searchInfo.ts'
import type { RTDRunResult } from './runRTD.ts'
import { sourcesIn } from '#ui/chat/citations/citedSources.ts'
import { withTools } from '#ui/chat/request/requestSteps.ts'
import { storedSearches } from '#ui/chat/split/storedSearches.ts'
import { setWaitingMessage } from '#ui/core/conversations/waitingMessages.ts'
import { logDebug } from '#ui/core/log/log.ts'
import { RTD_SEARCH_TOOL_ID } from '#ui/models/call/internalToolNames.ts'
import { isOfThisBuild } from '../services/searchServices.ts'
import { useTeamSearchProvidersStore } from '../services/teamSearchProviders.ts'
import { numberSources } from './numberSources.ts'
import { findQuestion, resolvePrompt } from './resolvePrompt.ts'
import { runRTD } from './runRTD.ts'
import { searchingReplies } from './searchingReplies.ts'

/** Services that need the desktop program, or that the user's team does not allow, fail, which the reply shows. */
const canSearch = (info: SearchInfo) => isOfThisBuild(info.provider) && useTeamSearchProvidersStore().isAllowed(info)

/** Another reply to the same prompt uses the sources that were found before, unless the web is searched anew. The model is not told of a search that failed. */
async function recallSearch(context: MiddlewareContext): Promise<MiddlewareContext> {
  const prompt = context.lineageMessageNodes.at(-1)
  if (prompt?.role !== 'user' || !prompt.rtdId)
    return context
  const { rtdContext } = context.extraContext
  const isSearchedAnew = rtdContext.rtdInfo?.isEnabled && canSearch(rtdContext.rtdInfo as SearchInfo)
  const run = isSearchedAnew ? undefined : await storedSearches.getRTDById(prompt.rtdId)
  const sources = run?.unwrap(row => row?.sources, () => [])?.filter(({ isSelected }) => isSelected !== false) ?? []
  if (sources.length === 0)
    return { ...context, lineageMessageNodes: [...context.lineageMessageNodes.slice(0, -1), { ...prompt, rtdId: null }] }
  context.report({ rtd: { status: 'success', rtdId: prompt.rtdId }, sources: numberSources(context.lineageMessageNodes, sources) })
  return context
}

/** Searches the web before the model is asked, or gives the model a tool for it. Without a way to search the reply comes all the same. */
export async function collectWebSearch(given: MiddlewareContext): Promise<MiddlewareContext> {
  if (given.extraContext.rtdContext.rtdInfo?.isEnabled)
    await useTeamSearchProvidersStore().load()
  const context = await recallSearch(given)
  const { extraContext: { rtdContext, streamingNode, crewContext, personaContext }, lineageMessageNodes, modelUsageSourceMetadata, signal } = context
  const rtdInfo = rtdContext.rtdInfo as SearchInfo | null | undefined
  if (!rtdInfo?.isEnabled)
    return context
  const { prompt } = resolvePrompt(lineageMessageNodes)
  const question = findQuestion(context)
  if (!question) {
    logDebug('middlewareRTDCollector: skipping due to', 'missing visible user query')
    return context
  }

  const isGoingOn = lineageMessageNodes.at(-1)?.id === streamingNode.id
  const run = { ...modelUsageSourceMetadata, lineageMessageNodes, crewContext, personaContext, question, rtdInfo, modelInfo: rtdContext.modelInfo }
  const tellWaiting = () => setWaitingMessage(streamingNode.id, 'waitingMessage.fetchingWebResults')
  /** A reply that goes on keeps what it has cited. */
  const earlierSources = isGoingOn ? sourcesIn(streamingNode) : []
  /** Answers by which numbers the reply can cite the sources. */
  function report({ status, rtdId, errorMessage }: RTDRunResult, sources: RTDSource[]): number[] {
    const numbered = numberSources(lineageMessageNodes, sources)
    context.report({ rtd: { status, rtdId, errorMessage }, ...sources.length > 0 && { sources: [...earlierSources, ...numbered] } })
    return numbered.map(({ number }) => number)
  }

  const isPossible = canSearch(rtdInfo)
  if (rtdInfo.mode === 'pull' && isPossible) {
    const { createRTDSearchTool } = await import('./searchTool.ts')
    const onStart = () => {
      tellWaiting()
      searchingReplies.add(streamingNode.id)
    }
    const onEnd = () => void searchingReplies.delete(streamingNode.id)
    return withTools(context, { [RTD_SEARCH_TOOL_ID]: createRTDSearchTool({ ...run, onStart, onEnd, onResult: report }) })
  }
  // A reply that is continued has its search already. Where no search is possible, earlier sources stay, too.
  if ((isGoingOn && streamingNode.rtdId) || (!isPossible && prompt?.rtdId))
    return context

  tellWaiting()
  // No model is paid to write a query that is not searched.
  const result = await runRTD({ ...run, query: isPossible ? rtdInfo.customSearchQuery : question, signal })
  report(result, result.sources)
  if (!result.rtdId)
    return context
  return { ...context, lineageMessageNodes: lineageMessageNodes.map(node => node === prompt ? { ...node, rtdId: result.rtdId! } : node) }
}
