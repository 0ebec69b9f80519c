/*
 * Checks that only the secret itself is replaced, and the text around it stays.
 */
import { expect, it } from 'vitest'
import { withoutSecrets } from './withoutSecrets.ts'

// The last row stays whole: `tokens` has an `s` before the sign, and `2` is too short.
it.each([
  ['Authorization: Bearer abc.def-123456', 'Authorization: Bearer …'],
  ['{"access_token":"abcdefgh1234","type":"x"}', '{"access_token":"…","type":"x"}'],
  ['GET /callback?code=4%2Fabcdefgh&scope=a', 'GET /callback?code=…&scope=a'],
  ['api-key = abcdefgh1234', 'api-key = …'],
  ['n_tokens = 1234567890, EOS token = 2 \'</s>\'', 'n_tokens = 1234567890, EOS token = 2 \'</s>\''],
])('hides in %s only what is secret', (text, shown) => {
  expect(withoutSecrets(text)).toBe(shown)
})
