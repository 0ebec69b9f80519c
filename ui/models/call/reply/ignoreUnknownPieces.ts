import type { LanguageModelV4StreamPart } from '@ai-sdk/provider'
import type { LanguageModelMiddleware } from 'ai'
import { TypeValidationError } from '@ai-sdk/provider'
import { logWarn } from '#ui/core/log/log.ts'
import { findExplanation } from '../refusals/describeModelError.ts'

function isUnknownPiece(part: LanguageModelV4StreamPart) {
  return part.type === 'error' && TypeValidationError.isInstance(part.error) && !findExplanation(part.error.value)
}

/** Vendors add new kinds of events to their streams. One that its adapter does not know must not end the reply. */
function withoutUnknownPieces(): TransformStream<LanguageModelV4StreamPart, LanguageModelV4StreamPart> {
  const seen = { unknown: false, error: false, call: false }
  return new TransformStream({
    transform(part, controller) {
      if (isUnknownPiece(part)) {
        seen.unknown = true
        return logWarn('The provider sent a piece that is not known')
      }
      seen.error ||= part.type === 'error'
      seen.call ||= part.type === 'tool-call'
      // Some adapters then call the whole reply an error. Only a reply that came to its end has told what it used.
      const isWhole = part.type === 'finish' && part.finishReason.unified === 'error' && part.usage.outputTokens.total !== undefined
      controller.enqueue(
        isWhole && seen.unknown && !seen.error ? { ...part, finishReason: { unified: seen.call ? 'tool-calls' : 'stop', raw: undefined } } : part,
      )
    },
  })
}

export const ignoreUnknownPiecesMiddleware: LanguageModelMiddleware = {
  specificationVersion: 'v4',
  async wrapStream({ doStream }) {
    const result = await doStream()
    return { ...result, stream: result.stream.pipeThrough(withoutUnknownPieces()) }
  },
}
