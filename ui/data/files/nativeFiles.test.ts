/*
 * Checks that file reads which never finish hold no more than four fetches open.
 */
import { expect, it, vi } from 'vitest'
import { readNativeFile } from './nativeFiles.ts'

it('leaves connections to prompts while a disk does not answer', async () => {
  const fetchSilently = vi.fn(() => new Promise(() => {}))
  vi.stubGlobal('desktopApi', { sendAndReceive: async () => ({ address: '/photo' }) })
  vi.stubGlobal('fetch', fetchSilently)
  for (let count = 0; count < 8; count++)
    void readNativeFile('photo')
  // The timer fires after the pending promise callbacks, so all eight reads have got as far as
  // they can before the count.
  await new Promise(resolve => setTimeout(resolve))
  expect(fetchSilently).toHaveBeenCalledTimes(4)
  vi.unstubAllGlobals()
})
