interface WrappedOutput { type?: string, value?: unknown, text?: unknown }

const asWrapped = (output: unknown): WrappedOutput => typeof output === 'object' && output !== null ? output : {}

/** What a tool answered, freed of the wrapping in which it travelled. */
function unwrapOutput(output: unknown): unknown {
  const { type, value, text } = asWrapped(output)
  if ((type === 'json' || type === 'error-json') && value !== undefined)
    return value
  return (type === 'text' || type === 'error-text') && typeof (value ?? text) === 'string' ? value ?? text : output
}

export const isFailedOutput = (output: unknown): boolean => ['error-text', 'error-json'].includes(asWrapped(output).type ?? '')

/** A value as it reads best: a text as it is, all else as indented JSON. */
export function toReadableText(value: unknown): string {
  if (typeof value === 'string')
    return value
  try {
    return JSON.stringify(value, null, 2) ?? String(value)
  }
  catch {
    return String(value)
  }
}

interface OutputPart { type?: string, text?: string, mediaType?: string, data?: { type?: string, data?: unknown } }

/** The parts of an answer that holds more than a text. */
function outputParts(output: unknown): OutputPart[] | undefined {
  const { type, value } = asWrapped(output)
  return type === 'content' && Array.isArray(value) ? value as OutputPart[] : undefined
}

/** Addresses of the pictures that a tool has answered with. */
export function toolOutputPictures(output: unknown): string[] {
  return (outputParts(output) ?? []).flatMap(({ mediaType, data }) =>
    mediaType?.startsWith('image/') && typeof data?.data === 'string' ? `data:${mediaType};base64,${data.data}` : [],
  )
}

export function toolOutputText(output: unknown): string | undefined {
  if (output === undefined || output === null)
    return undefined
  const parts = outputParts(output)
  if (parts)
    return parts.flatMap(({ text, mediaType }) => text ?? (mediaType?.startsWith('image/') ? [] : mediaType ?? [])).join('\n\n') || undefined
  const answer = unwrapOutput(output)
  const { detail } = typeof answer === 'object' && answer !== null ? answer as { detail?: unknown } : {}
  return typeof detail === 'string' && detail.trim() ? detail.trim() : toReadableText(answer)
}

/** The arguments that a reader can make something of. */
export function shownToolInputs(input: unknown): [name: string, value: unknown][] {
  return typeof input === 'object' && input !== null ? Object.entries(input).filter(([name]) => name !== 'knowledgeStackId') : []
}
