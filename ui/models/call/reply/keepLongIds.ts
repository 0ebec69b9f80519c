import type { LanguageModelV4Content, LanguageModelV4StreamPart } from '@ai-sdk/provider'
import type { LanguageModelMiddleware } from 'ai'

/** A long number that is written again as it was, such as a time in nanoseconds, stays a number. */
function keepDigits(_: string, value: unknown, context?: { source?: string }): unknown {
  const digits = context?.source ?? ''
  return Number.isInteger(value) && /^-?\d{16,}$/.test(digits) && String(value) !== digits ? digits : value
}

/** A model's arguments for a tool, with ids as texts that a number cannot hold: the tool would be asked for another message or row. */
export function withLongIds(input: string): string {
  if (!/\d{16}/.test(input))
    return input
  try {
    return JSON.stringify(JSON.parse(input, keepDigits))
  }
  catch {
    // The client library reports what is no JSON.
    return input
  }
}

function keepLongIds<Part extends LanguageModelV4Content | LanguageModelV4StreamPart>(part: Part): Part {
  return part.type === 'tool-call' ? { ...part, input: withLongIds(part.input) } : part
}

export const keepLongIdsMiddleware: LanguageModelMiddleware = {
  specificationVersion: 'v4',
  async wrapGenerate({ doGenerate }) {
    const result = await doGenerate()
    return { ...result, content: result.content.map(keepLongIds) }
  },
  async wrapStream({ doStream }) {
    const result = await doStream()
    return { ...result, stream: result.stream.pipeThrough(new TransformStream({ transform: (part, controller) => controller.enqueue(keepLongIds(part)) })) }
  },
}
