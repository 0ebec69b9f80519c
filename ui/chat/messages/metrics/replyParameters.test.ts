/*
 * Checks how replyParameters merges, filters and pairs the parameters of a reply.
 */
import { expect, it } from 'vitest'
import { replyParameters } from './replyParameters.ts'

it('lists what a reply ran with beside the reply before it, but not for what the user wrote as a reply', () => {
  const reply = {
    modelInfo: { id: 'm', providerId: 'p', modelParams: { temperature: 0.7, topP: null }, advancedModelParams: { temperature: 0, stop: ['x'] } },
    responseMetricsInfo: { current: {}, previous: { modelParams: { temperature: 0.5 } } },
    extras: null,
  } as unknown as Parameters<typeof replyParameters>[0]
  // The advanced temperature 0 replaces 0.7 and is kept although it is falsy, while topP is
  // dropped because it is null.
  expect(replyParameters(reply)).toEqual([
    { name: 'temperature', value: '0', previousValue: '0.5' },
    { name: 'stop', value: expect.stringContaining('x'), previousValue: undefined },
  ])
  // The same parameters yield nothing once the reply is marked as sent by the user.
  expect(replyParameters({ ...reply, extras: { sentAsAssistant: true } })).toEqual([])
})
