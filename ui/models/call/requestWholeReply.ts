/*
 * Sends one request to generateText, copies the pieces of the reply in their order into the run's
 * replyParts, and then reports and books the result. The pieces must be in replyParts before the
 * provider's metadata is attached to them. Errors are not caught here, so a failed request rejects
 * to the caller.
 */
import type { ModelRun } from './modelRun.ts'
import { generateText } from 'ai'
import { toResponseSources } from '../adapters/citations.ts'
import { attachReasoningProviderOptions } from '../thinking/reasoningReplayData.ts'
import { saveRunUsage, startResponseClock } from './modelRun.ts'
import { normalizeTokenUsage } from './normalizeTokenUsage.ts'

/** Asks a model that does not stream and reports its reply in one piece. */
export async function requestWholeReply(run: ModelRun): Promise<void> {
  const { call, signal, replyParts, report } = run
  const clock = startResponseClock()
  report('started')
  const result = await generateText({ ...call.options, abortSignal: signal })
  // When the signal was aborted by the time the reply is there, neither a final report nor a
  // booking follows.
  if (signal.aborted)
    return

  for (const piece of result.content) {
    // A text of nothing but white space matches no branch and so leaves no part.
    if (piece.type === 'text' && piece.text.trim()) {
      replyParts.addText(piece.text)
      replyParts.endText()
    }
    else if (piece.type === 'reasoning') {
      replyParts.startReasoning()
      replyParts.addReasoning(piece.text)
      replyParts.noteReasoningMetadata(piece.providerMetadata)
      replyParts.endReasoning()
    }
    else if (piece.type === 'tool-call') {
      replyParts.addToolCall(piece)
    }
    else if (piece.type === 'tool-result') {
      replyParts.addToolResult(piece, piece.output)
    }
    else if (piece.type === 'tool-error') {
      replyParts.addToolError(piece)
    }
  }
  const { providerMetadata, response } = result.finalStep
  attachReasoningProviderOptions({ parts: replyParts.parts, reasoningOutputs: replyParts.reasoningOutputs, providerMetadata })
  const usage = normalizeTokenUsage(result.usage)
  // The count of tokens may be undefined, since usage can be missing.
  const timing = clock.read(usage?.completionTokens)
  report('finishedGenerating', {
    usage,
    timing,
    providerMetadata,
    sources: result.sources.length > 0 ? result.sources : toResponseSources({ providerMetadata }),
    files: result.files,
    finishReason: result.finishReason,
  })
  saveRunUsage(run, { usage, timing, modelIdInResponse: response.modelId })
}
