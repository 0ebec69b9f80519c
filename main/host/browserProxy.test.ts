import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { startStandIn } from '#test/world/standIn.ts'
import { proxyFlags } from './browserProxy.ts'
import { createHost } from './createHost.ts'

const ownSettings = async () => undefined

it('tells the browser the proxies of the environment where the system has none', async () => {
  const env = { http_proxy: 'http://proxy.firm:80', https_proxy: 'socks5h://ada:secret@proxy.firm:1080', no_proxy: '.intern,10.0.0.0/8,::1' }
  expect(await proxyFlags(env, ownSettings)).toEqual([
    '--proxy-server=https=socks5://proxy.firm:1080;http=http://proxy.firm',
    '--proxy-bypass-list=intern;*.intern;10.0.0.0/8;::1',
  ])
  expect(await proxyFlags(env, async () => ({ route: 'DIRECT', exceptions: [] }))).toEqual([])
  expect(await proxyFlags({ no_proxy: 'localhost' }, ownSettings)).toEqual([])
  expect(await proxyFlags({ http_proxy: 'http://proxy.firm' }, () => Promise.reject(new Error('gsettings does not answer')))).toContain('--proxy-server=http=http://proxy.firm')
})

it('tells its name and password to the proxy that they are for, and to no other', async () => {
  const logins = ['se:cret', 'pa%ss'].map(password => `Basic ${Buffer.from(`ada:${password}`).toString('base64')}`)
  const proxy = await startStandIn(({ headers }, response) => logins.includes(String(headers['proxy-authorization'])) ? response.end('inside') : response.writeHead(407, { 'Proxy-Authenticate': 'Basic realm="firm"' }).end('closed'))
  const folder = await mkdtemp(join(tmpdir(), 'proxy-'))
  vi.stubEnv('ZIDEZAREZI_HEADLESS', '1')
  const host = await createHost({ name: 'Test', userDataPath: folder, uiOrigin: 'http://localhost:47100', uiPort: 1, log: console })
  onTestFinished(async () => {
    vi.unstubAllEnvs()
    await Promise.all([host.stop(), proxy.stop()])
    await rm(folder, { recursive: true, maxRetries: 5 })
  })
  const seen: string[] = []
  const own = proxy.address.replace('http://', '')
  for (const [http, https] of [[`ada:se%3Acret@${own}`], [`ada:pa%ss@${own}`], [`ada:wrong@${own}`], [own, 'ada:pa%ss@proxy.firm:8080']]) {
    vi.stubEnv('http_proxy', http)
    vi.stubEnv('https_proxy', https)
    const page = await host.openHiddenPage({})
    seen.push(await page.load('http://web.example/').then(() => page.run('document.body.innerText'), () => 'no login'))
    await page.close()
  }
  expect(seen).toEqual(['inside', 'inside', 'closed', 'no login'])
})
