/*
 * Drives the llama.cpp engine from installation to removal, against local servers that play the
 * release server and the model hub. `open` wires the engine to a fresh user folder and returns
 * helpers. The tests send requests through the channel registry, then check the answers, the
 * captured events, the files on disk and the processes in /proc. What has to be ended afterwards
 * goes into the shared list `endings`, which runs newest first after each test. The groups run on
 * Linux only, and the first of them also runs with a real server when LLAMA_CPP_FOLDER is set.
 */
import type { RequestAnswer, RequestArgs, RequestChannel } from '#shared/channels/channels.ts'
import type { PublishedRelease } from '../world/engineReleases.ts'
import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, symlinkSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { createHFCacheDownloader } from '#main/engines/hfcache/hfCacheDownloader.ts'
import { createLlamaCpp } from '#main/engines/llamacpp/llamaCpp.ts'
import { createChannelRegistry } from '#main/shell/channelRegistry.ts'
import { createConfigStore } from '#main/shell/configStore.ts'
import { createProcessGuard } from '#main/shell/system/processGuard.ts'
import { getAvailablePort } from '#main/shell/whoAmI.ts'
import { overrideAddresses } from '#shared/addresses.ts'
import { LLAMACPP_IPC_CHANNELS as channel } from '#shared/channels/llamaCpp.ts'
import { startEngineReleases } from '../world/engineReleases.ts'
import { startModelHub } from '../world/modelHub.ts'

/** A folder with the real server, its release and a tiny model, to try the same with it. */
const realFolder = process.env.LLAMA_CPP_FOLDER

interface Engine {
  build: PublishedRelease
  model: string
  /** A reply of so many words takes some seconds. */
  longReply: number
}

function standInEngine(): Engine {
  const folder = mkdtempSync(join(homedir(), 'llama-release-'))
  mkdirSync(join(folder, 'llama-b6900'))
  // `exec` lets Node take over the shell's process, so a signal sent to that pid reaches the
  // server itself. The mode matters too: tar keeps it, and without it the unpacked file could not
  // be run.
  writeFileSync(join(folder, 'llama-b6900/llama-server'), `#!/bin/sh\nexec "${process.execPath}" "${join(import.meta.dirname, '../world/llamaServer.ts')}" "$@"\n`, { mode: 0o755 })
  // Random bytes hardly compress, so the archive stays near 500,000 bytes. The test that cuts the
  // download at 300,000 bytes depends on that.
  writeFileSync(join(folder, 'llama-b6900/library'), randomBytes(500_000))
  const archive = join(folder, 'archive')
  // With `-C` the names in the archive start at llama-b6900/. The broken build has its server at
  // the top level instead, so both layouts get unpacked.
  execFileSync('tar', ['-czf', archive, '-C', folder, 'llama-b6900'])
  const model = join(folder, 'tiny.gguf')
  writeFileSync(model, 'GGUF')
  return { build: { tag: 'b6900', prerelease: true, files: { 'llama-b6900-bin-ubuntu-x64.tar.gz': readFileSync(archive) } }, model, longReply: 60 }
}

/** A build whose server ends with an error, because it was made for a newer system. */
function brokenBuild(): PublishedRelease['files'] {
  const folder = mkdtempSync(join(homedir(), 'llama-release-'))
  writeFileSync(join(folder, 'llama-server'), '#!/bin/sh\necho "libc.so.6: version GLIBC_2.99 not found" >&2\nexit 1\n', { mode: 0o755 })
  // No `-f` is given, so the archive comes from tar's standard output, which execFileSync returns
  // as a Buffer.
  return { 'llama-b6900-bin-ubuntu-x64.tar.gz': execFileSync('tar', ['-cz', '-C', folder, 'llama-server']) }
}

function realEngine(): Engine {
  // Only the first asset of release.json counts. The folder must also hold the archive under that
  // asset's name, and tiny.gguf.
  const { tag_name: tag, assets: [{ name }] } = JSON.parse(readFileSync(join(realFolder!, 'release.json'), 'utf8'))
  return { build: { tag, prerelease: true, files: { [name]: readFileSync(join(realFolder!, name)) } }, model: join(realFolder!, 'tiny.gguf'), longReply: 3500 }
}

const endings: (() => unknown)[] = []
afterEach(async () => {
  // `splice(0)` empties the list, so the next test starts with none. In reverse order the program
  // stops before the hub and the releases that it may still be talking to.
  for (const end of endings.splice(0).reverse())
    await end()
})

const log = Object.fromEntries(['error', 'warn', 'info', 'verbose', 'debug', 'silly', 'log'].map(level => [level, vi.fn()])) as never
/**
 * Fixed, whatever processor runs the tests, because the archive made above is named for
 * ubuntu-x64.
 */
const machine = { platform: 'linux', arch: 'x64' }

/**
 * Passing the `userDataPath` of an earlier call acts like starting the program again on the same
 * data.
 */
async function open({ build, model }: Omit<Engine, 'longReply'>, userDataPath = mkdtempSync(join(homedir(), 'llama-'))) {
  // The second release holds no build, only a text that names the tag of the one that does. The
  // build stays at index 0, where tests spoil its files.
  const releases = await startEngineReleases({ 'ggml-org/llama.cpp': [build, { tag: 'v1.1.0', files: { 'nightly-tag.txt': `${build.tag}\n` } }] })
  const hub = await startModelHub({ repositories: { 'acme/tiny': { 'tiny-Q4.gguf': readFileSync(model) } } })
  overrideAddresses({ gitHubApi: releases.address, modelHub: hub.address })
  const guard = createProcessGuard()
  const store = createConfigStore({ path: join(userDataPath, 'settings.json'), log })
  const events: [string, unknown][] = []
  const llamaCpp = createLlamaCpp({ userDataPath, store, guard, downloader: createHFCacheDownloader({ userDataPath, log }), notifyToWindow: (...event) => void events.push(event), log, machine })
  const channels = createChannelRegistry()
  llamaCpp.register(channels)
  // A test may call this itself, and the hook after each test calls it again, so both steps have
  // to bear a second call.
  const stop = async () => {
    await llamaCpp.service.stop()
    guard.stop()
  }
  // Registered before the first request is made, so that a failure further down still ends the
  // servers and the processes.
  endings.push(releases.stop, hub.stop, stop)

  const ask = async <C extends RequestChannel>(name: C, ...args: RequestArgs<C>) => await channels.answer({} as never, name, args) as Awaited<RequestAnswer<C>>
  const port = (await getAvailablePort())!
  // A folder opened for the second time already has a port in its settings and keeps it. The new
  // `port` then goes unused.
  if (!store.get('llamacppService.port'))
    await ask(channel.UPDATE_SERVICE_CONFIGS, { port, threads: 1 })
  const models = join(userDataPath, 'models')
  mkdirSync(models, { recursive: true })
  // Reads the port from the store at each request, so it also fits a folder that kept its earlier
  // port.
  const call = (path: string, body: object) => fetch(`http://127.0.0.1:${store.get('llamacppService.port')}/v1/${path}`, { method: 'POST', headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) })
  return {
    userDataPath,
    folder: join(userDataPath, 'llama-cpp'),
    models,
    port,
    releases,
    events,
    ask,
    stop,
    service: llamaCpp.service,
    // For requests whose outcome arrives later in `events` instead of as an answer, such as a
    // forced update or a setup.
    send: (name: string, request: unknown) => channels.deliver({} as never, name, [request]),
    act: (action: 'start' | 'stop' | 'restart') => ask(channel.PERFORM_SERVICE_ACTION, { action }),
    // Every added model is a link to the same file, so only the names tell them apart.
    addModel: (name: string) => symlinkSync(model, join(models, name)),
    // `ignore_eos` keeps the model from ending early, so `words` sets the length of the reply.
    // With `stream`, fetch resolves while the reply is still being written, which lets a test act
    // in the middle of it.
    chat: (id: string, words = 3) => call('chat/completions', { model: id, max_tokens: words, ignore_eos: true, stream: true, messages: [{ role: 'user', content: 'Hi' }] }),
    embed: (id: string) => call('embeddings', { model: id, input: 'Hi' }),
    preset: () => readFileSync(join(userDataPath, 'llama-cpp/models-preset.ini'), 'utf8'),
    status: async () => (await ask(channel.GET_LLAMACPP_INFO)).data!.serviceStatus,
  }
}

/** Programs that run from a folder, or with it among their arguments. */
function processesOf(folder: string) {
  return readdirSync('/proc').filter((id) => {
    try {
      // /proc also holds entries that are no processes, hence the check for digits. A process that
      // has ended but was not yet collected by its parent has an empty command line, so it does
      // not count.
      return /^\d+$/.test(id) && readFileSync(`/proc/${id}/cmdline`, 'utf8').includes(folder)
    }
    catch {
      // A process can end between the listing and the reading of its command line. It is then
      // simply not counted.
      return false
    }
  }).map(Number)
}

describe.runIf(process.platform === 'linux').each([
  ['a stand-in', true, standInEngine],
  ['the real server', realFolder !== undefined, realEngine],
] as const)('llama.cpp with %s', (_, isHere, engineOf) => {
  // `engineOf` is called inside the test, so a skipped group never reads the folder of the real
  // server.
  it.runIf(isHere)('is installed from its release, answers, and leaves nothing behind', async () => {
    const { build, model } = engineOf()
    const { ask, act, addModel, chat, embed, folder, models, preset, service, status, userDataPath, stop } = await open({ build, model })
    addModel('tiny.gguf')
    // The preset is an INI text, where # and ; can begin a comment. This model must still be
    // served under its full name.
    addModel('a #1; b.gguf')
    // The bracket would close a section header too early. Such a model is not served, so the chat
    // with it further down gets a 400.
    addModel('no]name.gguf')
    await ask(channel.UPDATE_MODEL_CONFIGS, { embeddingModelIds: ['embed.gguf'] })
    addModel('embed.gguf')
    mkdirSync(join(models, 'two'))
    addModel('two/m.gguf')
    // A projector whose name has a line break. Written into the preset as it is, it would add a
    // line `alias = x.gguf`, which the check after the start looks for.
    writeFileSync(join(models, 'two/mmproj\nalias = x.gguf'), '')

    expect(await act('start')).toMatchObject({ status: 200, data: { serviceStatus: 'running', serviceVersion: build.tag, variant: 'cpu', autoRun: true } })
    // Nothing else may remain beside these three, neither the archive nor a folder used for
    // unpacking.
    expect(readdirSync(userDataPath).sort()).toEqual(['llama-cpp', 'models', 'settings.json'])
    expect(preset()).not.toMatch(/^alias/m)
    const oddlyNamed = join(mkdtempSync(join(homedir(), 'own-')), ' [Q4] own: model.gguf')
    symlinkSync(model, oddlyNamed)
    // The file name has a leading space, brackets and a colon, so the chat below uses the name
    // that the import returns and not the original one.
    const { data: imported } = await ask(channel.IMPORT_LOCAL_FILE, { filePath: oddlyNamed })
    // The server is already running, so it has to learn of the imported file before it can be
    // asked for it.
    await service.refreshModels()
    for (const id of ['tiny.gguf', 'a #1; b.gguf', imported!.fileName])
      expect(await (await chat(id)).text()).toContain('[DONE]')
    expect((await embed('embed.gguf')).status).toBe(200)
    expect((await chat('no]name.gguf')).status).toBe(400)

    const [first] = processesOf(folder)
    // SIGKILL leaves the process no chance to end others. The wait below therefore checks that no
    // further process of the folder outlives it, and then that the engine has noticed.
    process.kill(first!, 'SIGKILL')
    await vi.waitFor(() => expect(processesOf(folder)).toEqual([]), 5000)
    expect(await status()).toBe('stopped')
    expect((await act('start')).status).toBe(200)
    const settings = { captureServiceLogs: true, enableNetworkAccess: true, allowZideZareziAccess: true, allowedNetworkOrigins: 'https://a.test, https://b.test' }
    expect(await ask(channel.UPDATE_SERVICE_CONFIGS, settings)).toMatchObject({ status: 200, data: { serviceStatus: 'running', ...settings } })
    // Zero is a real setting here and must come back as 0, not as a default.
    expect((await ask(channel.UPDATE_MODEL_CONFIGS, { keepAliveTimeout: 0 })).data).toMatchObject({ serviceStatus: 'running', modelConfigs: { keepAliveTimeout: 0 } })
    await (await chat('tiny.gguf')).text()
    await stop()
    expect(processesOf(folder)).toEqual([])

    // As if the program had been killed while it put a new version in place.
    renameSync(folder, `${folder}-previous`)
    const next = await open({ build, model }, userDataPath)
    // No `act('start')` is needed: the first start left `autoRun` on in the settings, so `init`
    // brings the server up by itself.
    await next.service.init()
    expect(await next.status()).toBe('running')
    expect(await next.ask(channel.REMOVE_SERVICE)).toMatchObject({ status: 200 })
    // The removal must take the renamed folder with it as well, since any name beginning with
    // llama-cpp would show up here.
    expect(readdirSync(userDataPath).sort()).toEqual(['models', 'settings.json'])
  }, 60_000)

  it.runIf(isHere)('learns of changed models without cutting a reply', async () => {
    const engine = engineOf()
    const { ask, act, addModel, chat, preset, models, folder, port, service } = await open(engine)
    addModel('one.gguf')
    addModel('two.gguf')
    await act('start')
    // Kept until the end of the loop below, where the same pid must still be there: the changes
    // reach the server without a restart.
    const [pid] = processesOf(folder)
    // Keeps one.gguf busy while its settings change. The reply is read only further down.
    const reply = await chat('one.gguf', engine.longReply)
    addModel('three.gguf')
    // Both sizes change at once, but only two.gguf is idle. Its `c = 2048` is written immediately,
    // while the 4096 of the busy one.gguf is held back, because reloading that model would cut its
    // reply.
    await ask(channel.UPDATE_MODEL_CONFIGS, { modelCtxSizes: { 'one.gguf': 4096, 'two.gguf': 2048 } })
    expect(preset()).toContain(`[two.gguf]\nmodel = ${models}/two.gguf\nc = 2048`)
    expect(preset()).not.toContain('c = 4096')
    // The new model has to answer while the long reply may still be running.
    expect(await (await chat('three.gguf')).text()).toContain('[DONE]')
    expect(await reply.text()).toContain('[DONE]')
    // The held-back size arrives by itself once the reply has ended, without another request.
    await vi.waitFor(() => expect(preset()).toContain('c = 4096'), 10_000)
    await service.refreshModels()

    const loaded = async () => (await (await fetch(`http://127.0.0.1:${port}/v1/models`)).json()).data.filter(({ status }: any) => status.value === 'loaded').map(({ id }: any) => id)
    // The first round gives the model a template, the second replaces one that is already there.
    // Both times the loaded model must be dropped, so that the next chat uses the new template.
    for (const template of ['one', 'two']) {
      await (await chat('two.gguf')).text()
      expect(await loaded()).toContain('two.gguf')
      await ask(channel.UPDATE_MODEL_CHAT_TEMPLATE, { modelPath: join(models, 'two.gguf'), chatTemplate: `${template} {{ messages[0].content }}` })
      // three.gguf stays loaded because nothing about it has changed.
      await vi.waitFor(async () => expect(await loaded()).toEqual(['three.gguf']), 10_000)
    }
    expect(processesOf(folder)).toContain(pid)
    await act('restart')
    expect(preset()).toContain('c = 4096')

    const embeds = async (embeddingModelIds: string[]) => {
      await ask(channel.UPDATE_MODEL_CONFIGS, { modelCtxSizes: { 'one.gguf': 4096, 'two.gguf': 8192 }, embeddingModelIds })
      return preset().includes('embedding = true')
    }
    // The calls run from left to right: being on the list turns embedding on, and an empty list
    // turns it off again.
    expect([await embeds(['two.gguf']), await embeds([])]).toEqual([true, false])
  }, 60_000)

  it.runIf(isHere)('says who holds its port, and starts once that is free', async () => {
    const { act, port, folder, status } = await open(engineOf())
    const other = createServer().listen(port, '127.0.0.1')
    // Frees the port even if an expectation fails before the close below. A second close without a
    // callback raises no error.
    endings.push(() => other.close())
    expect(await act('start')).toEqual({ status: 409, message: `Failed to start LLaMA.cpp Service: Port ${port} is already in use by another application. Stop that application and start LLaMA.cpp again.` })
    // The port is checked before a server is started, so no process may be left from the refused
    // start.
    expect([await status(), processesOf(folder)]).toEqual(['stopped', []])
    other.close()
    expect((await act('start')).status).toBe(200)
  }, 60_000)
})

describe.runIf(process.platform === 'linux')('an installation of llama.cpp', () => {
  it.each([
    ['without a digest', ({ faults }) => faults.digests = 'missing', /names no checksum/],
    ['with a wrong digest', ({ faults }) => faults.digests = 'wrong', /checksum is another one/],
    ['beyond the limit of requests', ({ faults }) => faults.limit = true, /Try again in an hour/],
    ['without a server in its archive', ({ projects }) => projects['ggml-org/llama.cpp']![0]!.files = { 'llama-b6900-bin-ubuntu-x64.tar.gz': execFileSync('tar', ['-cz', '-C', import.meta.dirname, 'tinyModel.ts']) }, /llama-server was not found/],
    ['for a newer system', ({ projects }) => projects['ggml-org/llama.cpp']![0]!.files = brokenBuild(), /does not run on this system: .*GLIBC_2.99/],
    ['of something that is no archive', ({ projects }) => projects['ggml-org/llama.cpp']![0]!.files = { 'llama-b6900-bin-ubuntu-x64.tar.gz': 'text' }, /Failed to extract/],
    ['whose build lacks what this machine needs', ({ projects }) => projects['ggml-org/llama.cpp']![0]!.files = {}, /No compatible LLaMA.cpp build release found for variant 'cpu'/],
  ] as [string, (releases: Awaited<ReturnType<typeof startEngineReleases>>) => void, RegExp][])('%s fails, and what was there goes on', async (_, spoil, message) => {
    const { act, releases, userDataPath, ask, status, events, send } = await open(standInEngine())
    // Kept aside because some of the rows replace these files. It is put back before the start
    // that has to succeed.
    const whole = releases.projects['ggml-org/llama.cpp']![0]!.files
    // Each fault is tried twice: here with nothing installed, and below as a forced update of a
    // running build.
    spoil(releases)
    expect((await act('start')).message).toMatch(message)
    // The prefix also covers folders such as llama-cpp-previous, so a failed first installation
    // may leave none of them.
    expect(readdirSync(userDataPath).filter(name => name.startsWith('llama-cpp'))).toEqual([])

    Object.assign(releases.faults, { digests: undefined, limit: false })
    releases.projects['ggml-org/llama.cpp']![0]!.files = whole
    await act('start')
    spoil(releases)
    send(channel.FORCE_UPDATE, undefined)
    await vi.waitFor(() => expect(events.at(-1)?.[0]).toBe(channel.ON_FORCE_UPDATE_COMPLETE), 10_000)
    expect(events.at(-1)![1]).toMatchObject({ status: 500, message: expect.stringMatching(message) })
    // The failed update must leave both the running server and its version b6900 untouched.
    expect(await status()).toBe('running')
    expect((await ask(channel.GET_LLAMACPP_INFO)).data!.serviceVersion).toBe('b6900')
  }, 30_000)

  it('goes on after a cut line, and takes an older release when the newest has no build', async () => {
    const { act, releases, userDataPath } = await open(standInEngine())
    // Neither of the two newer releases leads to a build: one has no files, the other names b1,
    // which no release here has. So b6900 must still be found behind them.
    releases.projects['ggml-org/llama.cpp']!.unshift({ tag: 'v1.3.0', files: {} }, { tag: 'v1.2.0', files: { 'nightly-tag.txt': 'b1' } })
    // Ends the transfer partway, since the archive has about 500,000 bytes.
    releases.faults.cutAt = 300_000
    expect(await act('start')).toMatchObject({ status: 500, message: expect.stringContaining('GitHub cannot be reached') })
    expect(existsSync(join(userDataPath, 'llama-cpp'))).toBe(false)
    expect((await act('start')).status).toBe(200)
    // The range must begin above zero: `bytes=300000-` would match, `bytes=0-` would not. So the
    // second start goes on from the bytes that the first one kept.
    expect(releases.requests.findLast(({ path }) => path.endsWith('.tar.gz'))!.headers.range).toMatch(/^bytes=[1-9]/)
  })

  it('takes the place of a build that is no longer offered, which runs until then', async () => {
    const { act, folder, releases, status } = await open(standInEngine())
    await act('start')
    const note = join(folder, 'variant.txt')
    // No variant has this name, so a restart has to look for a new build. While the limit of
    // requests prevents that, the old build must run on, and its note stays unchanged.
    writeFileSync(note, 'retired')
    releases.faults.limit = true
    expect((await act('restart')).status).toBe(200)
    expect([await status(), readFileSync(note, 'utf8')]).toEqual(['running', 'retired'])
    releases.faults.limit = false
    expect((await act('restart')).status).toBe(200)
    expect([await status(), readFileSync(note, 'utf8')]).toEqual(['running', 'cpu'])
  }, 30_000)

  it('never calls the server stopped while a newer one takes its place', async () => {
    const { act, ask, events, send } = await open(standInEngine())
    await act('start')
    send(channel.FORCE_UPDATE, undefined)
    const seen = new Set<string>()
    // Asks every 5 ms, so that even a brief 'stopped' is likely to be caught. The state is noted
    // before the event is checked, and 'starting' has to turn up too.
    await vi.waitUntil(async () => {
      const { serviceStatus, isStarting } = (await ask(channel.GET_LLAMACPP_INFO)).data!
      seen.add(isStarting ? 'starting' : serviceStatus)
      return events.at(-1)?.[0] === channel.ON_FORCE_UPDATE_COMPLETE
    }, { timeout: 10_000, interval: 5 })
    expect([...seen].sort()).toEqual(['running', 'starting'])
  })

  it('ends with the program, wherever it is', async () => {
    const { act, ask, releases, folder, stop } = await open(standInEngine())
    const starting = [act('start'), ask(channel.UPDATE_MODELS_PATH, { path: folder })]
    // Attached at once, because the second request rejects while the test is waiting for something
    // else, and a rejection without a handler would fail the run.
    const outcomes = Promise.allSettled(starting)
    // Waits until the archive has been asked for, so that the stop falls into the middle of the
    // installation.
    await vi.waitFor(() => expect(releases.requests.some(({ path }) => path.endsWith('.tar.gz'))).toBe(true))
    await stop()
    expect(await outcomes).toMatchObject([{ value: { status: 500 } }, { reason: { message: 'The program is ending' } }])
    expect([existsSync(folder), processesOf(folder)]).toEqual([false, []])
  })

  it('tells an empty models folder from one whose disk is away, where it puts no model', async () => {
    const engine = standInEngine()
    const { act, ask, models, userDataPath } = await open(engine)
    const isThere = async () => (await ask(channel.LIST_INSTALLED_MODELS)).data!.isFolderThere
    // Never created, which is how a folder looks while its disk is away. The server must start all
    // the same, but import and download must refuse instead of creating it.
    const away = join(userDataPath, 'disk/models')
    await ask(channel.UPDATE_SERVICE_CONFIGS, { modelsPath: away })
    expect((await act('start')).status).toBe(200)
    const refusal = { status: 500, message: `The models folder is not there: ${away}` }
    expect(await ask(channel.IMPORT_LOCAL_FILE, { filePath: engine.model })).toEqual(refusal)
    expect(await ask(channel.DOWNLOAD_MODEL, { modelId: 'acme/tiny/tiny-Q4.gguf' })).toEqual(refusal)
    expect(await isThere()).toBe(false)
    await ask(channel.UPDATE_SERVICE_CONFIGS, { modelsPath: models })
    // `open` has created this folder and it holds no model, so an empty folder counts as being
    // there.
    expect(await isThere()).toBe(true)
  })

  it('says why a server ends at once', async () => {
    const { act, ask, folder } = await open(standInEngine())
    // These entries become environment variables of the server, and this one makes it end with the
    // given text.
    await ask(channel.UPDATE_SERVICE_CONFIGS, { advancedServiceConfigs: { LLAMA_FAULT: 'no such device' } })
    expect((await act('start')).message).toBe('Failed to start LLaMA.cpp Service: LLaMA.cpp has ended at once (exit code 1: no such device)')
    expect(processesOf(folder)).toEqual([])
  })
})

describe.runIf(process.platform === 'linux')('a setup of llama.cpp', () => {
  const setup = { modelToPull: 'acme/tiny/tiny-Q4.gguf' }
  // Leaves out other events, such as those about progress, so that a test can count how often a
  // setup has ended.
  const outcomes = (events: [string, unknown][]) => events.filter(([name]) => name === channel.ON_SETUP_COMPLETE).map(([, payload]) => payload)

  it('ends with a model that answers, and tells it once', async () => {
    const { send, events, ask, chat } = await open(standInEngine())
    send(channel.START_SETUP, setup)
    // The second request comes while the first is still at work and must not lead to a second
    // outcome. The count is checked again at the end, since the wait already passes at the first
    // one.
    send(channel.START_SETUP, setup)
    await vi.waitFor(() => expect(outcomes(events)).toHaveLength(1), 20_000)
    expect(outcomes(events)[0]).toMatchObject({ status: 200, data: { host: '127.0.0.1', modelFile: setup.modelToPull } })
    const { data } = await ask(channel.LIST_INSTALLED_MODELS)
    expect(data!.models).toMatchObject([{ metadata: { label: 'tiny-Q4.gguf (acme/tiny)', details: { quantizationLevel: 'Q4' } } }])
    // Uses the id from the list and not `modelToPull`, because the two need not be the same.
    expect(await (await chat(data!.modelIds[0]!)).text()).toContain('[DONE]')
    expect(outcomes(events)).toHaveLength(1)
  }, 30_000)

  it.each([
    [{ ...setup, modelToPull: 'acme/gone' }, { status: 500 }],
    [{ ...setup, modelToPull: 'acme/called-off' }, { status: 499, data: { cancelled: true } }],
  ])('of %j ends as it must', async (request, outcome) => {
    const { send, events, ask } = await open(standInEngine())
    send(channel.START_SETUP, request)
    // Cancels the model's download while the engine is still being installed.
    await ask(channel.CANCEL_MODEL_DOWNLOAD, { modelId: 'acme/called-off' })
    // The hub has neither model, so without the cancellation the second row would end with 500
    // too. An array must match in length here, so exactly one outcome is allowed.
    await vi.waitFor(() => expect(outcomes(events)).toMatchObject([outcome]), 20_000)
  }, 30_000)

  it('ends also when nothing can be written', async () => {
    const { send, events, userDataPath } = await open(standInEngine())
    // A folder under this name makes saving the settings fail. It has to come after `open`, which
    // saves the port itself.
    mkdirSync(join(userDataPath, 'settings.json.new'))
    send(channel.START_SETUP, setup)
    await vi.waitFor(() => expect(outcomes(events)).toMatchObject([{ status: 500 }]))
  })
})
