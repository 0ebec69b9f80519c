import type { ImportProgress } from '../localEngine.ts'
import { createPinia, setActivePinia } from 'pinia'
import { expect, it, vi } from 'vitest'
import { startStandIn } from '#test/world/standIn.ts'
import { importOllamaModel } from './importOllamaModel.ts'

vi.mock('./hashFile.ts', () => ({
  hashFile: async (_: File, { onProgress }: { onProgress: (percent: number) => void }) => {
    onProgress(50)
    return 'sha256:abc'
  },
}))

it('tells when a file has been read and is on its way to the server', async () => {
  setActivePinia(createPinia())
  // The blob's path ends in the mocked digest, so the HEAD request gets 201 and no POST follows.
  // The "tags" request gets a body without models, which findDigest turns into null.
  const server = await startStandIn(({ path }, response) => path.includes('/blobs/') ? response.writeHead(path.endsWith('abc') ? 201 : 404).end() : response.end('{"status":"success"}'))
  const told: ImportProgress[] = []
  await importOllamaModel({
    source: { name: 'm.gguf', isFolder: false, files: [new File(['x'], 'm.gguf')] },
    provider: { metadata: { extras: { inferenceEndpoint: server.address } } } as never,
    tell: progress => told.push(progress),
    signal: new AbortController().signal,
  })
  // The upload step is told even though the server has the blob already.
  expect(told.map(({ step, percent }) => [step, percent])).toEqual([['Reading file', undefined], ['Reading file', 50], ['Uploading file', undefined], ['Creating model', undefined]])
  await server.stop()
})
