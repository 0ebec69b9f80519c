import type { LanguageModelV4StreamPart } from '@ai-sdk/provider'
import type { LanguageModelMiddleware } from 'ai'
import { TypeValidationError } from '@ai-sdk/provider'
import { logWarn } from '#ui/core/log/log.ts'
import { findExplanation } from './describeModelError.ts'

const isUnknownPiece = (part: LanguageModelV4StreamPart) => part.type === 'error' && TypeValidationError.isInstance(part.error) && !findExplanation(part.error.value)

/** Vendors add new kinds of events to their streams. One that its adapter does not know must not end the reply. */
export const ignoreUnknownPiecesMiddleware: LanguageModelMiddleware = {
  specificationVersion: 'v4',
  async wrapStream({ doStream }) {
    const result = await doStream()
    const withoutUnknown = new TransformStream<LanguageModelV4StreamPart, LanguageModelV4StreamPart>({
      transform: (part, controller) => isUnknownPiece(part) ? logWarn('The provider sent a piece that is not known') : controller.enqueue(part),
    })
    return { ...result, stream: result.stream.pipeThrough(withoutUnknown) }
  },
}
