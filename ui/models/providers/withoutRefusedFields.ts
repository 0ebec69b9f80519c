import { isRecord } from '#shared/isRecord.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { findExplanation } from '../call/refusals/describeModelError.ts'

type Body = Record<string, unknown>

/** What some servers refuse, in the order in which it is left out. */
const FIELDS = ['stream_options', 'top_p', 'temperature', 'max_tokens', 'reasoning_effort'] as const
type Field = typeof FIELDS[number]

const IS_NOT_TAKEN = /unsupported|unrecognized|unknown|deprecated|not (?:support|permitted)|cannot both|only \S+ is allowed/i

function isMeant(field: Field, refusal: string): boolean {
  return field === 'reasoning_effort' ? /\breasoning_?effort\b/i.test(refusal) : IS_NOT_TAKEN.test(refusal) && new RegExp(`\\b${field}\\b`, 'i').test(refusal)
}

/** Any other effort than "none" was chosen by the user, who has to read the error about it. */
const has = (body: Body, field: Field): boolean => field === 'reasoning_effort' ? body[field] === 'none' : body[field] !== undefined

function withoutField(body: Body, field: Field): Body {
  const { [field]: value, ...others } = body
  // Newer models know the limit by another name.
  return field === 'max_tokens' ? { ...others, max_completion_tokens: value } : others
}

/** Some models refuse a field only beside another one. */
const kindOf = (body: Body): string => JSON.stringify([body.model, ...FIELDS.filter(field => has(body, field))])

/** Asks again without the fields that a server refuses. Once it has answered, they are left out of all requests of this kind. */
export function withoutRefusedFields(fetchFn: typeof fetch): typeof fetch {
  const refused = new Map<string, readonly Field[]>()
  return async (input, init) => {
    function readBody(): Body {
      const body = typeof init?.body === 'string' ? tryParseJson(init.body) : undefined
      return isRecord(body) ? body : {}
    }
    // A request with many pictures takes long to read, and most servers refuse nothing.
    let body = refused.size > 0 ? readBody() : undefined
    let leftOut = (body && refused.get(kindOf(body))) ?? []
    for (;;) {
      const response = await fetchFn(input, body && leftOut.length > 0 ? { ...init, body: JSON.stringify(leftOut.reduce(withoutField, body)) } : init)
      // A refusal may name a field by chance.
      if (response.ok && body && leftOut.length > 0)
        refused.set(kindOf(body), leftOut)
      if (response.status !== 400 && response.status !== 422)
        return response
      const refusal = findExplanation(tryParseJson(await response.clone().text())) ?? ''
      const next = FIELDS.find(field => !leftOut.includes(field) && isMeant(field, refusal) && has(body ??= readBody(), field))
      if (!next)
        return response
      leftOut = [...leftOut, next]
    }
  }
}
