/*
 * Runs a model call to its end, books what its steps used, and then replays the finished content
 * into the reply parts, in the order in which it came. The caller gets "started" first and one
 * closing report, or none after that when the run was aborted or the request threw.
 */
import type { TokenUsage } from '#ui/data/schema/messageRecords.ts'
import type { ModelRun } from './modelRun.ts'
import { generateText, NoOutputGeneratedError } from 'ai'
import { toResponseSources } from '../../adapters/citations.ts'
import { attachReasoningProviderOptions } from '../../thinking/reasoningReplayData.ts'
import { describeModelError } from '../refusals/describeModelError.ts'
import { saveRunUsage, startResponseClock, tearsTexts } from './modelRun.ts'
import { addTokenUsage, normalizeTokenUsage } from './normalizeTokenUsage.ts'
import { finishReasonOf } from './replyEnd.ts'

/** Asks a model that does not stream and reports its reply in one piece. */
export async function requestWholeReply(run: ModelRun): Promise<void> {
  const { call, signal, replyParts, report } = run
  const clock = startResponseClock(call)
  report('started')
  const steps: TokenUsage[] = []
  let modelIdInResponse: string | undefined
  const asked = generateText({
    ...call.options,
    abortSignal: signal,
    onStepEnd({ usage, response }) {
      steps.push(normalizeTokenUsage(usage)!)
      modelIdInResponse = response.modelId
    },
  })
  // Runs on success and on failure, and a failure still reaches the caller afterwards. Without a
  // finished step the usage is undefined, and nothing is booked.
  const result = await asked.finally(() => {
    // Steps are paid for, also when the run was stopped or failed later.
    const usage = steps.length > 0 ? steps.reduce(addTokenUsage) : undefined
    saveRunUsage(run, { usage, steps, timing: clock.read(usage?.completionTokens), modelIdInResponse })
  })
  if (signal.aborted)
    return

  for (const piece of result.content) {
    // Blank text is dropped, except where texts are torn: there it may be the space between two
    // halves of a sentence.
    if (piece.type === 'text' && (tearsTexts(run) || piece.text.trim())) {
      replyParts.addText(piece.text)
      // Torn texts stay open, so "The sky" and " is blue" become one part.
      if (!tearsTexts(run))
        replyParts.endText()
    }
    else if (piece.type === 'reasoning') {
      // The order matters: the start adds the entry that the metadata is written to, and the end
      // copies the collected text into it.
      replyParts.startReasoning()
      replyParts.addReasoning(piece.text)
      replyParts.noteReasoningMetadata(piece.providerMetadata)
      replyParts.endReasoning()
    }
    else if (piece.type === 'tool-call') {
      replyParts.addToolCall(piece)
    }
    else if (piece.type === 'tool-result') {
      // Finds the call by its id and fills in the output, so call and result share one part.
      replyParts.addToolResult(piece, piece.output)
    }
    else if (piece.type === 'tool-error') {
      replyParts.addToolError(piece)
    }
  }
  const { providerMetadata } = result.finalStep
  attachReasoningProviderOptions({ parts: replyParts.parts, reasoningOutputs: replyParts.reasoningOutputs, providerMetadata })
  const found = { files: result.files, sources: result.sources.length > 0 ? result.sources : toResponseSources({ providerMetadata }) }
  const finishReason = finishReasonOf(result)
  // Files and sources that did arrive go along with the error.
  if (finishReason === 'error')
    return report('error', { ...found, error: describeModelError(new NoOutputGeneratedError()), finishReason })
  const usage = normalizeTokenUsage(result.usage)
  report('finishedGenerating', { ...found, usage, timing: clock.read(usage?.completionTokens), providerMetadata, finishReason })
}
