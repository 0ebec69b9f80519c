/*
 * Checks that one area's failing start is logged once, while an area without `init` and a working
 * one go on.
 */
import { expect, it, vi } from 'vitest'
import { initAreas } from './channelRegistry.ts'

it('starts the other areas when one cannot start', async () => {
  const log = { error: vi.fn() }
  const init = vi.fn(async () => {})
  await initAreas([{ init: async () => { throw new Error('no engine') } }, {}, { init }], log)
  expect(init).toHaveBeenCalledOnce()
  expect(log.error).toHaveBeenCalledOnce()
})
