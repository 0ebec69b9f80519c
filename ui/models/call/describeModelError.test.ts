/*
 * Checks which failures get the advice about pictures: a 413 whose request holds one and whose
 * message doesn't speak of tokens, or a request too long for a string.
 */
import { APICallError } from '@ai-sdk/provider'
import { expect, it } from 'vitest'
import { describeModelError } from './describeModelError.ts'

function tooLarge(content: unknown, message = 'Request exceeds the maximum size'): APICallError {
  return new APICallError({ message, url: 'http://127.0.0.1/v1', requestBodyValues: { messages: [{ role: 'user', content }] }, statusCode: 413 })
}
/**
 * Provokes the engine's own RangeError, so that its real wording is matched.
 */
function tooLong(): unknown {
  try {
    return 'x'.repeat(2 ** 30)
  }
  catch (error) {
    return error
  }
}
/**
 * Nested on purpose: the picture must be found deep inside the request.
 */
const picture = [{ type: 'image_url', image_url: { url: 'data:image/png;base64,AA' } }]

it.each([
  ['refused pictures', tooLarge(picture), /^The pictures of this conversation/],
  ['a request that no text can hold', tooLong(), /^The pictures of this conversation/],
  ['a refused text', tooLarge('Hello'), /^Request exceeds/],
  ['too many tokens', tooLarge(picture, 'Request too large: 8000 tokens per minute'), /tokens per minute/],
])('says what to do about %s', (_, error, message) => expect(describeModelError(error).message).toMatch(message))
