/*
 * Checks where the collector starts a new event for agent text and where it goes on with the last
 * one.
 */
import type { ACPStreamUpdate } from '#shared/agents/sessionEvents.ts'
import { expect, it } from 'vitest'
import { createTurnCollector } from './collectTurnEvents.ts'

it('keeps what an agent says in two messages apart, though nothing happens between them', () => {
  // 'I ' starts a new event because 'a' differs from the undefined before it; the last '.' has no
  // id, so it keeps 'b' and joins 'Done'.
  const said = [['A warning', undefined], ['I ', 'a'], ['look.', 'a'], ['Done', 'b'], ['.', undefined]] as const
  const updates = said.map(([content, messageId]): ACPStreamUpdate => ({ type: 'agent_message', content, messageId, sessionId: 's', timestamp: 1 }))
  expect(createTurnCollector().apply(updates).map(({ content }) => content)).toEqual(['A warning', 'I look.', 'Done.'])
})
