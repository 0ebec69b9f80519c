/*
 * Runs the CLI proxy service for real against a local releases server, driving it through the same
 * channels that a window would use. `open` builds one start of the program around a data folder;
 * opening the same folder again plays the next start, with its settings, program and credentials
 * still on disk. Answers come back from `ask`, while progress, sign-ins and forced updates arrive
 * as events collected in a list, so many checks wait for an event. What `open` starts is queued in
 * `endings`, which empties after each test.
 */
import type { RequestAnswer, RequestArgs, RequestChannel } from '#shared/channels/channels.ts'
import { existsSync, mkdtempSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { inspect } from 'node:util'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { createCLIProxy } from '#main/engines/cliproxy/cliProxy.ts'
import { createChannelRegistry } from '#main/shell/channelRegistry.ts'
import { createConfigStore } from '#main/shell/configStore.ts'
import { createProcessGuard } from '#main/shell/system/processGuard.ts'
import { getAvailablePort } from '#main/shell/whoAmI.ts'
import { overrideAddresses } from '#shared/addresses.ts'
import { ZIVU_CLI_PROXY_IPC_CHANNELS as channel } from '#shared/channels/cliProxy.ts'
import { cliProxyBuild } from '../world/cliProxyBuild.ts'
import { startEngineReleases } from '../world/engineReleases.ts'

/**
 * Runs in reverse order, so what was started last ends first: a proxy stops before the releases
 * server that was started ahead of it. `splice(0)` also empties the list, so that no ending is
 * carried over into the next test.
 */
const endings: (() => unknown)[] = []
afterEach(async () => {
  vi.unstubAllEnvs()
  for (const end of endings.splice(0).reverse())
    await end()
})

const build = cliProxyBuild()

/**
 * Pass the folder of an earlier call to play a later start of the program; without one, each call
 * gets a fresh folder. The releases server is new each time, so its `requests` show only what was
 * downloaded since this start.
 */
async function open(userDataPath = mkdtempSync(join(homedir(), 'proxy-'))) {
  const releases = await startEngineReleases({ 'router-for-me/CLIProxyAPI': [{ ...build }] })
  overrideAddresses({ gitHubApi: releases.address })
  const logged: unknown[] = []
  // Collects the lines of every log level, so that the checks for leaked secrets also cover the
  // quiet ones.
  const log = Object.fromEntries(['error', 'warn', 'info', 'verbose', 'debug', 'silly', 'log'].map(level => [level, (...line: unknown[]) => logged.push(line)])) as never
  const guard = createProcessGuard()
  const store = createConfigStore({ path: join(userDataPath, 'settings.json'), log })
  // The port lives in settings.json, so a folder that is opened again keeps its port, and only a
  // new one gets a free port.
  if (!store.get('zivuCliProxy.port'))
    store.set('zivuCliProxy.port', await getAvailablePort())
  const events: [string, any][] = []
  const proxy = createCLIProxy({ userDataPath, store, guard, notifyToWindow: (...event) => void events.push(event), log, machine: { platform: 'linux', arch: 'x64' } })
  const channels = createChannelRegistry()
  proxy.register(channels)
  // Tests may call this themselves to end one start before the next; it then runs once more from
  // `endings`, so stopping twice has to be harmless.
  const stop = async () => {
    await proxy.service.stop()
    guard.stop()
  }
  endings.push(releases.stop, stop)

  const ask = async <C extends RequestChannel>(name: C, ...args: RequestArgs<C>) => await channels.answer({} as never, name, args) as Awaited<RequestAnswer<C>>
  const info = () => ask(channel.GET_INFO)
  const eventsOf = (name: string) => events.filter(([channel]) => channel === name).map(([, payload]) => payload)
  return {
    userDataPath,
    folder: join(userDataPath, 'zivu-cli-proxy'),
    auth: join(userDataPath, 'zivu-cli-proxy/auth'),
    releases,
    service: proxy.service,
    ask,
    info,
    eventsOf,
    stop,
    logged: () => inspect(logged, { depth: 9 }),
    /** Waits until the list of models names these makers, or is refused with this status. */
    untilListed: (makers: string[] | number, key?: string) => vi.waitFor(async () => {
      // Asks for the endpoint anew on each try, since a changed configuration can move the port.
      // An empty list and a refusal stay distinct: [] means the key was accepted but no models are
      // offered, 401 that it was not.
      const response = await fetch(`${(await info()).info.endpoint}/v1/models`, { headers: key ? { authorization: `Bearer ${key}` } : {} })
      const listed = response.ok ? (await response.json()).data.map((model: { owned_by: string }) => model.owned_by) : response.status
      expect(listed).toEqual(makers)
    }, 3000),
    async forceUpdate(request?: { localArchivePath?: string }) {
      // The request is delivered without an answer, and its outcome comes as an event. Events of
      // earlier updates stay in the list, so this waits for one more than there were, then takes
      // the last.
      const earlier = eventsOf(channel.ON_FORCE_UPDATE_COMPLETE).length
      channels.deliver({} as never, channel.FORCE_UPDATE, request ? [request] : [])
      await vi.waitFor(() => expect(eventsOf(channel.ON_FORCE_UPDATE_COMPLETE)).toHaveLength(earlier + 1), 20_000)
      return eventsOf(channel.ON_FORCE_UPDATE_COMPLETE).at(-1)
    },
  }
}

const signedIn = async ({ ask }: Pick<Awaited<ReturnType<typeof open>>, 'ask'>) => (await ask(channel.GET_AUTH_STATUS)).filter(({ authenticated }) => authenticated).map(({ providerKey }) => providerKey)

// The machine is given as linux/x64 above and the installed program really runs, so other
// platforms skip all of this.
describe.runIf(process.platform === 'linux')('the proxy for coding services', () => {
  it('serves subscriptions to who has its key, now and after the next start', async () => {
    vi.stubEnv('PGSTORE_DSN', 'postgres://elsewhere')
    const first = await open()
    const { ask, info, eventsOf, untilListed, folder, auth, logged } = first
    expect(await info()).toMatchObject({ info: { isInstalled: false, isRunning: false, supportedAuthServices: ['claude', 'openai', 'kimi', 'antigravity'] }, apiKey: null })
    await expect(ask(channel.START_SERVICE)).rejects.toThrow('Zivu CLI Proxy is not installed')
    await expect(ask(channel.CONNECT_SERVICE, 'claude')).rejects.toThrow('Zivu CLI Proxy is not installed')

    expect(await ask(channel.INSTALL_AND_START)).toMatchObject({ isInstalled: true, isRunning: true, serviceVersion: '7.3.8' })
    // The progress has to end at 100, and the installation has to be announced exactly once.
    expect([eventsOf(channel.ON_DOWNLOAD_PROGRESS).at(-1), eventsOf(channel.ON_INSTALL_COMPLETE)]).toMatchObject([100, [{ status: 200 }]])
    await ask(channel.CONNECT_SERVICE, 'Codex')
    await vi.waitFor(() => expect(eventsOf(channel.ON_DEVICE_CODE)).toEqual([{ serviceName: 'Codex', deviceCode: '', verificationUrl: 'https://codex.example/oauth/authorize?state=1' }]), 10_000)
    await vi.waitFor(() => expect(eventsOf(channel.ON_AUTH_CHANGE).at(-1)).toEqual([{ name: 'Codex', providerKey: 'openai', authenticated: true, authFile: 'codex-me@google.example.json' }]), 10_000)

    const { apiKey } = await info()
    // No key and a wrong key are both refused; only the right key gets the two models of the
    // signed-in service.
    await Promise.all([untilListed(401), untilListed(401, 'other'), untilListed(['openai', 'openai'], apiKey!)])
    // The mask keeps the permission bits of group and others: 0o600 gives 0, while 0o644 would
    // give 0o44. The key and the credentials must be readable by their owner alone.
    expect([folder, auth, join(folder, 'config.yaml'), join(folder, 'api-key')].map(path => statSync(path).mode & 0o77)).toEqual([0, 0, 0, 0])
    await first.stop()
    await expect(fetch((await info()).info.endpoint)).rejects.toThrow()

    // config.yaml holds the credentials folder as an absolute path, so after a move the next start
    // has to find the sign-in at the new place, with the same key.
    const moved = `${first.userDataPath}-moved`
    renameSync(first.userDataPath, moved)
    const next = await open(moved)
    await next.service.init()
    await next.untilListed(['openai', 'openai'], apiKey!)
    // The installed program is started as it is, without asking for a release.
    expect(next.releases.requests).toEqual([])
    // Stopping by request is remembered: the next `init` finds the program installed but leaves it
    // off, whereas after `first.stop()` it started by itself.
    await next.ask(channel.STOP_SERVICE)
    const last = await open(moved)
    await last.service.init()
    expect((await last.info()).info).toMatchObject({ isInstalled: true, isRunning: false })
    await last.ask(channel.REMOVE_SERVICE)
    expect([existsSync(last.folder), (await last.info()).apiKey]).toEqual([false, null])
    for (const secret of [apiKey!, 'secret-token'])
      expect(logged() + next.logged() + last.logged()).not.toContain(secret)
  }, 60_000)

  it.each([
    ['is taken over', undefined, true],
    ['stays where it is when it does not run', '#!/bin/sh\nexit 1\n', false],
    ['stays where it is when it is empty', '', false],
  ])('that an earlier version has left beside the credentials %s', async (_, content, isTaken) => {
    const first = await open()
    await first.ask(channel.INSTALL_AND_START)
    await first.stop()
    // Puts the installed program where the earlier layout had it, directly in the folder that also
    // holds the credentials. With `content` undefined it stays the working program; otherwise it
    // is overwritten.
    const earlier = join(first.folder, 'vorn-cli-proxy-studio')
    renameSync(join(first.folder, 'program/vorn-cli-proxy-studio'), earlier)
    if (content !== undefined)
      writeFileSync(earlier, content)
    // Two starts in a row, one per letter, must end alike: a program taken over stays installed,
    // and one left in place is neither lost nor adopted the second time.
    for (const _ of 'ab') {
      const next = await open(first.userDataPath)
      await next.service.init()
      expect([(await next.info()).info, existsSync(earlier)]).toMatchObject([{ isInstalled: isTaken, isRunning: isTaken }, !isTaken])
      await next.stop()
    }
    const last = await open(first.userDataPath)
    expect(await last.ask(channel.INSTALL_AND_START)).toMatchObject({ isRunning: true })
    // A program that was taken over needs no download; in the other cases this installation has to
    // fetch one.
    expect(last.releases.requests.length > 0).toBe(!isTaken)
  }, 60_000)

  it('leaves other services signed in, however a sign-in ends', async () => {
    const proxy = await open()
    const { ask, eventsOf, auth, logged, service } = proxy
    await ask(channel.INSTALL_AND_START)
    // Three files, two entries: the Claude file is valid, the Codex file is broken JSON and so is
    // listed as not authenticated, and notes.json names no service and is passed over. No channel
    // call announces them, so the event shows that changes in the folder are noticed.
    writeFileSync(join(auth, 'claude-me.json'), '{"type":"claude","access_token":"secret-token"}')
    writeFileSync(join(auth, 'codex-me@google.example.json'), '"secret-token" and then nothing')
    writeFileSync(join(auth, 'notes.json'), '{}')
    await vi.waitFor(() => expect(eventsOf(channel.ON_AUTH_CHANGE).at(-1)).toMatchObject([{ providerKey: 'claude', authenticated: true }, { providerKey: 'openai', authenticated: false }]), 10_000)

    // The helper ends with code 3 before it offers an address, so the request itself fails instead
    // of a later event.
    vi.stubEnv('SIGN_IN', 'refused')
    await expect(ask(channel.CONNECT_SERVICE, 'claude')).rejects.toThrow('Zivu CLI Proxy OAuth helper exited before starting authorization for claude (code=3, signal=none)')

    vi.stubEnv('SIGN_IN', 'expired')
    const told = eventsOf(channel.ON_AUTH_CHANGE).length
    // Both spellings mean one service and share one sign-in: one device code, one change event and
    // one end are reported, not two.
    await Promise.all([ask(channel.CONNECT_SERVICE, 'kimi'), ask(channel.CONNECT_SERVICE, 'KIMI')])
    await vi.waitFor(() => expect(eventsOf(channel.ON_AUTH_CHANGE)).toHaveLength(told + 1), 10_000)
    expect(eventsOf(channel.ON_DEVICE_CODE)).toEqual([{ serviceName: 'kimi', deviceCode: 'XY12-AB34', verificationUrl: 'https://www.kimi.example/device?from=cli' }])
    expect(await signedIn(proxy)).toEqual(['claude'])
    expect(eventsOf(channel.ON_SIGN_IN_END)).toEqual([{ service: 'claude', hasFailed: true }, { service: 'kimi', hasFailed: true }])

    // The first attempt is still open when the second begins under another spelling of the same
    // service. Both ends are reported, neither as a failure; `slice(2)` skips those of claude and
    // kimi.
    vi.stubEnv('SIGN_IN', 'waiting')
    await ask(channel.CONNECT_SERVICE, 'antigravity')
    vi.stubEnv('SIGN_IN', '')
    await ask(channel.CONNECT_SERVICE, 'anti gravity')
    await vi.waitFor(async () => expect(await signedIn(proxy)).toEqual(['antigravity', 'claude']), 10_000)
    await vi.waitFor(() => expect(eventsOf(channel.ON_SIGN_IN_END).slice(2)).toEqual([{ service: 'antigravity', hasFailed: false }, { service: 'antigravity', hasFailed: false }]), 10_000)

    // A name has to match a service as a whole: "co" is only the beginning of Codex and must not
    // remove anything.
    for (const name of ['', ' ', 'co', 'gemini'])
      await ask(channel.DISCONNECT_SERVICE, name)
    expect(await signedIn(proxy)).toEqual(['antigravity', 'claude'])
    await ask(channel.DISCONNECT_SERVICE, 'claude')
    expect(eventsOf(channel.ON_AUTH_CHANGE).at(-1)).toMatchObject([{ providerKey: 'antigravity' }, { providerKey: 'openai' }])
    // Qwen is recognised by name, but has no sign-in here, so the error names it instead of
    // calling it unknown.
    await expect(ask(channel.CONNECT_SERVICE, 'qwen')).rejects.toThrow('This version of Zivu CLI Proxy cannot sign in to Qwen Code')
    await service.forgetSignIns()
    expect(await ask(channel.GET_AUTH_STATUS)).toEqual([])
    expect(logged() + JSON.stringify(eventsOf(channel.ON_AUTH_CHANGE))).not.toContain('secret-token')
  }, 60_000)

  it('keeps the settings with which it runs when others are refused', async () => {
    const { ask, info, untilListed, folder, userDataPath } = await open()
    await ask(channel.INSTALL_AND_START)
    const { apiKey, configs } = await info()
    // Port 0 lets the system choose, and the listener keeps that port occupied for the refusal
    // below.
    const taken = createServer().listen(0, '127.0.0.1')
    endings.push(() => taken.close())
    await vi.waitFor(() => expect(taken.listening).toBe(true))
    const { port: takenPort } = taken.address() as { port: number }

    // Each of these breaks one rule, such as a port that is no whole number or lies above 65535, a
    // relative folder, or a negative count.
    for (const changes of [{ port: 0 }, { port: 1.5 }, { port: 70_000 }, { authDir: ' ' }, { authDir: 'auth' }, { retries: -1 }])
      await expect(ask(channel.UPDATE_CONFIG, changes)).rejects.toThrow('Invalid Zivu CLI Proxy configuration')
    await expect(ask(channel.UPDATE_CONFIG, { port: takenPort })).rejects.toThrow(`Port ${takenPort} is already in use`)
    // A refusal leaves both the stored settings and the running service untouched, so the old key
    // still gets an answer.
    expect((await info()).configs).toEqual(configs)
    await untilListed([], apiKey!)

    const port = (await getAvailablePort())!
    // The quote in the folder name checks the escaping: `a"b` has to appear in the YAML as `a\"b`,
    // or the file could not be parsed.
    const authDir = join(userDataPath, 'a"b')
    expect(await ask(channel.UPDATE_CONFIG, { port, authDir, retries: 5 })).toEqual({ ...configs, port, authDir, retries: 5 })
    await untilListed([], apiKey!)
    const text = `port: ${port}\nauth-dir: "${userDataPath}/a\\"b"\nrequest-retry: 5\nhost: "127.0.0.1"\napi-keys: ["${apiKey}"]\nremote-management: {disable-control-panel: true}\n`
    expect(readFileSync(join(folder, 'config.yaml'), 'utf8')).toBe(text)
    // Restarts on the same port, which the earlier process still holds for a moment.
    await ask(channel.UPDATE_CONFIG, { retries: 3 })
    await untilListed([], apiKey!)

    await ask(channel.STOP_SERVICE)
    // Changing settings while the service is stopped writes the file but starts nothing. With
    // network access the host line is dropped, yet the endpoint given to callers remains the
    // loopback address.
    await ask(channel.UPDATE_CONFIG, { enableNetworkAccess: true })
    expect(readFileSync(join(folder, 'config.yaml'), 'utf8')).not.toContain('host')
    expect((await info()).info).toMatchObject({ isRunning: false, endpoint: `http://127.0.0.1:${port}` })
  }, 60_000)

  it('is replaced by a whole new one only, also from an archive', async () => {
    const { ask, forceUpdate, releases, info, untilListed, auth, userDataPath } = await open()
    const archivePath = join(userDataPath, 'archive')
    // The file has no extension, so the archive has to be accepted without a hint from its name.
    writeFileSync(archivePath, Object.values(cliProxyBuild(undefined, 'cli-proxy-api-plus').files).at(-1)!)
    await ask(channel.INSTALL_FROM_ARCHIVE, { archivePath })
    expect(releases.requests).toEqual([])
    writeFileSync(join(auth, 'kimi-me.json'), '{"type":"kimi"}')
    const { apiKey } = await info()

    // A download whose checksum does not match is rejected before it replaces anything: the old
    // program goes on serving the kimi sign-in, which also has to survive the successful update
    // after it.
    releases.faults.digests = 'wrong'
    expect(await forceUpdate()).toMatchObject({ status: 500, message: expect.stringContaining('checksum') })
    await untilListed(['moonshot'], apiKey!)
    releases.faults.digests = undefined
    expect(await forceUpdate()).toMatchObject({ status: 200, data: { isRunning: true } })
    await untilListed(['moonshot'], apiKey!)
    // A request without `localArchivePath` goes to the releases like one without arguments, and
    // here finds none.
    releases.projects['router-for-me/CLIProxyAPI'] = []
    expect(await forceUpdate({})).toEqual({ status: 500, message: 'No CLIProxyAPI asset found for linux/x64' })
  }, 60_000)

  it('is never called stopped while a newer one takes its place', async () => {
    const { ask, eventsOf, forceUpdate, info } = await open()
    await ask(channel.INSTALL_AND_START)
    // Deliberately not awaited, so that the polling below overlaps the update.
    const update = forceUpdate()
    const seen = new Set<string>()
    await vi.waitUntil(async () => {
      const { isRunning, isStarting } = (await info()).info
      // Starting takes precedence over running, so "stopped" is recorded only when neither holds.
      // The short interval is needed because "starting" must be seen at least once as well.
      seen.add(isStarting ? 'starting' : isRunning ? 'running' : 'stopped')
      return eventsOf(channel.ON_FORCE_UPDATE_COMPLETE).length > 0
    }, { timeout: 20_000, interval: 5 })
    expect(await update).toMatchObject({ status: 200 })
    expect([...seen].sort()).toEqual(['running', 'starting'])
  }, 60_000)
})
