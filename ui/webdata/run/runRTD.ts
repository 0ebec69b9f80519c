import type { ExtraContext } from '#ui/chat/request/requestContext.ts'
import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { RTDSource } from '#ui/data/schema/selections.ts'
import type { SearchInfo } from '../searchInfo.ts'
import { withoutStickyPrompt } from '#ui/chat/request/stickyPrompt.ts'
import { timeForModels } from '#ui/chat/request/timeForModels.ts'
import { storedSearches } from '#ui/chat/split/storedSearches.ts'
import { useMessageTree } from '#ui/chat/tree/useMessageTree.ts'
import { logError, logWarn } from '#ui/core/log/log.ts'
import { beginningOf } from '#ui/core/texts/beginningOf.ts'
import { updateConversationTextMessage } from '#ui/data/conversations/messages.ts'
import { saveConversationTextMessageRTD } from '#ui/data/conversations/realTimeDataRows.ts'
import { buildWebQueryPrompt } from '#ui/models/prompts/promptBuilders.ts'
import { useSynthesizedQueryGenerator } from '../query/useSynthesizedQueryGenerator.ts'
import { dispatchProvider } from '../services/searchServices.ts'
import { resolvePrompt } from './resolvePrompt.ts'

export interface RTDRun extends Pick<ExtraContext, 'crewContext' | 'personaContext'> {
  conversationId: string
  chatSplitId: string
  lineageMessageNodes: MessageNode[]
  rtdInfo: SearchInfo
  /** Writes the query where none is given. */
  modelInfo: ModelInfo
  /** What the query is written for, unless the last prompt is the question. */
  question?: string
  /** Searched as it stands. */
  query?: string
  additionalCustomQuery?: string
  /** With false, the search is not stored. */
  persist?: boolean
  signal: AbortSignal
}

export interface RTDRunResult {
  status: 'success' | 'error'
  /** The stored record; absent when nothing was stored. */
  rtdId?: string
  synthesizedQuery?: string
  sources: RTDSource[]
  errorMessage?: string
}

/** Services refuse longer queries. */
const MAX_QUERY_LENGTH = 400

/** The query that is searched. A failure to write one is no reason not to search. */
async function findQuery(
  { question, query, rtdInfo, additionalCustomQuery, conversationId, chatSplitId, ...context }: RTDRun,
): Promise<string> {
  const { requestedQuery, visibleUserQuery, didSanitizeRequestedQuery } = resolvePrompt(context.lineageMessageNodes, query)
  // The user's own query may end with what to leave out: it is not cut.
  if (requestedQuery && !didSanitizeRequestedQuery)
    return query === rtdInfo.customSearchQuery ? requestedQuery : beginningOf(requestedQuery, MAX_QUERY_LENGTH)
  const originalQuery = question ?? visibleUserQuery
  if (!originalQuery)
    return ''
  const written = await useSynthesizedQueryGenerator(conversationId, chatSplitId)
    .generateQuery({ ...context, originalQuery, synthesizePrompt: await buildWebQueryPrompt(additionalCustomQuery) })
  if (written.isErr && !context.signal.aborted)
    logWarn('The query could not be written; the prompt is searched as it is', written.error.message)
  return beginningOf(written.unwrap(text => text, () => '') || withoutStickyPrompt(originalQuery), MAX_QUERY_LENGTH)
}

/** Stores a search and notes its id in the prompt that it was for. The reply gets the id from its own run. */
async function persistRTD(
  { lineageMessageNodes, chatSplitId, rtdInfo }: RTDRun,
  found: { synthesizedQuery: string, sources?: RTDSource[], extras?: Record<string, unknown> },
): Promise<string | undefined> {
  const saved = await saveConversationTextMessageRTD([{ ...found, provider: rtdInfo.provider! }])
  const rtdId = saved.isOk ? saved.value[0]?.id : undefined
  if (!rtdId) {
    logError('rtdService.persistRTD: Failed to save RTD', saved.isErr && saved.error)
    return undefined
  }
  const { prompt } = resolvePrompt(lineageMessageNodes)
  // Runs outside of a chat bring messages without ids.
  if (prompt?.id) {
    const linked = await updateConversationTextMessage(prompt.id, { rtdId })
    if (linked.isErr)
      logError('rtdService.persistRTD: Failed to persist rtdId on user message', linked.error)
    const shown = useMessageTree(chatSplitId).findNodeInTree(prompt.id)
    if (shown)
      shown.rtdId = rtdId
  }
  return rtdId
}

/** The addresses of the pages that the user has taken out of what other replies to the same prompt rest on. */
async function findTakenOut({ lineageMessageNodes, chatSplitId }: RTDRun): Promise<Set<string>> {
  const { prompt, lastUserNode } = resolvePrompt(lineageMessageNodes)
  // In a crew, replies hang at prompts of their own.
  const prompts = [...new Set([prompt?.id, lastUserNode?.id])]
  const replies = prompts.flatMap(id => (id && useMessageTree(chatSplitId).findNodeInTree(id)?.children) || [])
  const runs = await Promise.all(replies.flatMap(({ rtdId }) => rtdId ?? []).map(storedSearches.getRTDById))
  const sources = runs.flatMap(run => run.unwrap(row => row?.sources ?? [], () => []))
  return new Set(sources.filter(({ isSelected }) => isSelected === false).map(({ url }) => url))
}

/** One search of the web for a turn. Throws only when it was stopped: every other failure is part of the answer. */
export async function runRTD(run: RTDRun): Promise<RTDRunResult> {
  const { rtdInfo, persist = true, signal } = run
  const failed = (errorMessage: string): RTDRunResult => ({ status: 'error', sources: [], errorMessage })
  signal.throwIfAborted()
  if (!rtdInfo.provider)
    return failed('Missing RTD provider config')
  const synthesizedQuery = await findQuery(run)
  signal.throwIfAborted()
  if (!synthesizedQuery)
    return failed('Empty RTD query')

  let found: RTDSource[]
  let sources: RTDSource[]
  try {
    const takenOut = await findTakenOut(run)
    found = await dispatchProvider(synthesizedQuery, rtdInfo, signal)
    sources = found.filter(({ url }) => !takenOut.has(url))
  }
  catch (error) {
    signal.throwIfAborted()
    const errorMessage = (error as Error).message || 'Failed to fetch Real-Time Data'
    const rtdId = persist ? await persistRTD(run, { synthesizedQuery, extras: { status: 'error', responseError: errorMessage } }) : undefined
    return { ...failed(errorMessage), rtdId, synthesizedQuery }
  }
  signal.throwIfAborted()
  const searchedAt = timeForModels()
  // Without any source, the model would be told that the web has nothing. Those without an address do not count as taken out by the user.
  const kept = sources.length > 0 ? sources : found.map(({ id }) => ({ id, url: '', title: '', isSelected: false, isRemoved: true }))
  const rtdId = persist ? await persistRTD(run, { synthesizedQuery, sources: kept, extras: { searchedAt } }) : undefined
  return { status: 'success', rtdId, synthesizedQuery, sources }
}
