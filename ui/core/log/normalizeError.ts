/*
 * Turns any thrown value into a message to show and a record of details. Texts, undefined and
 * other primitives return early; objects go on, whether they are errors or not.
 */
import { serializeForLog } from './serializeForLog.ts'

export interface NormalizedError {
  message: string
  metadata: Record<string, unknown>
}

/** A message that can be shown and a record of details, whatever was thrown. */
export function normalizeError({ error, fallbackMessage = 'Unexpected error' }: { error: unknown, fallbackMessage?: string }): NormalizedError {
  // A blank text such as '  ' trims to '' and gives way to the fallback, while the metadata keeps
  // it untrimmed.
  if (typeof error === 'string')
    return { message: error.trim() || fallbackMessage, metadata: { rawError: error } }
  if (error === undefined)
    return { message: fallbackMessage, metadata: { rawError: 'undefined' } }
  if (typeof error !== 'object' || error === null)
    return { message: String(error), metadata: { rawError: String(error) } }

  // An object of any kind may hold anything under these names, so only texts are taken from them.
  const { message, name, stack, cause } = error as Partial<Error>
  const metadata = {
    errorName: textOrNothing(name),
    stack: textOrNothing(stack),
    rawError: serializeForLog(error),
    errorCause: error instanceof Error ? serializeForLog(cause) : undefined,
  }
  return {
    message: textOrNothing(message)?.trim() || fallbackMessage,
    metadata: Object.fromEntries(Object.entries(metadata).filter(([, value]) => value !== undefined)),
  }
}

const textOrNothing = (value: unknown) => typeof value === 'string' ? value : undefined
