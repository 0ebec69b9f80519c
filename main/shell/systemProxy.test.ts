import { expect, it, vi } from 'vitest'
import { applySystemProxy } from './systemProxy.ts'

const launchedWith = { HTTP_PROXY: 'http://old:1', https_proxy: 'http://old:1', HOME: '/home/ada', NO_PROXY: 'own.example' }

it.each([
  ['DIRECT', undefined],
  ['PROXY 10.0.0.1:8080; DIRECT', 'http://10.0.0.1:8080'],
  ['SOCKS5 proxy.local:1080', 'socks5://proxy.local:1080'],
])('%s is handed to child processes as %s', async (answer, address) => {
  const env: Record<string, string | undefined> = { ...launchedWith }
  await applySystemProxy({ resolveProxy: async () => ({ route: answer, exceptions: ['*.intern', '10.0.0.0/8'] }), probeAddress: '', env, log: { debug: vi.fn(), info: vi.fn(), warn: vi.fn() } })
  const { HOME, ...proxies } = env
  expect(HOME).toBe('/home/ada')
  expect(proxies).toEqual(address ? { HTTP_PROXY: address, HTTPS_PROXY: address, http_proxy: address, https_proxy: address, NO_PROXY: 'own.example,*.intern,10.0.0.0/8', no_proxy: 'own.example,*.intern,10.0.0.0/8' } : { NO_PROXY: 'own.example' })
})

it('keeps the environment\'s own proxies, with their passwords, where the system has no settings', async () => {
  const env: Record<string, string | undefined> = { HTTPS_PROXY: 'http://user:pass@proxy:3128', ALL_PROXY: 'socks5://socks:1080' }
  await applySystemProxy({ resolveProxy: async () => undefined, probeAddress: '', env, log: { debug: vi.fn(), info: vi.fn(), warn: vi.fn() } })
  expect(env).toEqual({ HTTPS_PROXY: 'http://user:pass@proxy:3128', ALL_PROXY: 'socks5://socks:1080', http_proxy: 'socks5://socks:1080', HTTP_PROXY: 'socks5://socks:1080' })
})

it.each([
  ['another kind of proxy', async () => ({ route: 'HTTPS secure.local:443', exceptions: [] })],
  ['a system that cannot tell', async () => { throw new Error('no settings') }],
])('leaves the environment alone for %s', async (_, resolveProxy) => {
  const env = { ...launchedWith }
  const warn = vi.fn()
  await applySystemProxy({ resolveProxy, probeAddress: '', env, log: { debug: vi.fn(), info: vi.fn(), warn } })
  expect(env).toEqual(launchedWith)
  expect(warn).toHaveBeenCalledOnce()
})
