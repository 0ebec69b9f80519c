import { expect, it } from 'vitest'
import { toolCallRecords } from './replyWriter.ts'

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
