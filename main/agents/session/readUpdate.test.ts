/*
 * Gives raw updates to readUpdate and checks the news that comes back, or that none does. Message
 * cases use a fresh session each, while the tool call case keeps one session throughout, because
 * its toolCalls remember what belongs to an earlier turn.
 */
import { expect, it } from 'vitest'
import { createAgentSession } from './agentSession.ts'
import { readUpdate } from './readUpdate.ts'

const text = (text: string) => ({ type: 'text', text })

// Each row holds the kind of update, its content and the expected text. Undefined stands for no
// news, but '' for news with empty text: an agent's image is still passed on in the content
// blocks. The draft row shows that a note counts only at the start and that a bracket alone does
// not make one.
it.each([
  ['user_message_chunk', text('<session_context>\nThis is the Gemini CLI.'), undefined],
  ['user_message_chunk', text('[Function Response: read_file]'), undefined],
  ['user_message_chunk', text('[Request interrupted by user for tool use]'), undefined],
  ['user_message_chunk', text('[draft] Read <session_context>'), '[draft] Read <session_context>'],
  ['user_message_chunk', [text('See '), { type: 'image', data: '' }, text('this')], 'See this'],
  ['user_message_chunk', { type: 'image', data: '' }, '[Image]'],
  ['user_message_chunk', { type: 'resource', annotations: { audience: ['assistant'] } }, undefined],
  ['user_message_chunk', { ...text('Called the Read tool'), annotations: { audience: ['assistant'] } }, undefined],
  ['agent_message_chunk', text('[MODE_UPDATE] plan'), undefined],
  ['agent_message_chunk', text(''), undefined],
  ['agent_message_chunk', { type: 'image', data: '' }, ''],
])('hears what was really said (%s, %o)', (sessionUpdate, content, said) => {
  const news = readUpdate(createAgentSession('a', '/project'), { sessionUpdate, content })
  expect(news && 'content' in news ? news.content : undefined).toBe(said)
})

it('hears nothing of a call that an earlier turn has left running', () => {
  const session = createAgentSession('a', '/project')
  const tell = (sessionUpdate: string) => readUpdate(session, { sessionUpdate, toolCallId: 'server', _meta: { terminal_output_delta: { data: 'GET /' } } })
  expect([tell('tool_call'), tell('tool_call_update')]).toMatchObject([{ type: 'tool_call' }, { type: 'tool_call' }])
  // The call has not ended when the list is cleared, so its next output counts as left over from
  // an earlier turn.
  session.toolCalls.clear()
  expect(tell('tool_call_update')).toBeUndefined()
  // Gemini sends only this update for a call that it refuses by itself.
  expect(readUpdate(session, { sessionUpdate: 'tool_call_update', toolCallId: 'refused', status: 'failed' })).toMatchObject({ toolCall: { status: 'failed' } })
})

it('takes from a plan only what is an entry', () => {
  // Null and the bare text 'Write' are no records, so only the middle entry stays.
  expect(readUpdate(createAgentSession('a', '/project'), { sessionUpdate: 'plan', entries: [null, { content: 'Look' }, 'Write'] })).toEqual({ type: 'plan', plan: { entries: [{ content: 'Look' }] } })
})
