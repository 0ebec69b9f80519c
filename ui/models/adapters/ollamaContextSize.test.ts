// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest'
import { nextTick } from 'vue'

/** The context sizes with which the server has loaded the model by itself. */
let loads: number[] = []
let loaded: number | undefined
let ownSize = 4096
const server = {
  baseURL: 'http://far.example/api',
  async fetch(address: RequestInfo | URL) {
    if (String(address).endsWith('/generate'))
      loads.push(loaded = ownSize)
    return Response.json({ models: loaded ? [{ name: 'm:latest', context_length: loaded }] : [] })
  },
}

/** The first long prompt after a start of the program. */
async function chooseAfterStart(): Promise<number | undefined> {
  vi.resetModules()
  loads = []
  const { chooseContextSize } = await import('./ollamaContextSize.ts')
  const size = await chooseContextSize({ server, modelId: 'm', messages: [], replyTokens: 7000, maxContextSize: 32_768 })
  await nextTick()
  return size
}

it('finds out once what a server takes by itself, not after every start', async () => {
  const kept = new Map<string, string>()
  vi.stubGlobal('localStorage', { getItem: (name: string) => kept.get(name) ?? null, setItem: (name: string, text: string) => kept.set(name, text) })
  expect([await chooseAfterStart(), loads]).toEqual([8192, [4096]])
  expect([...kept.values()].join()).not.toContain('far.example')
  // The prompt has loaded the model with the chosen size.
  loaded = 8192
  expect([await chooseAfterStart(), loads]).toEqual([8192, []])
  loaded = undefined
  expect([await chooseAfterStart(), loads]).toEqual([8192, []])

  // The machine has got more memory: for a short prompt, the server has loaded the model with a larger size of its own.
  ownSize = loaded = 32_768
  expect([await chooseAfterStart(), loads]).toEqual([32_768, []])
  loaded = undefined
  expect([await chooseAfterStart(), loads]).toEqual([32_768, [32_768]])
})

it('has room for a table of numbers, of which each digit may be a token', async () => {
  const { chooseContextSize } = await import('./ollamaContextSize.ts')
  const message = { role: 'user', content: '7'.repeat(12_000), images: [] }
  expect(await chooseContextSize({ server, modelId: 'table', messages: [message] })).toBe(16_384)
})

it('keeps to the least that had to be asked for when chats ask at once', async () => {
  const { chooseContextSize, lowerContextSize } = await import('./ollamaContextSize.ts')
  loads = []
  for (const refused of [32_768, 16_384, 32_768])
    expect(lowerContextSize(server.baseURL, 'other', refused)).toBe(true)
  expect(await chooseContextSize({ server, modelId: 'other', messages: [], replyTokens: 30_000 })).toBe(8192)
  // The model is not loaded in vain between the requests.
  expect(loads).toEqual([])
})
