import { tryParseJson } from '#ui/core/json.ts'
import { findExplanation } from '../call/refusals/describeModelError.ts'

/** Events without `choices` that match tell of an error; the others only report progress. */
const TELLS_OF_ERROR = /error|"(?:code|detail)":/i

/** Adds an empty list to events without `choices`, which would count as a mistake. Some servers put their errors into such events. */
export function withChoices(event: string): string {
  const json = /^data: ?(\{.*\})\s*$/m.exec(event)?.[1]
  if (!json || /"(?:choices": ?\[|error": ?["{])/.test(json))
    return event
  try {
    const piece = JSON.parse(json) as { choices?: unknown, code?: unknown }
    if (Array.isArray(piece.choices))
      return event
    const message = TELLS_OF_ERROR.test(json) && findExplanation(piece)
    return `data: ${JSON.stringify(message ? { error: { message, code: piece.code } } : { ...piece, choices: [] })}\n\n`
  }
  catch {
    return event
  }
}

interface WholeReply { choices?: { message?: { tool_calls?: object[] }, finish_reason?: string | null }[] }

/** Some servers never stream: their whole answer comes as one record. */
export function asEvents(text: string): string {
  const reply = /^\s*\{/.test(text) ? tryParseJson(text) as WholeReply | null : null
  if (!Array.isArray(reply?.choices))
    return text
  const choices = reply.choices.map(({ message, finish_reason, ...choice }) => ({
    ...choice,
    delta: { ...message, tool_calls: message?.tool_calls?.map((call, index) => ({ index, ...call })) },
    finish_reason: finish_reason ?? 'stop',
  }))
  return `data: ${JSON.stringify({ ...reply, choices })}\n\ndata: [DONE]\n\n`
}
