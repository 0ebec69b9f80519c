import type { GeneratedFile, LanguageModelUsage, ProviderMetadata, TextStreamPart, ToolSet } from 'ai'
import type { TokenUsage } from '#ui/data/schema/messageRecords.ts'
import type { ModelRun } from './modelRun.ts'
import type { ResponseSource } from './streamingMessageUpdate.ts'
import { NoOutputGeneratedError, experimental_streamTextLowMemory as streamText } from 'ai'
import { setWaitingMessage } from '#ui/core/conversations/waitingMessages.ts'
import { onBeforeQuit } from '#ui/core/page/onBeforeQuit.ts'
import { toResponseSources } from '../../adapters/citations.ts'
import { attachReasoningProviderOptions } from '../../thinking/reasoningReplayData.ts'
import { describeModelError } from '../refusals/describeModelError.ts'
import { saveRunUsage, startResponseClock, tearsTexts } from './modelRun.ts'
import { addTokenUsage, normalizeTokenUsage } from './normalizeTokenUsage.ts'
import { finishReasonOf } from './replyEnd.ts'

/** Reads a reply piece by piece and reports each piece at once. */
export async function readModelStream(run: ModelRun): Promise<void> {
  const { call, signal, replyParts, report, streamingNodeId } = run
  const runClock = startResponseClock(call)
  let stepClock = startResponseClock(call)
  let hasText = false
  let providerMetadata: ProviderMetadata | undefined
  let modelIdInResponse: string | undefined
  /** What the steps have used, until it is booked. */
  let steps: TokenUsage[] = []
  let answeredRequests = 0
  let endedSteps = 0
  const sources: ResponseSource[] = []
  const files: GeneratedFile[] = []

  const noteToken = () => {
    runClock.noteToken()
    stepClock.noteToken()
  }

  /** A request is paid for once it is answered. Its step ends only when the tools that the model has called are done. */
  function noteUsage(usage: LanguageModelUsage, modelId: string): void {
    answeredRequests++
    steps.push(normalizeTokenUsage(usage)!)
    modelIdInResponse = modelId
  }

  const fail = (error: unknown) => report('error', { error: describeModelError(error), files, sources, finishReason: 'error' })

  /** Answers whether the run is over. */
  function handle(event: TextStreamPart<ToolSet>): boolean {
    switch (event.type) {
      case 'text-delta': {
        if (!hasText && streamingNodeId)
          setWaitingMessage(streamingNodeId, 'waitingMessage.streaming')
        hasText = true
        noteToken()
        const { part, partDelta } = replyParts.addText(event.text)
        report('streaming', { partDelta, newPart: part })
        return false
      }
      case 'text-end':
        if (!tearsTexts(run))
          replyParts.endText()
        report('streaming')
        return false
      case 'reasoning-start': {
        noteToken()
        if (event.providerMetadata?.thinkTags?.wasText) {
          replyParts.turnTextIntoReasoning()
          report('streamingReasoning')
          return false
        }
        const newPart = replyParts.startReasoning()
        replyParts.noteReasoningMetadata(event.providerMetadata)
        report('streamingReasoning', { newPart })
        return false
      }
      case 'reasoning-delta': {
        replyParts.noteReasoningMetadata(event.providerMetadata)
        const added = replyParts.addReasoning(event.text)
        if (added)
          report('streamingReasoning', { partDelta: added.partDelta, newPart: added.part })
        return false
      }
      case 'reasoning-end':
        replyParts.noteReasoningMetadata(event.providerMetadata)
        if (replyParts.endReasoning())
          report('streamingReasoning')
        return false
      case 'tool-call': {
        const newPart = replyParts.addToolCall(event)
        if (newPart)
          report('streaming', { newPart })
        return false
      }
      case 'tool-result':
      case 'tool-error': {
        const newPart = event.type === 'tool-error' ? replyParts.addToolError(event) : replyParts.addToolResult(event, event.output)
        if (newPart)
          report('streaming', { newPart })
        return false
      }
      case 'source':
        sources.push(event)
        return false
      case 'file':
        files.push(event.file)
        // The file is paid for: the user keeps it, however the reply ends.
        report('streaming', { files: [...files] })
        return false
      case 'finish-step': {
        providerMetadata = event.providerMetadata
        endedSteps++
        // Some servers close the connection without saying that the answer has ended: its usage is not noted yet.
        if (endedSteps > answeredRequests)
          noteUsage(event.usage, event.response.modelId)
        if (event.finishReason === 'tool-calls')
          report('finishedStep', { stepUsage: { ...normalizeTokenUsage(event.usage)!, timeToFirstResponseInSec: stepClock.read().timeToFirstResponseInSec } })
        stepClock = startResponseClock(call)
        return false
      }
      case 'finish': {
        const finishReason = finishReasonOf(event)
        // An adapter that was not told why the reply ended says "other", without a `rawFinishReason`.
        if (finishReason === 'error' || (finishReason === 'other' && !event.rawFinishReason)) {
          fail(new NoOutputGeneratedError())
          return true
        }
        const usage = normalizeTokenUsage(event.totalUsage)
        const timing = runClock.read(usage?.completionTokens)
        attachReasoningProviderOptions({ parts: replyParts.parts, reasoningOutputs: replyParts.reasoningOutputs, providerMetadata })
        report('finishedStreaming', {
          usage,
          timing,
          providerMetadata,
          sources: sources.length > 0 ? sources : toResponseSources({ providerMetadata }),
          files,
          finishReason,
        })
        // Not the usage of the whole run: some steps may be booked already.
        saveRunUsage(run, { usage: steps.length > 0 ? steps.reduce(addTokenUsage) : undefined, steps, timing, modelIdInResponse })
        steps = []
        return true
      }
      case 'error':
        fail(event.error)
        return true
      default:
        return false
    }
  }

  /** Steps are paid for, also when the run is stopped, fails later, or goes down with the page. */
  function bookSteps(): void {
    if (steps.some(({ totalTokens }) => totalTokens > 0)) {
      const usage = steps.reduce(addTokenUsage)
      saveRunUsage(run, { usage, steps, timing: runClock.read(usage.completionTokens), modelIdInResponse })
    }
    steps = []
  }

  // Errors come as events too; without a listener the library prints them.
  const { stream } = streamText({
    ...call.options,
    abortSignal: signal,
    onError: () => {},
    onLanguageModelCallEnd: ({ usage, modelId }) => noteUsage(usage, modelId),
  })
  const forgetQuitting = onBeforeQuit(bookSteps)
  try {
    for await (const event of stream) {
      if (signal.aborted || handle(event))
        return
    }
    if (!signal.aborted)
      fail(new NoOutputGeneratedError())
  }
  finally {
    forgetQuitting()
    bookSteps()
  }
}
