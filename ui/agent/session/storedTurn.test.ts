/*
 * Checks that stored turns are read back in the shape the chat works with, whichever layout they
 * were written in. The first test feeds single calls in several layouts through readToolCallRow;
 * the second writes a call with toToolCallRow, reads it back beside other events and sorts them
 * all.
 */
import { expect, it } from 'vitest'
import { readStoredEvents, readToolCallRow, sortTurnEvents, toToolCallRow } from './storedTurn.ts'

const row = (calls: object[], extras: object = {}) => ({ id: 'row', calls: calls as Record<string, unknown>[], extras: extras as Record<string, unknown>, createdAt: '2026-01-31 12:00:00' })

it.each([
  ['an error', { toolCallId: 'a', error: 'No', output: { result: 'x' } }, {}, { status: 'failed', output: 'x', error: 'No' }],
  ['a result alone', { toolCallId: 'a', output: { lines: 2 } }, {}, { status: 'completed', output: '{"lines":2}' }],
  ['a call that was cut off', { toolCallId: 'a', status: 'executing', output: { result: 'line 1' } }, {}, { status: 'failed', output: 'line 1' }],
  ['its changes as the result', { toolCallId: 'a', output: { result: [{ path: 'p', diff: '-a' }] } }, {}, { status: 'completed', diffs: [{ path: 'p', diff: '-a' }], output: undefined }],
  ['a list of matches', { toolCallId: 'a', output: { result: [{ path: 'p', diff: '-a' }, { path: 'q' }] } }, {}, { diffs: undefined, output: expect.stringContaining('q') }],
  ['values beside the call', { toolCallId: 'a' }, { agentModeToolCalls: [{ toolArgs: { path: 'p' }, result: 'r', status: 'completed', sequence: 3 }] }, { status: 'completed', output: 'r', toolArgs: { path: 'p' } }],
])('reads a stored call with %s', (_, call, extras, expected) => {
  // The pending call has no toolCallId, so it is dropped, yet it still takes place 0. The null in
  // agentModeToolCalls fills the same place, which lines up the values beside the call at place 1.
  // The timestamp comes from createdAt, as none of the calls has a time of its own.
  expect(readToolCallRow(row([{ status: 'pending' }, call], { agentModeToolCalls: [null, ...(extras as { agentModeToolCalls?: object[] }).agentModeToolCalls ?? []] }))).toMatchObject([{ type: 'tool_call', timestamp: Date.UTC(2026, 0, 31, 12), toolCall: expected }])
})

it('reads a call as it was written, and keeps the order of what came at once', () => {
  const call = { id: 'c', type: 'tool_call' as const, content: 'edit', timestamp: 5, sequence: 1, toolCall: { toolId: 't', toolName: 'edit', title: 'a.ts', kind: 'edit', toolArgs: { a: 1 }, status: 'completed' as const, diffs: [{ path: 'a.ts', diff: '-a\n+b' }], output: 'ok' } }
  const { calls, ...stored } = toToolCallRow('m', call)
  // The null and the event of type 'odd' must vanish without an error. Spreading the stored values
  // last puts the id 'c' over the helper's 'row'.
  const events = [...readStoredEvents({ turnEvents: [null, { type: 'assistant_output', id: 'z', content: 'After', timestamp: 5, sequence: 2 }, { type: 'thought', id: 'a', content: 'Before', timestamp: 5, sequence: 0, thought: { subject: 'Thinking' } }, { type: 'odd' }] }), ...readToolCallRow({ ...row(calls), ...stored })]
  // All three share timestamp 5, so the sequences 0, 1 and 2 decide the order.
  expect(sortTurnEvents(events)).toMatchObject([{ content: 'Before', thought: { subject: '', description: 'Before' } }, call, { content: 'After' }])
})
