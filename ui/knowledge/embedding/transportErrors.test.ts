/*
 * Checks isTransientEmbeddingTransportError against a table of errors, matched by status code, by
 * wording or by the wording of a cause.
 */
import { expect, it } from 'vitest'
import { isTransientEmbeddingTransportError } from './transportErrors.ts'

// The last row carries a status of 500, which alone is not taken as busy, so its wording decides,
// and that names no transport failure.
it.each([
  ['a server that is not there', new Error('Cannot connect to API: connect ECONNREFUSED 127.0.0.1:1234'), true],
  ['a server that hangs up', new Error('Cannot connect to API: other side closed'), true],
  ['a wrapped failure', new Error('Failed', { cause: new TypeError('fetch failed') }), true],
  ['too many requests', Object.assign(new Error('Rate limit reached'), { statusCode: 429 }), true],
  ['a wrong key', Object.assign(new Error('Incorrect API key provided'), { statusCode: 401 }), false],
  ['a text that is too long', Object.assign(new Error('the input length exceeds the context length'), { statusCode: 500 }), false],
])('tells whether %s may answer later', (_, error, isTransient) => {
  expect(isTransientEmbeddingTransportError(error)).toBe(isTransient)
})
