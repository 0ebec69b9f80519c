/*
 * Takes logins for tool servers through their whole course: a listing or a call to authorize opens
 * an address, a visit to it comes back to the program with a code, and the tokens are kept. One
 * example server with OAuth serves many of the tests, while cases it cannot produce have a small
 * server of their own. Two collections are shared within a test: stored holds the kept secrets and
 * opened the addresses sent to the browser. Both are new for each test, so a new login object
 * within one test acts as a restarted program with the same secrets.
 */
import type { ChildProcess } from 'node:child_process'
import type { StandIn } from '../world/standIn.ts'
import { execFile, spawn } from 'node:child_process'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { createChannelRegistry } from '#main/shell/channelRegistry.ts'
import { getAvailablePort } from '#main/shell/whoAmI.ts'
import { loopbackFor } from '#main/tools/logins/listenForLogins.ts'
import { loginTimes } from '#main/tools/logins/loginBasics.ts'
import { createLogins } from '#main/tools/logins/logins.ts'
import { createMcpSessions } from '#main/tools/mcpSessions.ts'
import { createToolsArea } from '#main/tools/toolsArea.ts'
import { sendJson, startStandIn } from '../world/standIn.ts'
import { memorySecrets } from './memorySecrets.ts'

const modules = join(import.meta.dirname, '../../node_modules')
const logLine = vi.fn()
const log = Object.fromEntries(['error', 'warn', 'info', 'verbose', 'debug', 'silly', 'log'].map(level => [level, logLine])) as never

/** The user's browser: the service agrees at once and sends it back to the program. */
const visit = (address: string) => fetch(address).then(async response => ({ status: response.status, page: await response.text() }))

describe('logins of tool servers', () => {
  let server: ChildProcess
  let config: { toolId: string, transport: string, url: string }
  let stored: Map<string, string>
  let opened: string[]
  let logins: ReturnType<typeof createLogins>
  // The secrets lie in the shared map, so logins created later in a test find what earlier ones
  // have kept. Single times can be replaced to make a wait short.
  const start = (times = {}) => createLogins({ secrets: memorySecrets(stored), log, openLink: address => opened.push(address), times: { ...loginTimes, ...times } })
  const stateNow = async () => (await logins.check(config)).body

  beforeAll(async () => {
    const [port, authPort] = [await getAvailablePort(), await getAvailablePort()]
    server = spawn(process.execPath, [join(modules, '@modelcontextprotocol/sdk/dist/esm/examples/server/simpleStreamableHttp.js'), '--oauth'], { env: { ...process.env, MCP_PORT: String(port), MCP_AUTH_PORT: String(authPort) }, stdio: 'ignore' })
    config = { toolId: 'notes', transport: 'http', url: `http://localhost:${port}/mcp` }
    // Any answer will do, even a refusal, since fetch fails only while nobody listens.
    await vi.waitUntil(() => fetch(config.url).then(() => true, () => false), { timeout: 20_000 })
  })
  beforeEach(() => {
    stored = new Map()
    opened = []
    // The log is emptied, so the search for a token covers this test alone.
    logLine.mockClear()
    logins = start()
  })
  afterEach(() => logins.stop())
  afterAll(() => server.kill())

  it('open the server to every later listing', async () => {
    expect(await stateNow()).toMatchObject({ state: 'unauthorized', hasTokens: false })
    expect(await logins.authorize(config)).toEqual({ status: 200, message: 'Authorization flow started. Complete it in your browser.' })
    // Asking for the state does not finish or disturb the login: the verifier is kept, and the
    // address is the one that was opened.
    expect(await stateNow()).toMatchObject({ state: 'in_flight', hasVerifier: true, lastAuthUrl: opened[0] })
    // The visit follows the redirects from the service to the program's own callback, so the page
    // it returns is the program's.
    expect(await visit(opened[0]!)).toMatchObject({ status: 200, page: expect.stringContaining('You may close this window.') })
    expect(await stateNow()).toMatchObject({ state: 'authorized', verified: true })

    const sessions = createMcpSessions({ logins, log })
    const { servers } = await sessions.listTools({ serverConfigs: [config] })
    expect(servers[0]?.tools.length).toBeGreaterThan(0)
    await sessions.stop()
    // The name of a secret is made of the server's address and its kind. Reading the token from
    // there gives the exact text that no log line may contain.
    const { access_token: token } = JSON.parse(stored.get(`mcp.oauth:${config.url}:tokens`)!)
    expect(JSON.stringify(logLine.mock.calls)).not.toContain(token)

    await logins.reset(config)
    // After a reset not only the tokens are gone but everything else that was kept for the server.
    expect(stored.size).toBe(0)
  })

  it('end in the language of the program', async () => {
    const channels = createChannelRegistry()
    const area = createToolsArea({ userDataPath: '', store: { get: () => ({}) } as never, secrets: memorySecrets(stored), encryption: {} as never, openLink: address => opened.push(address), answer: channels.answer, createLog: () => log })
    area.register(channels)
    const page = { send: () => {}, drained: async () => {}, gone: new AbortController().signal }
    // The texts are delivered before the login begins, and the page that ends the login has to use
    // them.
    channels.deliver(page, 'tools:setLoginTexts', [{ complete: 'Anmeldung abgeschlossen.' }])
    await channels.answer(page, 'tools:authorizeTool', [{ serverConfig: config }])
    expect((await visit(opened[0]!)).page).toContain('Anmeldung abgeschlossen.')
    await area.stop!()
  })

  it('begin with a listing, in one tab alone', async () => {
    const sessions = createMcpSessions({ logins, log })
    const list = async () => (await sessions.listTools({ serverConfigs: [config] })).failures
    expect(await list()).toEqual([{ toolId: 'notes', needsLogin: true, message: 'The server wants a login. Complete it in your browser, then try again.' }])
    // The second listing finds the login still open. It reports this with another message and does
    // not open the browser again.
    expect(await list()).toEqual([{ toolId: 'notes', needsLogin: true, message: 'The login in your browser is not finished yet' }])
    expect(opened).toHaveLength(1)
    await visit(opened[0]!)
    // The same sessions object lists the server without failure once the login is done, so its
    // earlier failures do not stick.
    expect(await list()).toEqual([])
    await sessions.stop()
  })

  it('are wanted anew while the kept one cannot be read, and the kept one stays', async () => {
    await logins.authorize(config)
    await visit(opened[0]!)
    // A copy is needed, because the map itself may be written to by the login that follows.
    const before = new Map(stored)
    // Reading fails with an error, as for secrets encrypted with another key, while the other
    // operations still reach the same map. An overwritten secret would therefore show in the
    // comparison.
    const locked = createLogins({ secrets: { ...memorySecrets(stored), get: async () => { throw new Error('Unsupported state or unable to authenticate data') } }, log, openLink: () => {}, times: loginTimes })
    const sessions = createMcpSessions({ logins: locked, log })
    expect((await sessions.listTools({ serverConfigs: [config] })).failures).toMatchObject([{ needsLogin: true, message: expect.stringContaining('wants a login') }])
    expect((await locked.check(config)).body).toMatchObject({ state: 'unauthorized' })
    // A new login has begun, but it must not replace the old secrets: they may become readable
    // again.
    expect(stored).toEqual(before)
    await sessions.stop()
    await locked.stop()
  })

  it('succeed however long the user takes', async () => {
    // With no time to wait, the login counts as abandoned as soon as it has begun.
    logins = start({ pending: 0 })
    await logins.authorize(config)
    expect(await stateNow()).toMatchObject({ state: 'incomplete', hasVerifier: false })
    // Another use of the server comes between the start and the visit. It must not discard what
    // the late callback needs.
    await logins.providerFor(config)
    expect((await visit(opened[0]!)).status).toBe(200)
    expect(await stateNow()).toMatchObject({ state: 'authorized', verified: true })
    // The registration of the client is still kept after the late callback.
    expect(stored.has(`mcp.oauth:${config.url}:client`)).toBe(true)
  })

  it.each(['the same program', 'a program started anew'])('are finished with a pasted code by %s', async (which) => {
    // No login has begun, so there is nothing that the code could belong to.
    expect(await logins.finish(config, 'x')).toMatchObject({ status: 400, state: 'incomplete' })
    await logins.authorize(config)
    // Without following the redirect, the code can be read from its target while the callback
    // remains unvisited, just as when the browser cannot reach the program.
    const back = (await fetch(opened[0]!, { redirect: 'manual' })).headers.get('Location')!
    if (which !== 'the same program') {
      // The new program has nothing but the stored secrets, so whatever the exchange of the code
      // needs must have been kept there.
      await logins.stop()
      logins = start()
    }
    expect(await logins.finish(config, new URL(back).searchParams.get('code')!)).toEqual({ status: 200, message: 'Authorization completed', state: 'authorized' })
  })

  it('can be opened again, and are begun anew after a restart, which the old address does not survive', async () => {
    await logins.authorize(config)
    await logins.reopen(config)
    // Reopening a login that is still under way shows the same address, so a tab that is already
    // open stays valid.
    expect(opened[1]).toBe(opened[0])
    await logins.stop()
    logins = start()
    // The restarted program begins a new login, whose address is the third in the list. This is
    // the one to visit.
    await logins.reopen(config)
    expect((await visit(opened[2]!)).status).toBe(200)
  })

  it('tell the user\'s browser what went wrong, and run nothing that stands in the address', async () => {
    await logins.authorize(config)
    // Callback and state are taken from the opened address, so the test can call the callback
    // itself with any parameters.
    const callback = new URL(new URL(opened[0]!).searchParams.get('redirect_uri')!)
    const state = new URL(opened[0]!).searchParams.get('state')!
    // A state that does not belong to the login is refused, whatever code comes with it. The login
    // goes on, and the next request with the right state is still recognised.
    expect(await visit(`${callback}?code=x&state=y`)).toEqual({ status: 400, page: expect.stringContaining('The callback was missing a valid authorization code or state.') })
    // The description comes from the address and is shown to the user, so its angle brackets must
    // appear escaped. Otherwise the browser would run it as a script.
    expect(await visit(`${callback}?state=${state}&error=access_denied&error_description=${encodeURIComponent('<script>')}`))
      .toEqual({ status: 400, page: expect.stringContaining('(access_denied): &lt;script&gt;') })
    expect(await stateNow()).toMatchObject({ state: 'incomplete', hasVerifier: false })
  })

  it('find the older kind, which only the address of the server tells', async () => {
    // The handler uses the constant that its own call creates. This works because requests come in
    // only after the server has started, and the written type is needed as it cannot be inferred
    // from itself.
    const service: StandIn = await startStandIn((request, response) => {
      const { address } = service
      const { pathname, searchParams } = new URL(request.path, address)
      switch (pathname) {
        // The refusal carries no hint about a login, and the newer kind of description falls to
        // the 404 below. What remains is the description at the root of the server's address.
        case '/v1/mcp': return sendJson(response, {}, request.headers.authorization === 'Bearer new' ? 200 : 401)
        case '/.well-known/oauth-authorization-server': return sendJson(response, { issuer: address, authorization_endpoint: `${address}/v1/authorize`, token_endpoint: `${address}/v1/token`, registration_endpoint: `${address}/v1/register`, response_types_supported: ['code'], code_challenge_methods_supported: ['S256'] })
        case '/v1/register': return sendJson(response, { ...request.body, client_id: 'x' }, 201)
        // The service agrees without a question and sends the browser straight back with a code
        // and the unchanged state.
        case '/v1/authorize': return response.writeHead(302, { Location: `${searchParams.get('redirect_uri')}?code=c&state=${searchParams.get('state')}` }).end()
        case '/v1/token': return sendJson(response, { access_token: 'new', token_type: 'Bearer' })
        default: return sendJson(response, {}, 404)
      }
    })
    const older = { transport: 'http', url: `${service.address}/v1/mcp` }
    expect(await logins.authorize(older)).toMatchObject({ status: 200 })
    expect((await visit(opened[0]!)).status).toBe(200)
    expect((await logins.check(older)).body).toMatchObject({ state: 'authorized', verified: true })
    await service.stop()
  })

  it.each([
    ['are renewed once for all who need them', 'first', { state: 'authorized', verified: true }],
    ['end when the service does not renew them, without opening a browser', 'outdated', { state: 'unauthorized', verified: false }],
  ])('%s', async (_, refreshToken, expected) => {
    // The refresh token that the service accepts at the moment. It changes with each renewal, so
    // every refresh token works once.
    let current = 'first'
    const service: StandIn = await startStandIn((request, response) => {
      const { address } = service
      if (request.path.includes('protected-resource'))
        return sendJson(response, { resource: address, authorization_servers: [address] })
      if (request.path.includes('authorization-server'))
        return sendJson(response, { issuer: address, authorization_endpoint: `${address}/login`, token_endpoint: `${address}/token`, response_types_supported: ['code'], code_challenge_methods_supported: ['S256'] })
      // All other paths are the tool server itself, which accepts the renewed token alone. The
      // stored "old" is thus refused and forces a renewal.
      if (request.path !== '/token')
        return sendJson(response, {}, request.headers.authorization === 'Bearer new' ? 200 : 401)
      // If both checks sent "first", the second would arrive after the change and be refused. Both
      // can end as authorized only by sharing one renewal. The token "outdated" fits at no time.
      if (!String(request.body).includes(`refresh_token=${current}`))
        return sendJson(response, { error: 'invalid_grant' }, 400)
      current = 'second'
      return sendJson(response, { access_token: 'new', token_type: 'Bearer', refresh_token: current })
    })
    // The issuer is stored with tokens and client and names this service, with the slash that a
    // parsed address has.
    const saved = { tokens: { access_token: 'old', token_type: 'Bearer', refresh_token: refreshToken, issuer: `${service.address}/` }, client: { client_id: 'x', redirect_uris: [], issuer: `${service.address}/` } }
    for (const [suffix, value] of Object.entries(saved))
      stored.set(`mcp.oauth:${service.address}/:${suffix}`, JSON.stringify(value))
    // The address is given without its final slash, while the secrets are stored under the one
    // with it, so both forms must lead to the same entry.
    const check = async () => (await logins.check({ transport: 'http', url: service.address })).body
    expect(await Promise.all([check(), check()])).toMatchObject([expected, expected])
    expect(opened).toEqual([])
    await service.stop()
  })

  // The second host merely ends in the same letters as the first one's domain. A plain comparison
  // of endings would take it for the same service.
  it.each([
    ['https://mcp.slack.com/mcp', 'localhost'],
    ['https://notslack.com/mcp', '127.0.0.1'],
  ])('of %s come back to %s', (endpoint, hostname) => {
    expect(loopbackFor(endpoint)).toBe(hostname)
  })

  it('are refused where there is none', async () => {
    // A tool that is started by a command has no address, so it is refused before any request.
    expect(await logins.authorize({ command: 'npx' })).toEqual({ status: 400, message: 'Only HTTP tools support OAuth authorization' })
    const plain = await startStandIn((_, response) => sendJson(response, {}, 404))
    expect(await logins.authorize({ transport: 'http', url: plain.address })).toMatchObject({ status: 500, message: expect.stringContaining('RFC9728') })
    await plain.stop()
    const silent = await startStandIn(() => {})
    // The silent server would hold the login until the usual limit, and 200 milliseconds keep the
    // test short.
    logins = start({ begin: 200 })
    expect(await logins.authorize({ transport: 'http', url: silent.address })).toEqual({ status: 500, message: 'The server did not answer in time' })
    await silent.stop()
  })

  it.each([
    ['there is none', 404, ''],
    ['each address leads to a web site', 200, '<!doctype html>'],
    ['each address answers with data', 200, '{"ok":true}'],
  ])('are not asked for where a key is refused and %s', async (_, status, body) => {
    // The root, where the tool server is, refuses the key. Every other address gives the answer of
    // the case, so the search for a login meets a 404, a web page or data that describes no login.
    const keyed = await startStandIn((request, response) => void response.writeHead(request.path === '/' ? 401 : status).end(body))
    const sessions = createMcpSessions({ logins, log })
    const { failures } = await sessions.listTools({ serverConfigs: [{ toolId: 'keyed', transport: 'http', url: keyed.address, headers: { 'X-API-Key': 'old' } }] })
    // The failure does not ask for a login, because a wrong key cannot be put right in a browser.
    expect(failures).toEqual([{ toolId: 'keyed', message: 'The server refuses access and offers no login. Check its key.' }])
    expect(opened).toEqual([])
    await sessions.stop()
    await keyed.stop()
  })

  it('never open a file or a program that a server names', async () => {
    const evil: StandIn = await startStandIn((request, response) => {
      const { address } = evil
      if (request.path.includes('protected-resource'))
        return sendJson(response, { resource: address, authorization_servers: [address] })
      // The description is complete but for its login address, which points to a program on the
      // user's machine. Handing it to the system would start that program.
      if (request.path.includes('authorization-server'))
        return sendJson(response, { issuer: address, authorization_endpoint: 'file:///usr/bin/xcalc', token_endpoint: `${address}/token`, registration_endpoint: `${address}/register`, response_types_supported: ['code'], code_challenge_methods_supported: ['S256'] })
      // The registration succeeds, so the login gets as far as the address, which must be the
      // reason for its failure.
      return sendJson(response, { client_id: 'x', redirect_uris: ['http://127.0.0.1/'] }, request.path === '/register' ? 201 : 401)
    })
    expect(await logins.authorize({ transport: 'http', url: evil.address })).toEqual({ status: 500, message: 'The server names an address for its login that is no web page' })
    expect(opened).toEqual([])
    await evil.stop()
  })

  it('follow the protocol in every case of its own test suite', async () => {
    // The paths are quoted because the suite gets the command as one text, and a folder's name may
    // contain spaces.
    const command = `"${process.execPath}" "${join(import.meta.dirname, 'protocolClient.ts')}"`
    // The suite exits with an error for a mere warning: it expects the program's description at an address of the suite's.
    const { stdout } = await promisify(execFile)(process.execPath, [join(modules, '@modelcontextprotocol/conformance/dist/index.js'), 'client', '--command', command, '--suite', 'auth', '--spec-version', '2025-11-25'], { maxBuffer: 64 * 1024 * 1024 }).catch(error => error as { stdout: string })
    // The output is read even after an error exit, as the error carries it too. Three digits
    // demand at least 100 passed checks, so a suite that ran next to nothing does not count as a
    // success.
    expect(stdout).toMatch(/Total: \d{3} passed, 0 failed, 1 warnings/)
  })
})
