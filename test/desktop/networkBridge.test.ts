/*
 * Drives the network bridge end to end: a local HTTP server plays the web site, and each test asks
 * for an address through a page opened on a started bridge. The answer to a request carries status
 * and headers, while the body's pieces and the end arrive as events on channels made from the
 * request's id. The page keeps its events across tests, so every request has an id of its own. The
 * server counts in sent and closedEarly, which a test sets to zero before it relies on them.
 */
import type { DesktopNetworkRequest } from '#shared/channels/network.ts'
import { once } from 'node:events'
import { createServer } from 'node:http'
import { pipeline } from 'node:stream/promises'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { createNetworkBridgeArea } from '#main/shell/networkBridge.ts'
import { createDesktopNetworkResponseChannels, DESKTOP_NETWORK_CHANNELS } from '#shared/channels/network.ts'
import { openPage, startBridge } from './bridgeClient.ts'

const log = { error: vi.fn() }
let bridge: Awaited<ReturnType<typeof startBridge>>
let page: Awaited<ReturnType<typeof openPage>>
let site: string
let sent = 0
let closedEarly = 0

/**
 * The addition to sent runs only when the consumer asks for the next piece, so the count follows
 * what the response has really taken, in steps of 1 MiB.
 */
async function* endlessBody() {
  for (const piece = Buffer.alloc(1 << 20); ; sent += piece.length)
    yield piece
}

const server = createServer(async (request, response) => {
  // A close also follows a complete answer; writableFinished tells the two apart, so only answers
  // that were cut off are counted.
  response.on('close', () => closedEarly += response.writableFinished ? 0 : 1)
  if (request.url === '/empty')
    return void response.writeHead(204).end()
  // The pipeline takes a new piece only when the response has room. It rejects when the connection
  // closes early, which here is expected and must not surface as an unhandled rejection.
  if (request.url === '/endless')
    return void pipeline(endlessBody, response).catch(() => {})
  response.writeHead(404, { 'X-Method': request.method!, 'X-Key': request.headers['x-key'] ?? '' })
  const body = Buffer.concat(await request.toArray())
  // Counted before the write: the event for the first piece could otherwise already be included,
  // and the wait below would run its full five seconds.
  const known = page.events.length
  response.write(body)
  // Sends the rest only once the first piece has arrived, however busy the machine is.
  if (body.length > 0)
    await vi.waitFor(() => expect(page.events.length).toBeGreaterThan(known), 5000).catch(() => {})
  response.end(' second')
})

beforeAll(async () => {
  // Requests to this machine must not go through a proxy.
  process.env.HTTP_PROXY = 'http://127.0.0.1:1'
  // Port 0 lets the system pick a free one, so the address can be read only after the server
  // listens.
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  site = `http://127.0.0.1:${(server.address() as { port: number }).port}`
  bridge = await startBridge()
  // The limit of 64 MiB equals 64 pieces of endlessBody.
  createNetworkBridgeArea({ uploads: bridge.uploads, log, answerLimit: 64 << 20 }).register(bridge.channels)
  page = await openPage(bridge)
})

afterAll(async () => {
  server.closeAllConnections()
  server.close()
  await bridge.stop()
})

function fetchThrough(request: Partial<DesktopNetworkRequest>) {
  return page.request(DESKTOP_NETWORK_CHANNELS.REQUEST, { requestId: 'r', method: 'GET', headers: {}, ...request })
}

/** The events of one request, until it ended. */
async function eventsOf(requestId: string) {
  const { chunk, done, error } = createDesktopNetworkResponseChannels(requestId)
  await vi.waitFor(() => expect(page.events.some(([channel]) => channel === done || channel === error)).toBe(true), 20_000)
  const own = page.events.filter(([channel]) => [chunk, done, error].includes(channel as never))
  return {
    body: own.filter(([channel]) => channel === chunk).map(([, payload]) => Buffer.from((payload as { chunk: Uint8Array }).chunk).toString()),
    end: own.filter(([channel]) => channel !== chunk).map(([channel]) => channel === done ? 'done' : 'error'),
  }
}

it('streams an answer piece by piece, an error status included', async () => {
  const answer = await fetchThrough({ requestId: 'a', url: `${site}/`, method: 'POST', headers: { 'x-key': 'k' }, body: Buffer.from('first') })
  expect(answer).toMatchObject({ status: 404, headers: expect.arrayContaining([['x-method', 'POST'], ['x-key', 'k']]) })
  expect(await eventsOf('a')).toEqual({ body: ['first', ' second'], end: ['done'] })
})

it('takes a large body ahead of its request', async () => {
  const address = await page.request(DESKTOP_NETWORK_CHANNELS.UPLOAD, { requestId: 'large', size: 5 }) as string
  // The upload is tied to the request by the id alone: the request below has no body, yet the
  // server echoes 'first'.
  expect((await fetch(`http://127.0.0.1:${bridge.port}${address}`, { method: 'PUT', body: 'first' })).status).toBe(204)
  await fetchThrough({ requestId: 'large', url: `${site}/`, method: 'POST' })
  expect(await eventsOf('large')).toEqual({ body: ['first', ' second'], end: ['done'] })
})

it('ends an answer without a body at once', async () => {
  expect(await fetchThrough({ requestId: 'b', url: `${site}/empty` })).toMatchObject({ status: 204 })
  expect(await eventsOf('b')).toEqual({ body: [], end: ['done'] })
})

it('fails with the reason and never logs the query or the headers', async () => {
  await expect(fetchThrough({ requestId: 'c', url: 'http://127.0.0.1:1/' })).rejects.toThrow(/ECONNREFUSED|bad port/)
  expect((await eventsOf('c')).end).toEqual(['error'])
  await expect(fetchThrough({ requestId: '', url: `${site}/?key=hidden`, headers: { authorization: 'hidden' } })).rejects.toThrow('Invalid fetch request payload')
  // The mock is not cleared in this file, so the count also covers the tests above. Of the two
  // failures here, one is logged.
  expect(log.error).toHaveBeenCalledOnce()
  expect(JSON.stringify(log.error.mock.calls)).not.toContain('hidden')
})

it('stops reading on an abort', async () => {
  closedEarly = 0
  await fetchThrough({ requestId: 'd', url: `${site}/endless` })
  page.send(DESKTOP_NETWORK_CHANNELS.ABORT, { requestId: 'd' })
  expect((await eventsOf('d')).end).toEqual(['error'])
  await vi.waitFor(() => expect(closedEarly).toBe(1))
})

it('ends an answer that never ends', async () => {
  closedEarly = 0
  await fetchThrough({ requestId: 'f', url: `${site}/endless` })
  // Nobody aborts here; the answer limit has to end it.
  expect((await eventsOf('f')).end).toEqual(['error'])
  await vi.waitFor(() => expect(closedEarly).toBe(1))
})

it('reads no faster than the page takes, and no longer than there is a page', async () => {
  // A page of its own, since it is paused and closed and the shared one must stay usable.
  const slow = await openPage(bridge)
  slow.pause()
  sent = 0
  slow.request(DESKTOP_NETWORK_CHANNELS.REQUEST, { requestId: 'e', method: 'GET', headers: {}, url: `${site}/endless` }).catch(() => {})
  await wait(500)
  expect(sent).toBeGreaterThan(0)
  // Staying under the answer limit shows that the paused page held the server back, not that the
  // limit cut the answer.
  expect(sent).toBeLessThan(64 << 20)
  closedEarly = 0
  slow.close()
  await vi.waitFor(() => expect(closedEarly).toBe(1))
})
