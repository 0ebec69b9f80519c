import { expect, it } from 'vitest'
import { endingOf, toolCallRecords } from './replyWriter.ts'

it('stores each call with the use of the same tool that belongs to it', () => {
  const call = (toolCallId: string, toolName: string) => ({ type: 'tool-call' as const, toolCallId, toolName, input: {}, output: toolCallId })
  const used = [{ name: 'search', toolsetName: 'Web', callTimestamp: 1 }, { name: 'read', toolsetName: 'Files', callTimestamp: 2 }, { name: 'search', toolsetName: 'Mail', callTimestamp: 3 }]
  expect(toolCallRecords([call('a', 'search'), { type: 'text', text: 'Hm' }, call('b', 'search'), call('c', 'read'), call('d', 'own')], used)).toMatchObject([
    { toolCallId: 'a', toolsetName: 'Web', callTimestamp: 1, output: 'a' },
    { toolCallId: 'b', toolsetName: 'Mail', callTimestamp: 3 },
    { toolCallId: 'c', toolsetName: 'Files' },
    { toolCallId: 'd', toolUsed: 'own', toolsetName: undefined },
  ])
})

it('says that a reply ended with a call, where an answer would have followed', () => {
  const call = { type: 'tool-call' as const, toolCallId: 'a', toolName: 'search', input: {}, output: 'found' }
  expect([[call], [call, { type: 'text' as const, text: 'Done' }]].map(parts => endingOf({ finishReason: 'tool-calls' }, parts).endReason)).toEqual(['steps', null])
})
