/*
 * Drives the tools area through its channels, as the desktop's page would, and at the same time
 * over HTTP, as a remote page would. Each test has a new folder. The function open builds
 * registry, settings store and area over that folder, and calling it again after a stop plays a
 * restart of the program. The call to become starts the companion server and returns its local
 * address, which the HTTP requests then use. Tests of the tunnel put a script or a fetched build
 * in place of the real program.
 */
import type { AddressInfo } from 'node:net'
import type { DesktopArea } from '#main/shell/channelRegistry.ts'
import type { EngineReleases } from '../world/engineReleases.ts'
import { once } from 'node:events'
import { chmod, mkdtemp, readdir, readFile, rm, utimes, writeFile } from 'node:fs/promises'
import { createServer as createHttpServer } from 'node:http'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { gzipSync } from 'node:zlib'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { createChannelRegistry } from '#main/shell/channelRegistry.ts'
import { createConfigStore } from '#main/shell/configStore.ts'
import { createSecureStore } from '#main/shell/secureStore.ts'
import { TUNNEL_PAUSE_MS } from '#main/tools/companion.ts'
import { recordsOf } from '#main/tools/logins/loginRecords.ts'
import { createToolsArea } from '#main/tools/toolsArea.ts'
import { overrideAddresses } from '#shared/addresses.ts'
import { startEngineReleases } from '../world/engineReleases.ts'
import { startStandIn } from '../world/standIn.ts'
import { TUNNEL_PROJECT, tunnelBuild } from '../world/tunnelBuild.ts'
import { memorySecrets } from './memorySecrets.ts'

/**
 * All log levels share this one mock, so a single look at its calls covers everything that was
 * logged.
 */
const logLine = vi.fn()
const log = Object.fromEntries(['error', 'warn', 'info', 'verbose', 'debug', 'silly', 'log'].map(level => [level, logLine])) as never
/**
 * Flipping every bit twice gives the text back: "a" is 0x61, becomes 0x9E and then 0x61 again.
 * What is stored thus differs from the plain text, and a search for the token would find a leak.
 */
const encryption = { encrypt: async (text: string) => Buffer.from(text).map(byte => byte ^ 0xFF), decrypt: async (bytes: Uint8Array) => Buffer.from(bytes.map(byte => byte ^ 0xFF)).toString() }
const page = { send: () => {}, drained: async () => {}, gone: new AbortController().signal }
const fixture = { toolId: 'a', command: process.execPath, args: [join(import.meta.dirname, '../world/mcpServer.ts')] }
const token = 'a token of the user'

describe('the tools area with its companion server', () => {
  let folder: string
  let area: DesktopArea
  let channels: ReturnType<typeof createChannelRegistry>
  let store: ReturnType<typeof createConfigStore>
  // The variables are replaced, not reset. For a restart the old area has to be stopped first,
  // because afterwards nothing here refers to it any more.
  const open = () => {
    channels = createChannelRegistry()
    store = createConfigStore({ path: join(folder, 'settings.json'), log })
    area = createToolsArea({ userDataPath: folder, store, secrets: memorySecrets(), encryption, openLink: () => {}, answer: channels.answer, createLog: () => log })
    area.register(channels)
  }
  // A channel takes a list of arguments, and the request is its one element.
  const ask = async (channel: string, request?: unknown): Promise<any> => channels.answer(page, channel, [request])
  const become = (options = {}) => ask('tools:becomeRemoteConnector', { token, rememberToken: true, enableTunneling: false, ...options })
  const post = (address: string, body: unknown = {}, shown = token) =>
    fetch(address, { method: 'POST', headers: { 'Authorization': `Bearer ${shown}`, 'Content-Type': 'application/json', 'Origin': 'https://app.zidezarezi.example' }, body: JSON.stringify(body) })

  beforeEach(async () => {
    folder = await mkdtemp(join(tmpdir(), 'companion-'))
    open()
  })
  afterEach(async () => {
    // The area stops before its folder is removed, as several tests leave the server running, or a
    // tunnel program that lies in that folder.
    await area.stop!()
    await rm(folder, { recursive: true })
  })

  it('forgets the logins to tool servers when all data are cleared, and no other secret', async () => {
    const secrets = createSecureStore({ secretsFile: join(folder, 'secrets.json'), encryption, log })
    await secrets.set('another', 'one')
    await recordsOf(secrets, 'https://tools.example/').set('tokens', 'two')
    // A second area is created here because this one needs a secure store that writes to a file.
    // Its keys can then be read back from the disk.
    await createToolsArea({ userDataPath: folder, store, secrets, encryption, openLink: () => {}, answer: channels.answer, createLog: () => log }).clearData!()
    expect(Object.keys(JSON.parse(await readFile(join(folder, 'secrets.json'), 'utf8')))).toEqual(['another'])
  })

  it('answers nobody without the token, in a way that a page can read', async () => {
    const { data: { localUrl } } = await become()
    // A wrong token gives 400 with a plain text, and the refusal still carries the header for the
    // page's origin. Without that header, a browser would hide the answer from the page.
    const refused = await post(`${localUrl}/whoAmI`, {}, 'another')
    expect([refused.status, await refused.text(), refused.headers.get('WWW-Authenticate'), refused.headers.get('Access-Control-Allow-Origin')])
      .toEqual([400, 'Unauthorized', 'Bearer realm=\'sign\', error="invalid_request"', 'https://app.zidezarezi.example'])
    // A browser sends its preflight without the token, so this request must be answered although
    // it names none.
    const preflight = await fetch(`${localUrl}/whoAmI`, { method: 'OPTIONS', headers: { 'Origin': 'https://app.zidezarezi.example', 'Access-Control-Request-Method': 'POST', 'Access-Control-Request-Headers': 'authorization' } })
    expect([preflight.status, preflight.headers.get('Access-Control-Allow-Headers')]).toEqual([204, 'authorization'])
    // An origin that is not known gets no such header, and its browser then blocks the page.
    expect((await fetch(`${localUrl}/whoAmI`, { method: 'OPTIONS', headers: { Origin: 'https://elsewhere.test' } })).headers.get('Access-Control-Allow-Origin')).toBeNull()

    expect(await (await post(`${localUrl}/whoAmI`)).json()).toMatchObject({ name: 'ZideZarezi', type: 'web', url: localUrl, appData: {} })
    // A token of mere spaces counts as none.
    expect(await become({ token: ' ' })).toMatchObject({ status: 500, errorType: 'service' })
  })

  it('answers pages from the address that the user has named, also after a restart', async () => {
    const allowed = async (localUrl: string) => (await fetch(`${localUrl}/whoAmI`, { method: 'OPTIONS', headers: { Origin: 'https://studio.test' } })).headers.get('Access-Control-Allow-Origin')
    expect(await allowed((await become()).data.localUrl)).toBeNull()
    // The user may name a page with a path, but an Origin header has none, so the comparison and
    // the answer use the origin alone.
    expect(await allowed((await become({ webPage: 'https://studio.test/chat/' })).data.localUrl)).toBe('https://studio.test')
    await area.stop!()
    open()
    // Nothing asks for the connector here. It starts again from the settings, with the named page
    // still allowed.
    await area.init!()
    expect(await allowed((await ask('tools:getRemoteConnectionInfo')).data.localUrl)).toBe('https://studio.test')
  })

  it('lends tools, and leaves the desktop\'s own running when it stops', async () => {
    // This session belongs to the desktop and is opened before the companion starts. Its use at
    // the end shows that the companion's stop has not closed it.
    const own = await ask('tools:listTools', { serverConfigs: [fixture] })
    const { data: { localUrl } } = await become()
    const lent = await (await post(`${localUrl}/mcp/tools/list`, { serverConfigs: [fixture] })).json() as { sessionId: string }
    // Session, tool and function stand in the query, and the body holds the arguments alone.
    const use = (query: object, body = {}) => post(`${localUrl}/mcp/tools/use?${new URLSearchParams(query as Record<string, string>)}`, body)
    expect(await (await use({ sessionId: lent.sessionId, toolId: 'a', functionName: 'count' }, { args: {} })).json()).toEqual({ status: 200, body: [{ type: 'text', text: '1' }] })
    const refused = await use({ toolId: 'a', functionName: 'count' })
    expect([refused.status, await refused.text()]).toEqual([400, 'Session ID is required'])

    expect(await ask('tools:stopBeingRemoteConnector')).toEqual({ status: 200, message: 'Remote connector server stopped successfully' })
    // The request is rejected and not merely refused, since nobody listens at the address any
    // longer.
    await expect(post(`${localUrl}/whoAmI`)).rejects.toThrow()
    expect(await ask('tools:useTool', { sessionId: own.sessionId, toolId: 'a', functionName: 'count' })).toMatchObject({ status: 200 })
  })

  it('leaves it to the page to end calls and sessions', async () => {
    const { sessionId } = await ask('tools:listTools', { serverConfigs: [fixture] })
    const call = (functionName: string, requestId?: string) => ask('tools:useTool', { sessionId, toolId: 'a', functionName, requestId })
    // It is not awaited yet, because it would not come back until the page stops it by the id "a
    // call".
    const endless = call('never', 'a call')
    channels.deliver(page, 'tools:stopRequest', ['a call'])
    expect(await endless).toEqual({ status: 500, error: 'The call was stopped' })
    // Stopping one call leaves its session usable.
    expect(await call('count')).toMatchObject({ status: 200 })
    channels.deliver(page, 'tools:endSession', [sessionId])
    // A delivered message has no answer to wait for, so the end of the session shows only in a
    // later call that gets 404.
    await vi.waitUntil(async () => (await call('count')).status === 404)
  })

  it('lends searches and pages of other areas, and loads nothing but result pages', async () => {
    // These handlers take the place of other areas. Two of them return their request, so the HTTP
    // answer shows exactly what the companion has made of the address.
    channels.handle('tools:search', ({ q }) => ({ status: 200, body: atob(q!) }))
    channels.handle('tools:getYouTubeInfo', request => request as never)
    channels.handle('tools:getWebContent', request => request as never)
    const { data: { localUrl } } = await become()
    const get = async (path: string) => (await fetch(`${localUrl}${path}`, { headers: { Authorization: `Bearer ${token}` } })).json()
    // The search address is wrapped in JSON, then in base64, then escaped for the query, because
    // base64 may contain "+" and "/".
    const search = (url: string) => get(`/rtd?q=${encodeURIComponent(btoa(JSON.stringify({ url })))}`)
    expect(await search('https://www.google.com/search')).toMatchObject({ status: 200 })
    // An address on the own machine is refused even with the right token, or the companion would
    // fetch local pages for a remote one.
    expect(await search('http://127.0.0.1:1/')).toMatchObject({ status: 400 })
    expect(await get('/rtd?q=nonsense')).toMatchObject({ status: 400 })
    expect(await get('/yt/abc')).toEqual({ vid: 'abc' })
    // Values from a query are texts, so the option arrives as '1' and not as a number, and the
    // format is filled in as markdown.
    expect(await get('/web-content?url=a&removeImages=1')).toEqual({ url: 'a', contentFormat: 'markdown', defuddleOptions: { removeImages: '1' } })
  })

  it('leads to the local engine, wherever that runs by now', async () => {
    // The engine repeats method, address, body and authorization in its answer, so that the test
    // can read what was forwarded. Its compression and its own header for origins are there to see
    // how the companion passes them on.
    const engine = createHttpServer(async (request, response) => {
      const body = Buffer.concat(await request.toArray())
      response.writeHead(201, { 'Access-Control-Allow-Origin': '*', 'Content-Encoding': 'gzip' }).end(gzipSync(`${request.method} ${request.url} ${body} ${request.headers.authorization}`))
    }).listen(0, '127.0.0.1')
    await once(engine, 'listening')
    const { data: { localUrl } } = await become()
    const chat = () => post(`${localUrl}/localai/api/chat?a=b%2Fc`, { model: 'm' })
    // The settings do not name the engine's port yet, so the companion reports that it cannot
    // reach one.
    expect((await chat()).status).toBe(502)
    // The setting holds the wildcard address, which is one to listen on, and the companion must
    // still find the engine behind it. The port is read for each call, so the running companion
    // follows the change.
    store.set('localAIService.host', `0.0.0.0:${(engine.address() as AddressInfo).port}`)
    const answer = await chat()
    // The escaped slash stays escaped on its way. The final "undefined" shows that the user's
    // token is not handed to the engine, and the allowed origin is the page's own, not the
    // engine's "*".
    expect([answer.status, await answer.text(), answer.headers.get('Access-Control-Allow-Origin')]).toEqual([201, 'POST /api/chat?a=b%2Fc {"model":"m"} undefined', 'https://app.zidezarezi.example'])
    // The address that the user copies also serves the models, without "/localai".
    expect(await (await post(`${localUrl}/api/tags`, {})).text()).toBe('POST /api/tags {} undefined')
    engine.close()
    // Closing alone lets connections in use live on. Ending them too makes the next call meet an
    // engine that is gone.
    engine.closeAllConnections()
    expect((await chat()).status).toBe(502)
  })

  it('stops with its settings, before they are emptied', async () => {
    const { data: { localUrl } } = await become()
    await area.resetSettings!()
    await expect(post(`${localUrl}/whoAmI`)).rejects.toThrow()
    // The request above shows that the server has ended, and this that its entry is gone as well,
    // so a later start has nothing to resume.
    expect(store.get('remoteConnector')).toBeUndefined()
  })

  it('runs again after a restart only if its token was to be remembered, which no file and no log shows', async () => {
    await become()
    expect(await ask('tools:getRemoteConnectionInfo')).toMatchObject({ status: 200, data: { token } })
    await area.stop!()
    open()
    // A request during the start is answered once the connector runs.
    void area.init!()
    const { data } = await ask('tools:getRemoteConnectionInfo')
    expect((await post(`${data.localUrl}/whoAmI`)).status).toBe(200)

    // The connector already runs with the remembered token. Starting it again with the same token,
    // not to be remembered, must also remove the token that was kept.
    await become({ rememberToken: false })
    // While the connector runs, the settings show its token, even one that is not to be remembered.
    expect(await ask('tools:getRemoteConnectionInfo')).toMatchObject({ status: 200, data: { token } })
    await area.stop!()
    open()
    await area.init!()
    expect(await ask('tools:getRemoteConnectionInfo')).toEqual({ status: 404 })
    // The address is the one from the earlier run, where nothing may answer now.
    await expect(post(`${data.localUrl}/whoAmI`)).rejects.toThrow()
    expect(JSON.stringify(logLine.mock.calls)).not.toContain(token)
  })

  it('takes another port when its own is taken', async () => {
    // The port is occupied before the companion starts, so it has to choose another.
    const other = createServer().listen(11932, '127.0.0.1')
    // Listening fails where a running program has the port already, which is just as good.
    await once(other, 'listening').catch(() => {})
    const { data: { port, localUrl } } = await become()
    // If the listening above failed, there is no address to read, and the number of the port
    // itself is compared.
    expect(port).not.toBe((other.address() as AddressInfo | null)?.port ?? 11932)
    expect((await post(`${localUrl}/whoAmI`)).status).toBe(200)
    other.close()
  })

  it.each([
    ['gives the address of its tunnel', 'echo "at https://some-words.trycloudflare.com now" >&2; exec sleep 60', { status: 200, data: { tunnelUrl: 'https://some-words.trycloudflare.com' } }],
    ['does not run without the tunnel that was asked for', 'exit 1', { status: 500, errorType: 'tunneling', message: 'Tunnel not started.' }],
  ])('%s', async (_, script, expected) => {
    // The shell script plays the tunnel program. It prints its address to the error output, and
    // exec replaces the shell, so that killing the process ends the sleep too.
    await writeFile(join(folder, 'cloudflared'), `#!/bin/sh\n${script}\n`)
    await chmod(join(folder, 'cloudflared'), 0o755)
    // The folder comes first in the path, so the script is found before any installed program of
    // that name.
    vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
    expect(await become({ enableTunneling: true })).toMatchObject(expected)
    await area.stop!()
    open()
    await area.init!()
    // After the restart a tunnel that works is reported as before, while a failed one gives 404
    // and keeps its reason under "failure", so that the page can show why the connector does not
    // run.
    expect(await ask('tools:getRemoteConnectionInfo')).toMatchObject(expected.status === 200 ? expected : { status: 404, failure: expected })
    vi.unstubAllEnvs()
  })

  it('opens a new tunnel when its program has ended, and none once it is off', async () => {
    // Each run of this program prints another address, as the real one does.
    await writeFile(join(folder, 'cloudflared'), `#!/bin/sh\necho $$ >> ${folder}/runs\necho "https://run-$$.trycloudflare.com" >&2\nexec sleep 60\n`)
    await chmod(join(folder, 'cloudflared'), 0o755)
    vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
    // Each line is the process id of one run. As exec keeps the id, it is also the one to kill.
    const runs = async () => (await readFile(join(folder, 'runs'), 'utf8')).trim().split('\n').map(Number)
    const address = async () => (await ask('tools:getRemoteConnectionInfo')).data?.tunnelUrl
    const now = vi.spyOn(Date, 'now')
    await become({ enableTunneling: true })
    const [first] = await runs()
    expect(await address()).toBe(`https://run-${first}.trycloudflare.com`)

    // The argument is worked out with the real clock before the mock takes effect. From then on
    // the time stands still at one pause later, so the first tunnel seems to have run long enough
    // to be replaced at once.
    now.mockReturnValue(Date.now() + TUNNEL_PAUSE_MS)
    process.kill(first!)
    // Until the second run has written its line, the expected address contains "undefined" and
    // cannot match, so the wait goes on.
    await vi.waitFor(async () => expect(await address()).toBe(`https://run-${(await runs())[1]}.trycloudflare.com`), { timeout: 10_000 })

    // A tunnel that ends soon after its start is not opened again at once.
    process.kill((await runs())[1]!)
    // With the clock still standing, the second tunnel ends at the very moment of its start, which
    // is sooner than the pause allows.
    await vi.waitFor(async () => expect(await address()).toBeUndefined())
    await ask('tools:stopBeingRemoteConnector')
    now.mockRestore()
    // Two lines mean one start and one replacement, and no third run before or after the stop.
    expect(await runs()).toHaveLength(2)
    vi.unstubAllEnvs()
  })

  describe.runIf(process.platform === 'linux')('fetches the program for the tunnel when nobody has installed one', () => {
    let releases: EngineReleases
    beforeEach(async () => {
      releases = await startEngineReleases({ [TUNNEL_PROJECT]: [tunnelBuild('first')] })
      // The lookup of the latest release goes to the local server, which offers one build whose
      // name appears in its tunnel address.
      overrideAddresses({ tunnelProgram: `${releases.address}/repos/${TUNNEL_PROJECT}/releases/latest` })
    })
    afterEach(async () => {
      overrideAddresses({})
      await releases.stop()
    })
    const addressOfTunnel = async () => (await become({ enableTunneling: true })).data?.tunnelUrl

    it('once, and again only when it has grown old', async () => {
      expect(await addressOfTunnel()).toBe('https://first.trycloudflare.com')
      releases.projects[TUNNEL_PROJECT] = [tunnelBuild('second')]
      // A newer release exists by now, but the fetched program is still fresh, so it is used
      // without an update.
      expect(await addressOfTunnel()).toBe('https://first.trycloudflare.com')
      // Setting the file's times to 0, the beginning of 1970, makes it old without waiting.
      await utimes(join(folder, 'tunnel/cloudflared'), 0, 0)
      expect(await addressOfTunnel()).toBe('https://second.trycloudflare.com')
      await utimes(join(folder, 'tunnel/cloudflared'), 0, 0)
      // The program is old again, but the release server now has a fault. An old program that
      // works is preferred to none.
      releases.faults.limit = true
      expect(await addressOfTunnel()).toBe('https://second.trycloudflare.com')
    })

    it.each(['missing', 'wrong'] as const)('and runs nothing whose checksum is %s', async (digests) => {
      releases.faults.digests = digests
      expect(await become({ enableTunneling: true })).toMatchObject({ status: 500, errorType: 'tunneling', message: expect.stringContaining('checksum') })
      // The folder may be absent or empty; either way no unchecked file has been left behind.
      expect(await readdir(join(folder, 'tunnel')).catch(() => [])).toEqual([])
    })

    it('and lets nobody wait for it who turns the service off', async () => {
      // This server accepts the request and does not answer, so the start hangs in its download.
      const silent = await startStandIn(() => {})
      overrideAddresses({ tunnelProgram: silent.address })
      const starting = become({ enableTunneling: true })
      // The stop must come while the download is under way, so the test waits until the request
      // has arrived.
      await vi.waitUntil(() => silent.requests.length)
      expect(await ask('tools:stopBeingRemoteConnector')).toMatchObject({ status: 200 })
      // The pending start is ended by the stop and reports a failure, and the connector does not
      // come up afterwards.
      expect(await starting).toMatchObject({ status: 500 })
      expect(await ask('tools:getRemoteConnectionInfo')).toEqual({ status: 404 })
      await silent.stop()
    })
  })
})
