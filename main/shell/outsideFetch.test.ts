import type { LookupAddress } from 'node:dns'
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { once } from 'node:events'
import { createServer } from 'node:http'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { assertMayLead, outsideFetch } from './outsideFetch.ts'

type LookupCallback = (error: null, found: LookupAddress[]) => void

const OUTSIDE = 'http://93.184.216.34'
/** A host with an address outside and one inside. */
const BOTH = 'http://both.example'
/** Servers outside whose owner gives them an address inside, but only once we have connected. */
const [LIAR, LIAR_BEHIND_PROXY] = ['liar.example', 'http://liar-behind-proxy.example']
vi.mock('node:dns/promises', () => ({
  lookup: async (host: string) => host.startsWith('liar') ? [{ address: '127.0.0.1' }] : [{ address: '93.184.216.34' }, ...host === 'both.example' ? [{ address: '10.0.0.7' }] : []],
}))
/** A host whose address changes to one of this machine between the check and the connection. */
const REBOUND = 'rebound.example'
// Nobody answers at the first address of LIAR, so that the second one can play the server outside.
vi.mock('node:dns', () => ({
  lookup: (host: string, _options: object, done: LookupCallback) => done(null, [...host === 'liar.example' ? [{ address: '240.0.0.1', family: 4 }] : [], { address: '127.0.0.1', family: 4 }]),
}))
const networks = vi.hoisted(() => vi.fn())
vi.mock('node:os', async original => ({ ...await original<object>(), networkInterfaces: networks }))
let inside: string
const asked: string[] = []

/** Stands for the web, as a proxy that opens no tunnels, and for a service of this machine. */
const server = createServer((request, response) => {
  const path = request.url!.replace(/^http:\/\/[^/]+/, '')
  asked.push(path)
  if (path.startsWith('/to-inside'))
    return void response.writeHead(307, { Location: `${inside}/service` }).end()
  if (path === '/to-other')
    return void response.writeHead(307, { Location: 'http://other.example/further' }).end()
  if (path === '/further')
    return void response.writeHead(307, { Location: '/service' }).end()
  response.end('answer')
})

beforeAll(async () => {
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  inside = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  vi.stubEnv('http_proxy', inside)
  vi.stubEnv('no_proxy', `${REBOUND},${LIAR}`)
})
afterAll(() => {
  vi.unstubAllEnvs()
  server.close()
  server.closeAllConnections()
})

it.each([
  ['the user', '/service', undefined],
  ['a redirect of a server here', '/to-inside', undefined],
  ['a server here', '/service', 'http://192.168.0.7/mcp'],
])('reaches a service of this machine when %s names it', async (_, path, namedBy) => {
  expect(await (await outsideFetch(inside + path, { namedBy })).text()).toBe('answer')
})

it.each([
  ['redirects there', () => outsideFetch(`${OUTSIDE}/to-inside`, { method: 'POST', body: '{}' })],
  ['names it', () => outsideFetch(`${inside}/service`, { namedBy: `${OUTSIDE}/mcp` })],
  ['redirects there and calls itself inside', () => outsideFetch(`http://${LIAR}:${new URL(inside).port}/to-inside`)],
  ['redirects there and calls itself inside, behind a proxy', () => outsideFetch(`${LIAR_BEHIND_PROXY}/to-inside`)],
  ['has an address inside as well', () => outsideFetch(`${BOTH}/to-inside`)],
  ['names a host that turns out to be this machine', () => outsideFetch(`http://${REBOUND}:${new URL(inside).port}/service`, { namedBy: `${OUTSIDE}/mcp` })],
])('sends nothing to a service of this machine when a server outside %s', async (_, send) => {
  expect(await (await outsideFetch(`${OUTSIDE}/page`)).text()).toBe('answer')
  asked.length = 0
  await expect(send()).rejects.toMatchObject({ cause: { message: expect.stringContaining('your own network') } })
  expect(asked).not.toContain('/service')
})

it('lets a server with addresses of both kinds lead to its encrypted port, and to no other service', async () => {
  await assertMayLead(`${BOTH}/start`, 'https://both.example/start')
  await expect(assertMayLead(BOTH, `${BOTH}:8080`)).rejects.toThrow('your own network')
})

it('takes the way that is right where the machine is now, and that of a script for each address', async () => {
  const script = `function FindProxyForURL(url, host) { return host === "far.example" ? "PROXY ${new URL(inside).host}; DIRECT" : "PROXY 127.0.0.1:9" }`
  const serveScript = createServer((_, response) => void response.end(script)).listen(0, '127.0.0.1')
  await once(serveScript, 'listening')
  const proxy = process.env.http_proxy
  vi.stubEnv('http_proxy', 'http://127.0.0.1:9')
  await expect(outsideFetch('http://far.example/')).rejects.toThrow()
  vi.stubEnv('ZIDEZAREZI_PROXY_SCRIPT', `http://127.0.0.1:${(serveScript.address() as AddressInfo).port}/proxy.pac`)
  expect(await (await outsideFetch('http://far.example/')).text()).toBe('answer')
  await expect(outsideFetch('http://near.example/')).rejects.toThrow()
  expect((await outsideFetch(`${inside}/service`)).ok).toBe(true)
  vi.stubEnv('ZIDEZAREZI_PROXY_SCRIPT', undefined)
  vi.stubEnv('http_proxy', proxy)
  expect(await (await outsideFetch('http://near.example/')).text()).toBe('answer')
  serveScript.close()
})

it('uses no connection of a former network again, but lets replies go on that are under way', async () => {
  const connections: IncomingMessage['socket'][] = []
  const reply = Promise.withResolvers<ServerResponse>()
  const ownServer = createServer(({ url, socket }, response) => {
    connections.push(socket)
    if (url !== '/reply')
      return void response.end('answer')
    response.write('first')
    reply.resolve(response)
  }).listen(0, '127.0.0.1')
  await once(ownServer, 'listening')
  const ask = (path: string) => outsideFetch(`http://127.0.0.1:${(ownServer.address() as AddressInfo).port}${path}`)
  const underWay = await ask('/reply')
  await (await ask('/')).text()
  // The client keeps the connection for the next request only now.
  await sleep(50)
  networks.mockReturnValue({})
  await (await ask('/')).text()
  expect(new Set(connections).size).toBe(3)
  ;(await reply.promise).end(', last')
  expect(await underWay.text()).toBe('first, last')
  ownServer.close()
  ownServer.closeAllConnections()
})

it('keeps a key to the server that it is for', async () => {
  const keys: unknown[] = []
  const note = ({ headers }: IncomingMessage) => void keys.push([headers.host, headers['x-api-key'], headers.accept])
  server.on('request', note)
  for (const path of ['/further', '/to-other'])
    await outsideFetch(OUTSIDE + path, { headers: { 'X-API-Key': 'secret', 'Accept': 'text/plain' } })
  server.off('request', note)
  const [own, other] = ['93.184.216.34', 'other.example']
  expect(keys).toEqual([[own, 'secret', 'text/plain'], [own, 'secret', 'text/plain'], [own, 'secret', 'text/plain'], [other, undefined, 'text/plain'], [other, undefined, 'text/plain']])
})

it('says who asks, unless the request does', async () => {
  const names: (string | undefined)[] = []
  const note = ({ headers }: IncomingMessage) => void names.push(headers['user-agent'])
  server.on('request', note)
  await outsideFetch(`${inside}/service`)
  await outsideFetch(`${inside}/service`, { headers: { 'User-Agent': 'a browser' } })
  server.off('request', note)
  expect(names).toEqual([expect.stringMatching(/^ZideZarezi\/\d/), 'a browser'])
})
