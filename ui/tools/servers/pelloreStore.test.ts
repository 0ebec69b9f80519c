/*
 * Runs the store and the HTTP client against a stubbed `fetch`, which plays both the companion and
 * the tool servers. The store tests open a fresh workspace database and a new Pinia, but
 * `companion` and the sessions lent to it are module state that outlives a test. A test that
 * depends on being connected or not therefore has to bring that about itself.
 */
import type { NamedServerConfig } from './serverConfig.ts'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, expect, it, vi } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { companion } from '#ui/data/tools/companion.ts'
import { listHttpMcpTools } from './httpMcpClient.ts'
import { usePelloreStore } from './pelloreStore.ts'

// A stubbed `fetch` or a stopped clock would otherwise reach into the next test, even after a
// failure.
afterEach(() => {
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

it('sends tools and their keys to no other address before that has told who it is', async () => {
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
  // Whatever the address, the answer has a known companion name and a `url`, the two things that
  // `tryConnect` demands.
  vi.stubGlobal('fetch', async () => Response.json({ name: 'ZideZarezi', url: 'http://localhost:1', features: {} }))
  const pellore = usePelloreStore()
  const refuse = vi.fn(async () => false)
  const file = (host: string, token = 'a') => new File([JSON.stringify({ host, token })], 'vorn.pellore')

  await pellore.tryConnect({ host: 'http://localhost:1', token: 'a' })
  // The trailing slash is cut before the comparison, so this is the same host and token and the
  // connection stays.
  await pellore.importAndApplyPelloreInfo(file('http://localhost:1/'), refuse)
  expect(companion.isConnected).toBe(true)
  // Another host ends the connection, and nothing is sent there until `tryConnect` is called for
  // it.
  await pellore.importAndApplyPelloreInfo(file('https://elsewhere.test'), refuse)
  expect(companion).toMatchObject({ host: 'https://elsewhere.test', isConnected: false })

  expect(refuse).not.toHaveBeenCalled()
  await pellore.importAndApplyPelloreInfo(file('https://elsewhere.test', '{VORN_OPENAI_API_KEY}'), refuse)
  expect(refuse).toHaveBeenCalledWith([expect.stringContaining('OPENAI_API_KEY to https://elsewhere.test')])
  // The space after the brace marks a refused variable, so the token holds neither the value nor a
  // usable reference.
  expect(companion.token).toBe('{ VORN_OPENAI_API_KEY}')
})

it('ends the programs that it has borrowed as soon as a chat needs none of them', async () => {
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
  // One body serves both requests: `name` and `url` for `whoAmI`, `status` and `servers` for the
  // listing.
  const answer = vi.fn(async (_address: URL, _request: { body: string }) => Response.json({ name: 'ZideZarezi', url: 'http://localhost:1', features: {}, status: 200, servers: [] }))
  vi.stubGlobal('fetch', answer)
  const pellore = usePelloreStore()
  await pellore.tryConnect({ host: 'http://localhost:1', token: 'a' })
  // A server with a command is not an HTTP tool, so the session "chat" is lent to the companion
  // and remembered.
  await pellore.listMcpTools([{ toolId: 'program', command: 'x' }], 'chat')
  answer.mockClear()

  await pellore.listMcpTools([{ toolId: 'page', transport: 'http', url: 'http://localhost:2/' }], 'chat')
  // Port 1 is the companion and port 2 the page. Listing an empty set of servers is how a lent
  // session is ended.
  const lent = answer.mock.calls.find(([address]) => address.port === '1')!
  expect([lent[0].searchParams.get('sessionId'), JSON.parse(lent[1].body)]).toEqual(['chat', { serverConfigs: [], commandPaths: [] }])
})

it('lists a session again that the lender has ended meanwhile, and calls once more', async () => {
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
  let isOpen = false
  // Calls get a 404 until a listing has been requested, after which the session counts as open for
  // good.
  vi.stubGlobal('fetch', async ({ pathname }: URL) => {
    isOpen ||= pathname.endsWith('list')
    return pathname.endsWith('use') && !isOpen ? new Response('Tool not found in session', { status: 404 }) : Response.json({ name: 'ZideZarezi', url: 'http://localhost:1', features: {}, status: 200, servers: [], body: [] })
  })
  const pellore = usePelloreStore()
  await pellore.tryConnect({ host: 'http://localhost:1', token: 'a' })
  // The expected order is use (404), list, use (200). The second try gets no `listAgain`, so it
  // cannot loop.
  const answer = await pellore.useMcpTool({ toolId: 'a', functionName: 'f', sessionId: 's' }, undefined, () => pellore.listMcpTools([{ toolId: 'a', command: 'x' }], 's'))
  expect(answer.isOk).toBe(true)
})

it('starts no server without all it needs, and says what each lacks', async () => {
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
  // Earlier tests leave the shared `companion` connected, and then "program" would meet no
  // obstacle.
  companion.isConnected = false
  const fetched = vi.fn(async () => new Response('', { status: 404 }))
  vi.stubGlobal('fetch', fetched)
  const list = async (...configs: NamedServerConfig[]) => (await usePelloreStore().listMcpTools(configs, 's')).unwrap().failures!.map(({ toolId, message }) => [toolId, message])
  const page = { toolId: 'page', transport: 'http', url: 'http://localhost:2/' } as const

  // Variables are checked before the connection, so "notes" is told about NOTES although it lacks
  // the companion as well.
  expect(await list({ toolId: 'notes', command: 'x', env: { FILE: '{VORN_NOTES}' } }, { toolId: 'key', command: 'x', env: { KEY: '{ VORN_KEY}' } }, { toolId: 'program', command: 'x' }, { ...page, headers: { 'X-Key': '{VORN_KEY}' } })).toEqual([
    ['notes', 'The active environment has no variable NOTES'],
    ['key', expect.stringContaining('no value yet: KEY')],
    ['program', expect.stringContaining('connect with Remote Service')],
    ['page', 'The active environment has no variable KEY'],
  ])
  // With an obstacle for each of the four, the listing returns before it makes a request.
  expect(fetched).not.toHaveBeenCalled()
  // "program" is held back beforehand, while "page" is really asked and fails with the 404.
  // Obstacles found beforehand come first in `failures`.
  expect((await list({ toolId: 'program', command: 'x' }, page)).map(([toolId]) => toolId)).toEqual(['program', 'page'])
  expect(fetched).toHaveBeenCalled()
})

it('lets a server that does not answer hold up only the first prompt', async () => {
  vi.useFakeTimers()
  vi.stubGlobal('fetch', () => new Promise(() => {}))
  const list = () => listHttpMcpTools({ tools: [{ toolId: 'a', transport: 'http', url: 'http://localhost:3/' }] })
  // The same server is listed twice: the first listing must give up within 30 seconds, the next
  // within 3. A listing that still waits loses the race to the text, which does not match.
  for (const patience of [30_000, 3000]) {
    const listing = list()
    await vi.advanceTimersByTimeAsync(patience)
    expect(await Promise.race([listing, 'still waiting'])).toMatchObject({ failures: [{ toolId: 'a' }] })
  }
})
