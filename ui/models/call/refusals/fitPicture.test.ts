import type { PictureFittingRequest } from '#workers/pictureFittingWorker.ts'
import { expect, it, vi } from 'vitest'
import { fitPicture } from './fitPicture.ts'

it('draws a photo once for all chats that ask for it, also when the first one is stopped', async () => {
  const requests: PictureFittingRequest[] = []
  vi.stubGlobal('Worker', class extends EventTarget {
    terminate() {}
    postMessage(request: PictureFittingRequest) {
      requests.push(request)
      setTimeout(() => this.dispatchEvent(new MessageEvent('message', { data: new Blob(['drawn']) })))
    }
  })
  const photo = new Blob(['x'.repeat(2000)], { type: 'image/jpeg' })
  const ask = (source: string, signal?: AbortSignal) => fitPicture(photo, { source, isPhoto: true, mostBytes: 1000 }, signal)
  expect(new Set(await Promise.all([ask('a'), ask('a'), ask('a')])).size).toBe(1)
  expect(requests).toMatchObject([{ mostBytes: 1000, photoSide: 2000 }])

  const stopper = new AbortController()
  const stopped = ask('b', stopper.signal)
  const other = ask('b')
  stopper.abort()
  await expect(stopped).rejects.toThrow('aborted')
  expect(await (await other).text()).toBe('drawn')
  vi.unstubAllGlobals()
})
