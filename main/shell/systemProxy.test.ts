import type { SystemProxy } from '#main/host/systemProxy.ts'
import { expect, it, vi } from 'vitest'
import { startStandIn } from '#test/world/standIn.ts'
import { createSystemProxy } from './systemProxy.ts'

type Environment = Record<string, string | undefined>

const OWN = 'localhost,127.0.0.1,::1'

/** What programs get that are started after each of these answers of the system. */
async function follow(launchedWith: Environment, ...answers: (SystemProxy | undefined | Error)[]) {
  const env = { ...launchedWith }
  const log = { debug: vi.fn(), info: vi.fn(), warn: vi.fn() }
  const resolveProxy = vi.fn<() => Promise<SystemProxy | undefined>>()
  const applySystemProxy = createSystemProxy({ resolveProxy, probeAddress: 'https://web.example', env, log })
  const seen: Environment[] = []
  for (const answer of answers) {
    if (answer instanceof Error)
      resolveProxy.mockRejectedValueOnce(answer)
    else
      resolveProxy.mockResolvedValueOnce(answer)
    await applySystemProxy()
    seen.push({ ...env })
  }
  return { seen, log }
}

const proxies = (address: string) => ({ HTTP_PROXY: address, HTTPS_PROXY: address, http_proxy: address, https_proxy: address })
const exceptions = (list: string) => ({ NO_PROXY: list, no_proxy: list })

it('gives the proxy of the network that the machine is in now, and at last that of the start', async () => {
  const { seen, log } = await follow(
    { HTTPS_PROXY: 'proxy.home:1', HOME: '/home/ada', NO_PROXY: 'own.example' },
    { route: 'PROXY 10.0.0.1:8080; DIRECT', exceptions: ['*.intern', 'localhost'] },
    { route: 'SOCKS5 proxy.local:1080', exceptions: [] },
    { route: 'DIRECT', exceptions: [] },
    undefined,
    undefined,
  )
  const rest = { HOME: '/home/ada', NODE_USE_ENV_PROXY: '1', ...exceptions(`own.example,${OWN}`) }
  const { NODE_USE_ENV_PROXY: _, ...withoutNode } = rest
  expect(seen).toEqual([
    { ...rest, ...proxies('http://10.0.0.1:8080'), ...exceptions('own.example,*.intern,localhost,127.0.0.1,::1') },
    { ...withoutNode, ...proxies('socks5://proxy.local:1080') },
    rest,
    { ...rest, HTTPS_PROXY: 'http://proxy.home:1', https_proxy: 'http://proxy.home:1' },
    seen[3],
  ])
  expect(log.debug).toHaveBeenCalledTimes(2)
})

it('keeps what the user has set, with passwords', async () => {
  const { seen } = await follow({ HTTPS_PROXY: 'http://user:pass@proxy:3128', ALL_PROXY: 'http://other:1', NODE_USE_ENV_PROXY: '0' }, undefined)
  expect(seen[0]).toMatchObject({ https_proxy: 'http://user:pass@proxy:3128', http_proxy: 'http://other:1', NODE_USE_ENV_PROXY: '0' })
})

it('keeps the login of the environment for the proxy that the system names without one', async () => {
  const { seen } = await follow({ http_proxy: 'ada:secret@proxy.firm:8080' }, { route: 'PROXY proxy.firm:8080', exceptions: [] }, { route: 'PROXY other.firm:8080', exceptions: [] })
  expect(seen).toMatchObject([proxies('http://ada:secret@proxy.firm:8080'), proxies('http://other.firm:8080')])
})

it.each([
  ['another kind of proxy', { route: 'HTTPS secure.local:443', exceptions: [] }],
  ['a script that cannot be had', { script: 'http://127.0.0.1:9/proxy.pac', exceptions: [] }],
  ['a script that never ends', { script: 'data:,function FindProxyForURL() { while (true); }', exceptions: [] }],
  ['a system that cannot tell', new Error('no settings')],
])('leaves the proxies of the environment for %s, and says so once', async (_, answer) => {
  const launchedWith = proxies('http://old:1')
  const { seen, log } = await follow(launchedWith, answer, answer)
  expect(seen[1]).toMatchObject(launchedWith)
  expect(log.warn).toHaveBeenCalledOnce()
})

it('asks the script that chooses a proxy', async () => {
  const { address, stop } = await startStandIn((_, response) => response.end('function FindProxyForURL(url, host) { return host === "web.example" ? "PROXY by.script:80" : "DIRECT" }'))
  const { seen } = await follow({}, { script: address, exceptions: [] })
  expect(seen[0]).toMatchObject({ ...proxies('http://by.script:80'), ZIDEZAREZI_PROXY_SCRIPT: address })
  await stop()
})
