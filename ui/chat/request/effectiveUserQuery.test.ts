/*
 * Checks which text a search takes as its query, and whether the requested one was set aside, for
 * a plain request, a missing one, a crew's own prompt and an empty chat.
 */
import { describe, expect, it } from 'vitest'
import { buildCrewContinuationPrompt, resolveEffectiveUserQuery } from './effectiveUserQuery.ts'

describe('the question that a search answers', () => {
  const user = (text: string, extras: Record<string, unknown> = {}) => ({ role: 'user', content: { text }, extras })
  const continuation = buildCrewContinuationPrompt('Ada')

  // In the third row the request equals the hidden last message, so the query falls back to
  // 'first' and the flag is true.
  it.each([
    ['what the user asks now', [user('first'), user('second')], 'other', 'other', false],
    ['the last visible question when nothing is asked', [user('first'), user('hidden', { hiddenFromCrewContext: true })], undefined, 'first', false],
    ['never the prompt of a crew to itself', [user('first'), user(continuation, { hiddenFromCrewContext: true })], continuation, 'first', true],
    ['nothing in an empty chat', [], undefined, '', false],
  ])('is %s', (_, lineageMessageNodes, requestedQuery, effectiveQuery, didSanitizeRequestedQuery) => {
    expect(resolveEffectiveUserQuery({ lineageMessageNodes, requestedQuery })).toMatchObject({ effectiveQuery, didSanitizeRequestedQuery })
  })
})
