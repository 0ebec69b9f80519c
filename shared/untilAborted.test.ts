import { getEventListeners } from 'node:events'
import { expect, it } from 'vitest'
import { untilAborted } from './untilAborted.ts'

it('leaves nothing on a signal that outlives the work', async () => {
  const { signal } = new AbortController()
  await untilAborted(Promise.resolve('done'), signal)
  await expect(untilAborted(Promise.reject(new Error('failed')), signal)).rejects.toThrow('failed')
  expect(getEventListeners(signal, 'abort')).toHaveLength(0)
})
