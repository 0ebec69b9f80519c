/*
 * Adds the data of the chosen live contexts to a request before it goes to the model. The rows are
 * split in two: pulled ones become tools that the model may call, pushed ones are fetched now and
 * saved as results. The ids of saved results go to the reply through report and to the prompt in
 * the returned lineage. Without a choice or a prompt, or if the rows cannot be read, the context
 * comes back as it was.
 */
import type { MiddlewareContext } from '#ui/chat/request/requestContext.ts'
import type { LiveContextRow } from '#ui/data/schema/schema.ts'
import type { Trouble } from '../request/tellTroubles.ts'
import { cutAnswer, isCutAnswer } from '#ui/chat/request/cutAnswers.ts'
import { withTools } from '#ui/chat/request/requestSteps.ts'
import { timeForModels } from '#ui/chat/request/timeForModels.ts'
import { USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { setWaitingMessage } from '#ui/core/conversations/waitingMessages.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError, logInfo } from '#ui/core/log/log.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { substituteEnvVars } from '#ui/data/environments/substituteEnvVars.ts'
import { findLiveContextsByIds, saveLiveContextResults } from '#ui/data/tools/liveContexts.ts'
import { tellTroubles } from '../request/tellTroubles.ts'
import { createLiveContextTools } from './liveContextTool.ts'
import { needsValues } from './placeholders.ts'
import { prepareLiveContextRequest, sendLiveContextRequest } from './requestLiveContext.ts'

/**
 * Shared by all requests and not emptied here, so the notice stays silent for an id until the
 * program is loaded again.
 */
const toldAsCut = new Set<string>()

/** Said once for each live context: its answer will be as long with the next prompt. */
function tellIfCut({ id, name }: LiveContextRow, content: string): void {
  if (!isCutAnswer(content) || toldAsCut.has(id))
    return
  toldAsCut.add(id)
  useAppToast().add({ severity: 'warn', summary: t('toolCall.wasCut', { call: name || t('liveContexts.untitled') }), life: 8000 })
}

/** Fetches the chosen live contexts for the last prompt, or gives the model tools for them. One that fails is left out. */
export async function collectLiveContexts(context: MiddlewareContext): Promise<MiddlewareContext> {
  const { extraContext: { liveContextsContext, combinedEnvVars, streamingNode }, lineageMessageNodes, signal } = context
  const { liveContextIds = [], mode } = liveContextsContext?.liveContextsInfo ?? {}
  const prompt = lineageMessageNodes.findLast(({ role }) => role === USER_ROLE)
  if (liveContextIds.length === 0 || !prompt)
    return context
  const found = await findLiveContextsByIds(liveContextIds)
  if (found.isErr) {
    logError('middlewareLiveContextsCollector: Error fetching live contexts', found.error)
    return context
  }
  // The mode of the split wins over the live context's own, which counts only if the split has
  // none. One that needs values is pulled whatever the mode.
  const isPulled = (liveContext: LiveContextRow) => (mode ?? liveContext.extras?.mode) === 'pull' || needsValues(liveContext)
  const substitute = (text: string) => substituteEnvVars(text, combinedEnvVars)
  const pulled = found.value.filter(isPulled)
  // If the reply itself ends the lineage, it is being continued and keeps the ids that it has.
  // Otherwise the list starts empty.
  const isGoingOn = lineageMessageNodes.at(-1)?.id === streamingNode.id
  const resultIds = [...isGoingOn ? streamingNode.liveContextResultsIds ?? [] : []]
  // Tools may report later, so the ids add up in one list and the whole of it is sent each time:
  // after a, a report of b sends a and b. The copy keeps later additions out of what was already
  // sent.
  const report = (ids: string[]) => {
    resultIds.push(...ids)
    context.report({ liveContexts: { liveContextResultsIds: [...resultIds] } })
  }
  // Done before the early return below, so that a continued reply still has its tools.
  const collected = pulled.length > 0 ? withTools(context, createLiveContextTools(pulled, { substitute, messageId: prompt.id, report })) : context

  const pushed = found.value.filter(liveContext => !isPulled(liveContext))
  // A continued reply has its data already.
  if (pushed.length === 0 || resultIds.length > 0)
    return collected

  const troubles: Trouble[] = []
  // All are fetched at once. Each catches its own error and gives an empty list, so one failure
  // does not spoil the others.
  const results = await Promise.all(pushed.map(async (liveContext) => {
    const { id, name, payload, prompt: instruction } = liveContext
    try {
      const request = { payload, substitute, signal }
      // The message below needs the prepared address for its domain. An address that cannot be
      // parsed throws there and is told like a failed fetch.
      const prepared = prepareLiveContextRequest(request)
      setWaitingMessage(streamingNode.id, 'waitingMessage.fetchingLiveContexts', { domain: new URL(prepared.url).hostname })
      const answer = await sendLiveContextRequest(prepared, request)
      // Text goes in as it is only if a processing function is set; without one, the answer ok is
      // written with its JSON quotes. JSON.stringify gives undefined for undefined, which becomes
      // empty text.
      const content = cutAnswer(payload.processingFunction?.trim() && typeof answer === 'string' ? answer : JSON.stringify(answer) ?? '')
      tellIfCut(liveContext, content)
      const fetchedAt = timeForModels()
      return [{ liveContextId: id, messageId: prompt.id, data: { content, prompt: substitute(instruction ?? ''), fetchedAt }, isSelected: true }]
    }
    catch (error) {
      // A cancelled request is no trouble to tell: it ends the whole step.
      signal.throwIfAborted()
      logError('middlewareLiveContextsCollector: Error fetching live context', name, error)
      troubles.push({ id, name: name || t('liveContexts.untitled'), reason: error instanceof Error ? error.message : String(error) })
      return []
    }
  }))
  tellTroubles(pushed.map(({ id }) => id), troubles, count => t('liveContexts.notFetched', {}, count))
  const saved = await saveLiveContextResults(results.flat())
  // Without saved results there is nothing to link, but the tools for pulled live contexts still
  // go along.
  if (saved.isErr || saved.value.length === 0)
    return collected
  const liveContextResultsIds = saved.value.map(({ id }) => id)
  logInfo('middlewareLiveContextsCollector', liveContextResultsIds.length)
  report(liveContextResultsIds)
  // The prompt is replaced by a copy with the new ids; the node and the list in the given context
  // stay unchanged.
  return { ...collected, lineageMessageNodes: lineageMessageNodes.map(node => node === prompt ? { ...node, liveContextResultsIds } : node) }
}
