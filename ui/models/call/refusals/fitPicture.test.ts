/*
 * Counts how often pictures are really drawn. A stubbed `Worker` records each request in
 * `requests` and answers with the blob in `drawn` from a timer, so that several callers can wait
 * for one drawing. Fitted pictures stay in the module between tests, so each test has sources of
 * its own.
 */
import type { PictureFittingRequest } from '#workers/pictureFittingWorker.ts'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { fitPicture } from './fitPicture.ts'

let requests: PictureFittingRequest[] = []
let drawn = new Blob(['drawn'])
beforeEach(() => {
  requests = []
  vi.stubGlobal('Worker', class extends EventTarget {
    terminate() {}
    postMessage(request: PictureFittingRequest) {
      requests.push(request)
      setTimeout(() => this.dispatchEvent(new MessageEvent('message', { data: drawn })))
    }
  })
})
afterEach(() => vi.unstubAllGlobals())

const photo = new Blob(['x'.repeat(2000)], { type: 'image/jpeg' })
const ask = (source: string, signal?: AbortSignal) => fitPicture(photo, { source, isPhoto: true, mostBytes: 1000 }, signal)

it('draws a photo once for all chats that ask for it, also when the first one is stopped', async () => {
  expect(new Set(await Promise.all([ask('a'), ask('a'), ask('a')])).size).toBe(1)
  expect(requests).toMatchObject([{ mostBytes: 1000, photoSide: 2000 }])

  const stopper = new AbortController()
  const stopped = ask('b', stopper.signal)
  const other = ask('b')
  stopper.abort()
  await expect(stopped).rejects.toThrow('aborted')
  expect(await (await other).text()).toBe('drawn')
})

it('keeps all pictures of a long chat for its next prompt, as far as there is room', async () => {
  const sources = Array.from({ length: 150 }, (_, n) => `photo ${n}`)
  const sendPrompt = async () => {
    for (const source of sources)
      await ask(source)
  }
  await sendPrompt()
  await sendPrompt()
  expect(requests).toHaveLength(150)

  // The small pictures have 5 bytes each, so this one goes over the 400,000,000 by some 660. The
  // oldest go first, up to `photo 129`: `photo 149` is still there, and only `large` and `photo 0`
  // are drawn, which makes 152.
  drawn = Object.defineProperty(new Blob(['large']), 'size', { value: 399_999_900 })
  await ask('large')
  await ask('photo 149')
  await ask('photo 0')
  expect(requests).toHaveLength(152)
})
