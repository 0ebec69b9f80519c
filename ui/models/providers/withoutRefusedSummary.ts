/*
 * Repeats a request without its reasoning summary when a 400 answer names that parameter, and
 * spares later requests through the same wrapper the failed attempt.
 */
import { tryParseJson } from '#ui/core/json.ts'

const REFUSED = 'reasoning.summary'

/** Organisations that have not proved who they are get answers, but no summary of the reasoning. */
export function withoutRefusedSummary(fetchFn: typeof fetch): typeof fetch {
  let isRefused = false
  return async (input, init) => {
    const body = typeof init?.body === 'string' ? tryParseJson(init.body) as { reasoning?: { summary?: string } } : undefined
    if (!body?.reasoning?.summary)
      return fetchFn(input, init)
    // Other reasoning settings stay: `{ effort: 'high', summary: 'auto' }` becomes `{ effort:
    // 'high' }`.
    const { summary, ...reasoning } = body.reasoning
    const askWithout = () => fetchFn(input, { ...init, body: JSON.stringify({ ...body, reasoning }) })
    if (isRefused)
      return askWithout()
    const response = await fetchFn(input, init)
    if (response.status !== 400)
      return response
    // Reads a clone, because the caller still needs the body when the refusal has another reason.
    const answer = tryParseJson(await response.clone().text()) as { error?: { param?: string } } | undefined
    isRefused = answer?.error?.param === REFUSED
    return isRefused ? askWithout() : response
  }
}
