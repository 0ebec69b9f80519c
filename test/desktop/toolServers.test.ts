/*
 * Runs MCP tool servers as real child processes and as small HTTP servers on the loopback address,
 * and checks how a session lists, calls, replaces and ends them. A test gets a sessionId from
 * listTools and hands it to later listings and calls, so that they reach the same running servers.
 * The variable sessions is shared: beforeEach fills it with default times, a test may put one with
 * other times in its place before it lists anything, and afterEach stops whichever is there at the
 * end. Process ids and counters reported by the servers tell a kept server from a new one.
 */
import type { ChildProcess } from 'node:child_process'
import type { AddressInfo } from 'node:net'
import type { SessionServerConfig } from '#shared/channels/tools.ts'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { gzipSync } from 'node:zlib'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { getAvailablePort } from '#main/shell/whoAmI.ts'
import { createMcpSessions, sessionTimes } from '#main/tools/mcpSessions.ts'
import { endHttpMcpSession, listHttpMcpTools, useHttpMcpTool } from '#ui/tools/servers/httpMcpClient.ts'

/**
 * One mock function per log level, so a test can read what was logged. The calls add up over the
 * tests of this file, as nothing here clears them. The cast to never lets the object pass for
 * whatever log type is asked for.
 */
const log = Object.fromEntries(['error', 'warn', 'info', 'verbose', 'debug', 'silly', 'log'].map(level => [level, vi.fn()])) as never
const everything = join(import.meta.dirname, '../../node_modules/@modelcontextprotocol/server-everything/dist/index.js')
/**
 * The options are spread last and so win over the defaults, including command and args. Further
 * arguments go to the server script, which needs an options object before them, as in fixture('a',
 * {}, '--changing').
 */
function fixture(toolId: string, options: Partial<SessionServerConfig> = {}, ...args: string[]): SessionServerConfig {
  return { toolId, command: process.execPath, args: [join(import.meta.dirname, '../world/mcpServer.ts'), ...args], ...options }
}

function isAlive(pid: number) {
  try {
    // Signal 0 is not delivered; it only asks whether the process exists. A missing process makes
    // kill throw, which is the answer false. NaN throws as well and also gives false, so a pid has
    // to be a real number before false means that a server has ended.
    return process.kill(pid, 0)
  }
  catch {
    return false
  }
}

// The test titles go on from these words, so "end with the program" is to be read as "tool servers
// end with the program".
describe('tool servers', () => {
  let sessions: ReturnType<typeof createMcpSessions>
  // Only the times named by a test differ from sessionTimes. No server gets a login provider here,
  // since providerFor answers undefined for each.
  const open = (times = {}) => createMcpSessions({ logins: { providerFor: async () => undefined }, log, times: { ...sessionTimes, ...times } })
  // Folds an answer into one string, so that a test can compare success and failure alike: the
  // text of the first content item for status 200, else status and error, such as "404 Tool not
  // found in session". Failures that come as a status therefore do not throw and must be compared.
  const call = async (sessionId: string, toolId: string, functionName: string, toolArgs = {}, signal?: AbortSignal) => {
    const { status, body, error } = await sessions.useTool({ sessionId, toolId, functionName, toolArgs }, signal)
    return status === 200 ? (body![0] as { text: string }).text : `${status} ${error}`
  }
  beforeEach(() => {
    sessions = open()
  })
  // Reads the variable only when the test is over, so sessions that a test opened with its own
  // times are stopped too.
  afterEach(() => sessions.stop())

  describe('of the public kind', () => {
    let port: number
    let web: ChildProcess
    // Also used to start the server a second time on the same port, so that clients find it at the
    // address they know.
    const startWeb = async () => {
      web = spawn(process.execPath, [everything, 'streamableHttp'], { env: { ...process.env, PORT: String(port) }, stdio: 'ignore' })
      // Any HTTP answer counts as ready, even one with an error status; only a failed connection
      // makes it ask again.
      await vi.waitUntil(() => fetch(`http://127.0.0.1:${port}/mcp`).then(() => true, () => false), { timeout: 20_000 })
    }
    // A function, because the table of it.each is built before beforeAll has set the port. A plain
    // object would hold an undefined port in its address.
    const atAddress = () => ({ toolId: 'e', transport: 'http', url: `http://127.0.0.1:${port}/mcp`, auth: { type: 'none' as const } })
    beforeAll(async () => {
      port = (await getAvailablePort())!
      await startWeb()
    })
    // By now web is the process started last, as a restart puts the new one in the same variable.
    afterAll(() => web.kill())

    it.each([
      ['a program', () => ({ toolId: 'e', command: process.execPath, args: [everything] })],
      ['an address', atAddress],
    ])('list and run their tools as %s', async (_, config) => {
      const { status, sessionId, servers, failures } = await sessions.listTools({ serverConfigs: [config()] })
      expect({ status, failures }).toEqual({ status: 200, failures: [] })
      expect(servers[0]!.tools.map(tool => tool.name)).toContain('echo')
      expect(servers[0]!.resources.length).toBeGreaterThan(0)
      expect(await call(sessionId, 'e', 'echo', { message: 'hi' })).toBe('Echo: hi')
    })

    it('are found again after they were started anew', async () => {
      const { sessionId } = await sessions.listTools({ serverConfigs: [atAddress()] })
      const inBrowser = await listHttpMcpTools({ tools: [atAddress()] })
      web.kill()
      // The old process must be gone before the new one starts. Otherwise the port could still be
      // taken, or the old server could answer the check in startWeb.
      await once(web, 'exit')
      await startWeb()
      // The first call fails; the page then lists the tools again and repeats the call. If the server was away for seconds, the connection may just be given up.
      expect(await call(sessionId, 'e', 'echo', { message: 'hi' })).toMatch(/404|Connection closed/)
      // The client for the page reports the lost session as status 404 in its result instead of
      // throwing, so the caller can list again.
      expect(await useHttpMcpTool({ sessionId: inBrowser.sessionId, toolId: 'e', functionName: 'echo', toolArgs: { message: 'hi' } })).toMatchObject({ status: 404 })
      // Listing with the same sessionId connects to the new server, after which the call that
      // failed above succeeds.
      await sessions.listTools({ sessionId, serverConfigs: [atAddress()] })
      expect(await call(sessionId, 'e', 'echo', { message: 'hi' })).toBe('Echo: hi')
      expect((await listHttpMcpTools({ sessionId: inBrowser.sessionId, tools: [atAddress()] })).failures).toEqual([])
      // This session belongs to the page's client and not to sessions, so afterEach would not end
      // it.
      endHttpMcpSession(inBrowser.sessionId)
    })
  })

  it('do not take one another\'s tools away, and each says what it lacks', async () => {
    // The server "silent" runs on without a word, so this limit decides how long the whole listing
    // takes.
    sessions = open({ connect: 3000 })
    const { status, servers, failures } = await sessions.listTools({ serverConfigs: [
      fixture('good'),
      { toolId: 'missing', command: 'no-such-command' },
      { toolId: 'broken', command: process.execPath, args: ['-e', 'console.error("Key missing"); process.exit(2)'] },
      { toolId: 'silent', command: process.execPath, args: ['-e', 'setInterval(() => {}, 1000)'] },
      { toolId: 'unreachable', transport: 'http', url: `http://127.0.0.1:${await getAvailablePort()}/mcp`, auth: { type: 'none' } },
      { toolId: 'wrong', transport: 'http', url: 'somewhere' },
    ] })
    expect(status).toBe(200)
    expect(servers.map(server => [server.toolId, server.tools.length > 0, server.prompts])).toEqual([['good', true, []]])
    // Failures stand in the order of the configs, not in the order in which they came up: "wrong"
    // needs no connection to fail, yet it comes last.
    expect(failures).toEqual([
      { toolId: 'missing', message: 'The command "no-such-command" was not found' },
      { toolId: 'broken', message: 'The server has ended (exit code 2): Key missing' },
      { toolId: 'silent', message: 'The server did not answer in time' },
      { toolId: 'unreachable', message: expect.stringContaining('ECONNREFUSED') },
      { toolId: 'wrong', message: '"somewhere" is no web address' },
    ])
  })

  // Each row holds a title, the status and body that the address answers with, and the message the
  // user should get. In the row with 401 the text comes from the field message of the body, not
  // from its field error.
  it.each([
    ['a page of another kind', 200, '<!doctype html><title>Shop</title>', 'There is no tool server at this address'],
    ['a service that is none for tools', 200, '{"status":"healthy"}', 'There is no tool server at this address'],
    ['a page that says there is none', 404, '<html>404</html>', 'There is no tool server at this address'],
    ['a gateway without its server', 502, '<html>502</html>', 'The server cannot answer now. Try again in a while.'],
    ['a server with words of its own', 500, 'The archive is closed', 'The archive is closed'],
    ['a key that is refused', 401, '{"error":"Unauthorized","message":"Unknown key"}', 'The server refuses access. Check its key: Unknown key'],
    ['an error with the number of a timeout', 200, '{"jsonrpc":"2.0","id":0,"error":{"code":-32001,"message":"Missing key"}}', 'Missing key'],
  ])('elsewhere explain %s', async (_, status, body, message) => {
    // Every request gets the same answer, whatever it asks. The content type follows from the
    // first character: "<" gives text/html, and all else is sent as JSON, even the plain words
    // about the archive. Port 0 lets the system choose a free port, which is read from
    // server.address() below.
    const server = createServer((_, response) => void response.writeHead(status, { 'Content-Type': body.startsWith('<') ? 'text/html' : 'application/json' }).end(body)).listen(0, '127.0.0.1')
    await once(server, 'listening')
    const config = { toolId: 'a', transport: 'http', url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/mcp`, auth: { type: 'none' as const } }
    // The desktop process and the page each have a client of their own. Both are asked about the
    // same address, so that a user reads the same words from either.
    expect([await sessions.listTools({ serverConfigs: [config] }), await listHttpMcpTools({ tools: [config] })].map(({ failures }) => failures)).toEqual([[{ toolId: 'a', message }], [{ toolId: 'a', message }]])
    server.close()
    // Closing alone only refuses new connections; those kept alive by the clients would hold the
    // server open.
    server.closeAllConnections()
  })

  it('keep one waiting only once, and join when they are ready', async () => {
    // The script loads the server only after 1500 ms, three times the limit of 500 ms for a first
    // connection. The first listing must therefore fail while the process goes on starting.
    sessions = open({ connect: 500, connectLate: 50 })
    const slow = { toolId: 'slow', command: process.execPath, args: ['-e', `setTimeout(() => import(${JSON.stringify(join(import.meta.dirname, '../world/mcpServer.ts'))}), 1500)`] }
    const { sessionId, failures } = await sessions.listTools({ serverConfigs: [slow] })
    expect(failures).toEqual([{ toolId: 'slow', message: 'The server did not answer in time' }])
    const start = Date.now()
    expect((await sessions.listTools({ sessionId, serverConfigs: [slow] })).servers).toEqual([])
    // The second listing finds the server still starting and waits for connectLate, 50 ms, instead
    // of connect. Waiting the full 500 ms again would break the bound of 400.
    expect(Date.now() - start).toBeLessThan(400)
    // Each round lists with the same sessionId, so it looks for the process that is already
    // starting and takes it in once it answers.
    await vi.waitUntil(async () => (await sessions.listTools({ sessionId, serverConfigs: [slow] })).servers.length > 0, { timeout: 10_000 })
    expect(await call(sessionId, 'slow', 'count')).toBe('1')
  })

  it('elsewhere that never answer can be named soon, and hold up one session only', async () => {
    // Takes connections and requests but answers none, so a client learns nothing until its own
    // time is up.
    const server = createServer(() => {}).listen(0, '127.0.0.1')
    await once(server, 'listening')
    const serverConfigs = [{ toolId: 'silent', transport: 'http', url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/mcp`, auth: { type: 'none' as const } }]
    sessions = open({ connect: 3000, connectLate: 50 })
    // With a patience of 50 ms the listing returns long before the 3000 ms of connect are over.
    // The failure is then marked isStarting, since the outcome is still open; the next listing,
    // without patience, names the final one.
    const { sessionId, failures } = await sessions.listTools({ serverConfigs, patience: 50 })
    expect(failures).toMatchObject([{ toolId: 'silent', isStarting: true }])
    expect((await sessions.listTools({ sessionId, serverConfigs })).failures).toEqual([{ toolId: 'silent', message: 'The server did not answer in time' }])
    const start = Date.now()
    // No sessionId is given, so this is a new session. It must return within 2000 ms although
    // connect allows 3000: the silence that held up the first session may not cost the next one
    // the full wait.
    await sessions.listTools({ serverConfigs })
    expect(Date.now() - start).toBeLessThan(2000)
    server.close()
    server.closeAllConnections()
  })

  it('stay open between listings, start anew when their settings change, and end when they are left out', async () => {
    const { sessionId } = await sessions.listTools({ serverConfigs: [fixture('a'), fixture('b')] })
    // Raises the counter in server a to 1. The counter lives in the process, so the 2 and 3
    // expected below prove that it is still the same one.
    await call(sessionId, 'a', 'count')
    const [a, b] = [Number(await call(sessionId, 'a', 'pid')), Number(await call(sessionId, 'b', 'pid'))]
    // The list is taken as complete: b is not in it, so its calls give 404 and its process ends.
    await sessions.listTools({ sessionId, serverConfigs: [fixture('a')] })
    expect(await call(sessionId, 'a', 'count')).toBe('2')
    expect(await call(sessionId, 'b', 'count')).toBe('404 Tool not found in session')
    await vi.waitUntil(() => !isAlive(b))
    // With keepsOthers the list only adds. Server a is missing from it and yet keeps its process
    // and its count.
    await sessions.listTools({ sessionId, serverConfigs: [fixture('b')], keepsOthers: true })
    expect(await call(sessionId, 'a', 'count')).toBe('3')

    // With new settings a new server starts, while the old one finishes its call.
    const running = call(sessionId, 'a', 'wait', { ms: 700 })
    // The changed env makes this another server under the same toolId. The call begun above is
    // deliberately not awaited before, as the old process must still be busy with its 700 ms when
    // the new one takes over.
    await sessions.listTools({ sessionId, serverConfigs: [fixture('a', { env: { FIXTURE_MODE: 'new' } })] })
    expect(await call(sessionId, 'a', 'env', { name: 'FIXTURE_MODE' })).toBe('new')
    expect(await running).toBe('waited')
    await vi.waitUntil(() => !isAlive(a))
  })

  it('keep nobody waiting when they are stuck, and start anew next time', async () => {
    sessions = open({ connect: 5000, connectLate: 100 })
    const serverConfigs = [fixture('a', {}, '--changing')]
    const { sessionId } = await sessions.listTools({ serverConfigs })
    const pid = Number(await call(sessionId, 'a', 'pid'))
    // SIGSTOP freezes the process without ending it: it still exists, but it can neither answer
    // nor clean up.
    process.kill(pid, 'SIGSTOP')
    const start = Date.now()
    // A frozen process cannot send its tools, so the list must come from what was known before. It
    // has to arrive within 2000 ms, well under the 5000 ms of connect.
    expect((await sessions.listTools({ sessionId, serverConfigs })).servers[0]!.tools).not.toEqual([])
    expect(Date.now() - start).toBeLessThan(2000)
    // The stuck server is ended when its answer is overdue.
    await vi.waitUntil(async () => {
      await sessions.listTools({ sessionId, serverConfigs })
      return !isAlive(pid)
    }, { timeout: 20_000, interval: 500 })
    // A failed call would give a text such as "500 ...", which becomes NaN and is not greater than
    // 0. The check thus shows that a running server answers again.
    expect(Number(await call(sessionId, 'a', 'pid'))).toBeGreaterThan(0)
  })

  it('end when their tool is deleted, each after its last call', async () => {
    const { sessionId } = await sessions.listTools({ serverConfigs: [fixture('gone:set'), fixture('kept:set')] })
    const pid = Number(await call(sessionId, 'gone:set', 'pid'))
    const running = call(sessionId, 'gone:set', 'wait', { ms: 300 })
    // The name "gone" covers the toolId "gone:set", so the part before the colon decides. The call
    // begun above still has to finish before the process ends.
    sessions.endServersOf(['gone'])
    expect(await running).toBe('waited')
    await vi.waitUntil(() => !isAlive(pid))
    expect(await call(sessionId, 'kept:set', 'count')).toBe('1')
  })

  it('take one call after another, each server for itself', async () => {
    const { sessionId } = await sessions.listTools({ serverConfigs: [fixture('a'), fixture('b')] })
    const order: string[] = []
    const run = (toolId: string, name: string, ms: number) => call(sessionId, toolId, 'wait', { ms }).then(() => order.push(name))
    // On server a, a2 needs no time but has to wait for a1; b1 runs beside them. So b1 ends after
    // about 100 ms, a1 after 500 and a2 right behind it. Without a queue a2 would come first, and
    // with one queue for both servers b1 would come last.
    await Promise.all([run('a', 'a1', 500), run('a', 'a2', 0), run('b', 'b1', 100)])
    expect(order).toEqual(['b1', 'a1', 'a2'])
  })

  it('free the way when a call is stopped or takes too long', async () => {
    sessions = open({ call: 500 })
    const { sessionId } = await sessions.listTools({ serverConfigs: [fixture('a')] })
    const stop = new AbortController()
    // Both go to the same server, so the second is still waiting its turn when the signal fires.
    // One abort has to release the running call and the waiting one.
    const [first, second] = [call(sessionId, 'a', 'never', {}, stop.signal), call(sessionId, 'a', 'never', {}, stop.signal)]
    setTimeout(() => stop.abort(), 100)
    expect(await Promise.all([first, second])).toEqual(['500 The call was stopped', '500 The call was stopped'])
    // This call has no signal, so the limit of 500 ms ends it. The count after it shows that an
    // unanswered call does not block the next.
    expect(await call(sessionId, 'a', 'never')).toBe('500 The server did not answer in time')
    expect(await call(sessionId, 'a', 'count')).toBe('1')
  })

  // The tools differ in what they block: after "hang" the server has to be replaced, while "never"
  // leaves one call open and the server still able to answer. Without a number for stopsAfter, the
  // call runs into its limit of 2000 ms.
  it.each([
    ['start anew when a stopped call holds them up', 'hang', 100, true],
    ['start anew when a call took too long', 'hang', undefined, true],
    ['keep what they hold when they answer after a stop', 'never', 100, false],
  ])('%s', async (_, name, stopsAfter, startsAnew) => {
    sessions = open({ call: 2000, connectLate: 2000 })
    const { sessionId } = await sessions.listTools({ serverConfigs: [fixture('a')] })
    const pid = await call(sessionId, 'a', 'pid')
    await call(sessionId, 'a', name, {}, stopsAfter ? AbortSignal.timeout(stopsAfter) : undefined)
    // The listing is where a server that no longer answers gets replaced; one that answers is
    // kept.
    await sessions.listTools({ sessionId, serverConfigs: [fixture('a')] })
    // The count is 1 in every row, for a new process as for a kept one that has not counted yet.
    // Only the pid below tells them apart.
    expect(await call(sessionId, 'a', 'count')).toBe('1')
    expect(await call(sessionId, 'a', 'pid') !== pid).toBe(startsAnew)
  })

  it('keep nobody waiting who calls again after a stop without listing them', async () => {
    sessions = open({ connectLate: 500 })
    const { sessionId } = await sessions.listTools({ serverConfigs: [fixture('a')] })
    await call(sessionId, 'a', 'hang', {}, AbortSignal.timeout(100))
    // Nothing was listed since the stop, so the server still hangs. The call has to give up with a
    // message instead of waiting on it without end.
    expect(await call(sessionId, 'a', 'count')).toBe('500 The server did not answer in time')
  })

  it('that die in a call say why, tell the log no secret and are started anew', async () => {
    const config = fixture('a', { env: { KEY: 'secret-key-123' } })
    const { sessionId } = await sessions.listTools({ serverConfigs: [config] })
    // The reason is taken from the last words of the server itself, key included. The user may see
    // them, but the log may not, which is checked below.
    expect(await call(sessionId, 'a', 'exit')).toBe('500 The server has ended (exit code 3): The key secret-key-123 has expired')
    // The dead server stays gone for calls until it is listed again; a call alone does not start
    // it.
    expect(await call(sessionId, 'a', 'count')).toContain('404')
    expect(JSON.stringify(Object.values(log as object).map(line => line.mock.calls))).not.toContain('secret-key')
    await sessions.listTools({ sessionId, serverConfigs: [config] })
    expect(await call(sessionId, 'a', 'count')).toBe('1')
  })

  // The two sizes lie on either side of the second limit. 33 MB is above 32 but below 64, so only
  // the answer is turned down; 100 MB is above both, and the server is ended. The answer of "fail"
  // comes with status 200, as no number stands before its text.
  it.each([
    ['fail', {}, 'No such file'],
    ['order', {}, '{"order":7}'],
    ['large', { megabytes: 33 }, '500 The tool answered with more than 32 MB'],
    ['large', { megabytes: 100 }, '500 The server sent an answer of more than 64 MB and was ended'],
  ])('answer "%s" %j with "%s"', async (name, args, expected) => {
    const { sessionId } = await sessions.listTools({ serverConfigs: [fixture('a')] })
    expect(await call(sessionId, 'a', name, args)).toBe(expected)
  })

  it('end with the page that uses them, and after an hour without use', async () => {
    sessions = open({ idle: 300, idleCheck: 50 })
    const page = new AbortController()
    const { sessionId } = await sessions.listTools({ serverConfigs: [fixture('a')] }, { owner: page.signal })
    // The call lasts 600 ms, twice the idle limit, with a check every 50 ms. A server at work may
    // not count as idle.
    expect(await call(sessionId, 'a', 'wait', { ms: 600 })).toBe('waited')
    page.abort()
    expect(await call(sessionId, 'a', 'pid')).toContain('404')

    // This session has no owner, so only the lack of use can end it. Asking for the pid is its
    // last use: isAlive looks at the process and does not touch the session.
    const idle = await sessions.listTools({ serverConfigs: [fixture('a')] })
    const pid = Number(await call(idle.sessionId, 'a', 'pid'))
    await vi.waitUntil(() => !isAlive(pid), { timeout: 5000 })
  })

  it('end with their session, whether they are starting or were left out during a call', async () => {
    sessions = open({ connect: 1500 })
    const pidFile = join(mkdtempSync(join(tmpdir(), 'tool-servers-')), 'pid')
    // This process speaks no MCP and cannot be asked for its pid, so it writes it to a file.
    // JSON.stringify turns the path into a quoted literal for the script, with backslashes
    // escaped.
    const silent = { toolId: 'silent', command: process.execPath, args: ['-e', `require('node:fs').writeFileSync(${JSON.stringify(pidFile)}, String(process.pid)); setInterval(() => {}, 1000)`] }
    const { sessionId } = await sessions.listTools({ serverConfigs: [fixture('a'), silent] })
    const pids = [Number(await call(sessionId, 'a', 'pid')), Number(readFileSync(pidFile, 'utf8'))]
    const endless = call(sessionId, 'a', 'never')
    // Leaves the server out while its call is open. The call holds the process, so both pids are
    // still alive on the next line and only the end of the session may finish them.
    sessions.endServersOf(['a'])
    expect(pids.map(isAlive)).toEqual([true, true])
    sessions.endSession(sessionId)
    await vi.waitUntil(() => !pids.some(isAlive), { timeout: 5000 })
    expect(await endless).toContain('500')
  })

  it('elsewhere neither hold a call whose connection broke nor fill the memory', async () => {
    // Spaces pack to a small fraction of their 80 MB, so the message passes the limit of 64 MB
    // only once it is unpacked. Counting the bytes that arrive would not notice it.
    const packed = gzipSync(`data: ${' '.repeat(80 * 1024 * 1024)}`)
    const web = createServer(async (request, response) => {
      const { id, method, params } = request.method === 'POST' ? await new Response(Readable.toWeb(request) as ReadableStream).json() as { id?: number, method: string, params?: { name?: string } } : {}
      // Messages without an id expect no answer, so a POST is just accepted with 202. Other
      // methods, such as a GET for an open stream, are told with 405 that there is none.
      if (id === undefined)
        return void response.writeHead(request.method === 'POST' ? 202 : 405).end()
      const isPacked = params?.name === 'packed'
      response.writeHead(200, { 'content-type': 'text/event-stream', ...isPacked && { 'content-encoding': 'gzip' } })
      // Begins the stream with a comment line and breaks the connection 50 ms later. The client
      // already has status 200 by then, so only the end of the stream can tell it that no answer
      // will come.
      if (params?.name === 'cut')
        return void response.write(': working\n\n', () => setTimeout(() => response.destroy(), 50))
      if (isPacked)
        return void response.end(packed)
      const result = method === 'tools/list' ? { tools: [] } : { protocolVersion: '2025-06-18', capabilities: { tools: {} }, serverInfo: { name: 'web', version: '1' } }
      response.end(`data: ${JSON.stringify({ jsonrpc: '2.0', id, result })}\n\n`)
    })
    await once(web.listen(0, '127.0.0.1'), 'listening')
    const { sessionId, failures } = await sessions.listTools({ serverConfigs: [{ toolId: 'w', transport: 'http', url: `http://127.0.0.1:${(web.address() as AddressInfo).port}/mcp`, auth: { type: 'none' } }] })
    expect(failures).toEqual([])
    expect(await call(sessionId, 'w', 'cut')).toBe('500 The connection ended before the server answered')
    expect(await call(sessionId, 'w', 'packed')).toBe('500 The server sent a message of more than 64 MB')
    web.close()
    web.closeAllConnections()
  })

  it('may hand out their tools page by page', async () => {
    // The keys are the cursors. A request without one gets "first", whose nextCursor leads to
    // "second"; that page names no further cursor and so ends the listing.
    const pages: Record<string, object> = {
      first: { tools: [{ name: 'one', inputSchema: { type: 'object' } }], nextCursor: 'second' },
      second: { tools: [{ name: 'two', inputSchema: { type: 'object' } }] },
    }
    const web = createServer(async (request, response) => {
      const { id, method, params } = request.method === 'POST' ? await new Response(Readable.toWeb(request) as ReadableStream).json() as { id?: number, method: string, params?: { cursor?: string } } : {}
      if (id === undefined)
        return void response.writeHead(request.method === 'POST' ? 202 : 405).end()
      const result = method === 'tools/list' ? pages[params?.cursor ?? 'first'] : { protocolVersion: '2025-06-18', capabilities: { tools: {} }, serverInfo: { name: 'web', version: '1' } }
      response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify({ jsonrpc: '2.0', id, result }))
    })
    await once(web.listen(0, '127.0.0.1'), 'listening')
    const { servers } = await sessions.listTools({ serverConfigs: [{ toolId: 'w', transport: 'http', url: `http://127.0.0.1:${(web.address() as AddressInfo).port}/mcp`, auth: { type: 'none' } }] })
    // One catalog holds the tools of both pages in the order of the pages. Stopping after the
    // first request would give only "one".
    expect(servers.flatMap(catalog => catalog.tools.map(tool => tool.name))).toEqual(['one', 'two'])
    web.close()
    web.closeAllConnections()
  })

  it('end with the program, also when it is killed', async () => {
    const program = spawn(process.execPath, [join(import.meta.dirname, 'toolServerProcess.ts')], { stdio: ['ignore', 'pipe', 'inherit'] })
    const [output] = await once(program.stdout!, 'data')
    const pids = String(output).trim().split(' ').map(Number)
    // Both servers must be seen alive first, or the wait below would prove nothing.
    expect(pids.map(isAlive)).toEqual([true, true])
    // SIGKILL cannot be caught, so the program has no chance to end its servers itself. They must
    // go all the same, also the one started with --stubborn.
    program.kill('SIGKILL')
    await vi.waitUntil(() => !pids.some(isAlive), { timeout: 10_000 })
  })
})
