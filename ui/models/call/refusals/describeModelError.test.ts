/*
 * Checks how failures of model calls are sorted into reasons and put into words. Small builders
 * make errors that differ in status, body, address or request, since the reason may hang on each
 * of these. They go either to `reasonOfRefusal`, which yields the bare name, or to
 * `describeModelError`, whose text is matched in English. A changed translation can therefore
 * break the second kind of test, while the order of the reasons matters to both.
 */
import { APICallError } from '@ai-sdk/provider'
import { expect, it } from 'vitest'
import { describeModelError, reasonOfRefusal } from './describeModelError.ts'

function tooLarge(content: unknown, message = 'Request exceeds the maximum size'): APICallError {
  return new APICallError({ message, url: 'http://127.0.0.1/v1', requestBodyValues: { messages: [{ role: 'user', content }] }, statusCode: 413 })
}
/**
 * Asks for about a billion characters, more than the engine allows in one string, to get its real
 * RangeError. The wording counts, because the description looks for "invalid string length".
 */
function tooLong(): unknown {
  try {
    return 'x'.repeat(2 ** 30)
  }
  catch (error) {
    return error
  }
}
function withTools(count: number, message: string): APICallError {
  const tools = Array.from({ length: count }, (_, n) => ({ type: 'function', function: { name: `tool${n}`, description: 'Looks something up' } }))
  // Status 400 matters: under 429 the tools are not looked at. With 129 tools the count passes the
  // limit of 128. With 20 it does not, but they take up over 1,600 characters beside some fifty
  // for the rest, so more than half of a request that is too long.
  return new APICallError({ message, url: 'http://127.0.0.1/v1', requestBodyValues: { messages: [{ role: 'user', content: 'Hello' }], tools }, statusCode: 400 })
}
/**
 * The nested address is what marks this as a picture: the search goes through all values for a
 * text that begins with "data:image/" or "image/".
 */
const picture = [{ type: 'image_url', image_url: { url: 'data:image/png;base64,AA' } }]

// The same picture gets other advice once the refusal speaks of tokens, as fewer pictures are then
// not the point. The full stop after "array too long" is added by the description.
it.each([
  ['refused pictures', tooLarge(picture), /^The pictures of this conversation/],
  ['a request that no text can hold', tooLong(), /^The pictures of this conversation/],
  ['a refused text', tooLarge('Hello'), /^Request exceeds.*Shorten the conversation/],
  ['too many tokens', tooLarge(picture, 'Request too large: 8000 tokens per minute'), /tokens per minute.*Shorten the conversation/],
  ['more tools than the model takes', withTools(129, 'Invalid \'tools\': array too long'), /array too long\. Your tools have too many features/],
  ['tools that fill the context', withTools(20, 'This model has a maximum context length of 4096 tokens'), /Choose fewer toolsets/],
])('says what to do about %s', (_, error, message) => expect(describeModelError(error).message).toMatch(message))

function refusal(statusCode: number | undefined, body: unknown, url = 'https://api.example.com/v1') {
  const responseBody = typeof body === 'string' ? body : JSON.stringify(body)
  // With a status, the message is a mere "Failed", so the reason has to be found in the body.
  // Without one nobody has answered, and the text can only stand in the message.
  return new APICallError({ message: statusCode ? 'Failed' : responseBody, url, requestBodyValues: {}, statusCode, responseBody: statusCode ? responseBody : undefined })
}
const said = (message: string, more = {}) => ({ error: { message, ...more } })
/**
 * The code alone means missing credit, but from an address with "aliyuncs.com" it means the tokens
 * of a minute, hence "busy" in the second row below.
 */
const quota = said('You exceeded your current quota, please check your plan and billing details.', { code: 'insufficient_quota' })

// The first reason that fits wins, so near misses stand side by side. "locations/us" is not the
// whole word "location", which makes it "refused" and not "forbidden". "Out of memory" counts as
// too little memory only where the address ends with "/api/chat"; elsewhere status 500 gives no
// reason, while 503 gives "busy". "other side closed" turns from "unreachable" into "timedOut"
// through `isLate` alone.
it.each([
  ['noCredit', refusal(429, quota)],
  ['busy', refusal(429, quota, 'https://dashscope.aliyuncs.com/compatible-mode/v1')],
  ['noCredit', refusal(400, said('Your credit balance is too low to access the Anthropic API.'))],
  ['noCredit', refusal(403, { error: 'Your newly created team doesn\'t have any credits or licenses yet.' })],
  ['noCredit', refusal(402, said('Payment required'))],
  ['noCredit', refusal(429, said('Insufficient balance or no resource package. Please recharge.', { code: '1113' }))],
  ['noCredit', refusal(429, said('Your account is suspended, please check your plan and billing details', { type: 'exceeded_current_quota_error' }))],
  ['noCredit', refusal(403, { code: 30001, message: 'Sorry, your account balance is insufficient' })],
  ['tooMuchAtOnce', refusal(429, said('Request too large for gpt-4o on tokens per min (TPM): Limit 30000, Requested 45000.'))],
  ['tooMuchAtOnce', refusal(413, '<html><title>413 Request Entity Too Large</title></html>')],
  ['forbidden', refusal(403, said('Country, region, or territory not supported'))],
  ['forbidden', refusal(403, said('Generative Language API has not been used in project 7 before or it is disabled.'))],
  ['forbidden', refusal(403, said('Your organization must be verified to use the model `m`.'))],
  ['refused', refusal(403, said('Permission denied on resource project 7 in locations/us'))],
  ['wrongAddress', refusal(404, '404 page not found')],
  ['wrongAddress', refusal(404, { detail: 'Not Found' })],
  ['retired', refusal(404, said('The model `m` does not exist'))],
  ['unavailable', refusal(500, said('Internal server error'))],
  ['unavailable', refusal(520, 'error code: 520')],
  ['tooLittleMemory', refusal(500, { error: 'model requires more system memory (5.4 GiB) than is available (3.2 GiB)' })],
  ['tooLittleMemory', refusal(500, { error: 'llama runner process has terminated: signal: killed' }, 'http://127.0.0.1:11434/api/chat')],
  ['tooLittleMemory', refusal(500, { error: 'CUDA error: out of memory' }, 'http://127.0.0.1:11434/api/chat')],
  ['busy', refusal(503, said('Insufficient memory on this node'))],
  [undefined, refusal(500, said('CUDA error: out of memory'))],
  [undefined, refusal(501, said('This server does not support embeddings'))],
  ['busy', refusal(529, said('Overloaded'))],
  ['certificate', refusal(undefined, 'Cannot connect to API: self-signed certificate')],
  ['notEncrypted', refusal(undefined, 'Cannot connect to API: SSL routines:tls_validate_record_header:wrong version number')],
  ['unreachable', refusal(undefined, 'Cannot connect to API: connect ECONNREFUSED 127.0.0.1:1')],
  ['unreachable', refusal(undefined, 'other side closed')],
  ['timedOut', Object.assign(refusal(undefined, 'other side closed'), { isLate: true })],
])('knows what helps by what providers say (%s)', (reason, error) => expect(reasonOfRefusal(error)).toBe(reason))

it('says which permission is missing on Bedrock', () => {
  expect(describeModelError(refusal(403, { Message: 'You are not authorized to perform: bedrock:InvokeModel' })).message).toContain('bedrock:InvokeModel')
})

it('finds the reason in a message that is an object', () => {
  // An object is no text, so the search goes on into it and finds the inner message. No reason
  // fits this 400, and the provider's words stand alone.
  expect(describeModelError(refusal(400, { error: { message: { message: 'The picture has no pixels' } } })).message).toMatch(/no pixels/)
})

it('says what the provider behind a gateway has said', () => {
  // The inner answer comes as JSON within a text or as plain words. Both must win over "Provider
  // returned error", which says nothing of the cause.
  const gateway = (raw: string) => refusal(429, said('Provider returned error', { metadata: { raw } }))
  expect(describeModelError(gateway(JSON.stringify(said('Too many tokens today')))).message).toMatch(/Too many tokens today/)
  expect(describeModelError(gateway('m is rate-limited upstream')).message).toMatch(/rate-limited upstream/)
})
