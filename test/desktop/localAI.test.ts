import type { RequestAnswer, RequestArgs, RequestChannel } from '#shared/channels/channels.ts'
import { hash } from 'node:crypto'
import { cpSync, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, readlinkSync, renameSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { createHFCacheDownloader } from '#main/engines/hfcache/hfCacheDownloader.ts'
import { createLocalAI } from '#main/engines/localai/localAI.ts'
import { createModelHubJobs } from '#main/engines/modelhub/modelHubJobs.ts'
import { createChannelRegistry, handleAll } from '#main/shell/channelRegistry.ts'
import { createConfigStore } from '#main/shell/configStore.ts'
import { createProcessGuard } from '#main/shell/system/processGuard.ts'
import { getAvailablePort } from '#main/shell/whoAmI.ts'
import { overrideAddresses } from '#shared/addresses.ts'
import { LOCAL_AI_IPC_CHANNELS as channel, GGUF_IMPORT_IPC_CHANNELS as FILES } from '#shared/channels/localAI.ts'
import { MODEL_HUB_IPC_CHANNELS as HUB } from '#shared/channels/modelHub.ts'
import { startEngineReleases } from '../world/engineReleases.ts'
import { startModelHub } from '../world/modelHub.ts'
import { ollamaBuild } from '../world/ollamaBuild.ts'
import { sendJson, startStandIn } from '../world/standIn.ts'

/**
 * Ends run in reverse, one after the other, so that what was opened last is closed first.
 * `splice(0)` empties the list at the same time, which keeps the ends of one test from running
 * again after the next.
 */
const endings: (() => unknown)[] = []
afterEach(async () => {
  for (const end of endings.splice(0).reverse())
    await end()
})

const log = Object.fromEntries(['error', 'warn', 'info', 'verbose', 'debug', 'silly', 'log'].map(level => [level, vi.fn()])) as never
const build = ollamaBuild()

/**
 * Without an argument this is a first start in a fresh folder. With the folder of an earlier run
 * it is the next start of the program, which finds the settings, models and engine that run left.
 */
async function open(userDataPath = mkdtempSync(join(homedir(), 'local-ai-'))) {
  // The copy gives each run a release object of its own, while the `files` within it are still
  // those of the shared `build`.
  const releases = await startEngineReleases({ 'ollama/ollama': [{ ...build }] })
  overrideAddresses({ gitHubApi: releases.address })
  const guard = createProcessGuard()
  const store = createConfigStore({ path: join(userDataPath, 'settings.json'), log })
  const port = (await getAvailablePort())!
  // A second run over the same folder keeps the port saved by the first. The `port` returned below
  // may then differ from the one in the settings.
  if (!store.get('localAIService.port'))
    store.set('localAIService.port', port)
  const events: [string, any][] = []
  const notifyToWindow = (...event: [string, unknown]) => void events.push(event)
  const downloader = createHFCacheDownloader({ userDataPath, log })
  const localAI = createLocalAI({
    userDataPath,
    store,
    guard,
    downloader,
    notifyToWindow,
    log,
    machine: { platform: 'linux', arch: 'x64', release: '6.1' },
    // Each probe for a graphics card fails as if its tool were missing, so an engine nobody asked
    // a variant for comes out as `cpu`.
    runCommand: () => Promise.reject(new Error('not found')),
  })
  const channels = createChannelRegistry()
  localAI.register(channels)
  handleAll(channels, createModelHubJobs({ downloader, destinations: { localai: localAI.modelDestination }, discardInterrupted: localAI.discardInterrupted, notifyToWindow, log }))
  // Plays the end of the program: the service goes first, then the guard with whatever it still
  // holds. Many tests call this themselves and it runs once more after the test, so it has to bear
  // being repeated.
  const stop = async () => {
    await localAI.service.stop()
    guard.stop()
  }
  // As the list is worked off backwards, the engine is stopped before the release server it may
  // still be talking to.
  endings.push(releases.stop, stop)

  // The sender's `gone` signal never aborts here, so a request is not ended because its window
  // went away.
  const ask = async <C extends RequestChannel>(name: C, ...args: RequestArgs<C>) => await channels.answer({ gone: new AbortController().signal } as never, name, args) as Awaited<RequestAnswer<C>>
  // Speaks to the engine directly. Reading the whole text matters, because the answer is a stream
  // and the model is there only once it has ended. The host is read from the settings on each
  // call, since the engine may have moved to another port.
  const pull = async (model: string) => (await fetch(`http://${store.get('localAIService.host')}/api/pull`, { method: 'POST', body: JSON.stringify({ model }) })).text()
  // With no `body` the second argument of `fetch` is undefined and the request is a GET; with one
  // it is a POST of JSON.
  const call = async (path: string, body?: object) => (await fetch(`http://${store.get('localAIService.host')}/api/${path}`, body && { method: 'POST', body: JSON.stringify(body) })).json()
  const eventsOf = (name: string) => events.filter(([channel]) => channel === name).map(([, payload]) => payload)
  return {
    userDataPath,
    folder: join(userDataPath, 'localai'),
    port,
    store,
    releases,
    eventsOf,
    ask,
    call,
    pull,
    stop,
    service: localAI.service,
    info: async () => (await ask(channel.GET_LOCAL_AI_INFO)).data!,
    act: (action: 'start' | 'stop' | 'restart') => ask(channel.PERFORM_SERVICE_ACTION, { action }),
    stopUpload: (requestId: string) => void channels.deliver({} as never, FILES.STOP_UPLOAD, [requestId]),
    /** Sends a request and returns the one event that completes it. */
    async send(name: string, request: unknown, completion: string) {
      // The same completion may have been sent for an earlier request, so the events so far are
      // counted first and exactly one more is awaited. With one setup already done, the next must
      // bring the count from 1 to 2.
      const earlier = eventsOf(completion).length
      channels.deliver({} as never, name, [request])
      await vi.waitFor(() => expect(eventsOf(completion)).toHaveLength(earlier + 1), 20_000)
      return eventsOf(completion).at(-1)
    },
  }
}

/**
 * Finds the engine by its environment, which child processes inherit, so that the processes it
 * starts for models are found as well. Entries of `/proc` that vanish while being read, or belong
 * to another user, throw and count as no match.
 */
function processesOf(folder: string) {
  return readdirSync('/proc').filter((id) => {
    try {
      return /^\d+$/.test(id) && readFileSync(`/proc/${id}/environ`, 'utf8').includes(`OLLAMA_PROGRAM=${folder}`)
    }
    catch {
      return false
    }
  }).map(Number)
}

const prompt = { model: 'tiny:1b', messages: [{ role: 'user', content: 'Hi' }] }

// The tests read `/proc`, put shell scripts in place of the program and describe the machine as
// Linux, so they can run nowhere else.
describe.runIf(process.platform === 'linux')('local AI', () => {
  it('is set up with a model that answers, and leaves nothing behind', async () => {
    const { send, eventsOf, call, pull, info, folder, userDataPath, port, stop } = await open()
    expect(await send(channel.START_SETUP, undefined, channel.ON_SETUP_COMPLETE)).toMatchObject({ status: 200 })
    expect(eventsOf(channel.ON_INSTALLATION_PROGRESS)).toContain(100)
    await pull('tiny:1b')
    expect(await info()).toMatchObject({ isInstalled: true, serviceStatus: 'running', serviceVersion: '0.34.0', variant: 'cpu', autoRun: true, port })
    expect((await call('chat', prompt)).message.content).toBe('tiny:1b says Hi')
    expect(readdirSync(userDataPath).sort()).toEqual(['localai', 'models', 'settings.json'])

    // The model runs in a process of its own.
    await vi.waitFor(() => expect(processesOf(folder)).toHaveLength(2))
    // The engine is started before the process of its model and so normally has the lower process
    // id. Killing it with SIGKILL gives it no chance to clean up, yet the model's process must
    // disappear too.
    process.kill(Math.min(...processesOf(folder)), 'SIGKILL')
    await vi.waitFor(() => expect(processesOf(folder)).toEqual([]), 5000)
    expect((await info()).serviceStatus).toBe('stopped')
    await stop()

    // As if the program had been killed while it put a new version in place.
    renameSync(folder, `${folder}-previous`)
    // Only `localai-previous` exists at this point. `init` has to put it back and start it, and
    // the empty list of requests below proves that nothing was downloaded for this.
    const next = await open(userDataPath)
    await next.service.init()
    expect((await next.call('chat', prompt)).message.content).toBe('tiny:1b says Hi')
    expect(next.releases.requests).toEqual([])
    expect(await next.ask(channel.REMOVE_SERVICE)).toEqual({ status: 200, message: 'Local AI Service removed successfully' })
    // Removing the service takes the engine and its settings but not the models: the folder stays,
    // and so does the one setting that says where it is.
    expect([readdirSync(userDataPath).sort(), next.store.get('localAIService')]).toEqual([['models', 'settings.json'], { modelsPath: join(userDataPath, 'models') }])
  }, 60_000)

  const noFault = () => {}
  // Leaves the state of a takeover that got halfway: the libraries are already in the new place
  // and the program is still in the old one. `mkdirSync` can do without `recursive` because the
  // emptied `localai` folder is still there.
  function moveLibraries(userDataPath: string) {
    mkdirSync(join(userDataPath, 'localai/lib'))
    renameSync(join(userDataPath, 'lib/ollama'), join(userDataPath, 'localai/lib/ollama'))
  }
  // Each row has the end of the test's name, a function that spoils the earlier engine, and
  // whether the next start must therefore download. The last row puts a copy of the libraries
  // where they would have to be moved to, so the move finds its place taken.
  it.each([
    ['is taken over', noFault, false],
    ['is taken over where an earlier start was cut', moveLibraries, false],
    ['is installed anew when it does not run', place => writeFileSync(join(place, 'bin/vorn-local-studio'), '#!/bin/sh\nexit 1\n'), true],
    ['is installed anew when its program is empty', place => writeFileSync(join(place, 'bin/vorn-local-studio'), ''), true],
    ['is installed anew when it is too old', place => writeFileSync(join(place, 'bin/vorn-local-studio'), '#!/bin/sh\necho client version is 0.5.4\n'), true],
    ['is installed anew when its libraries are gone', place => rmSync(join(place, 'lib/ollama'), { recursive: true }), true],
    ['is installed anew when its place is taken', place => cpSync(join(place, 'lib'), join(place, 'localai/lib'), { recursive: true }), true],
  ] as [string, (userDataPath: string) => unknown, boolean][])('that an earlier version has left among the data %s', async (_, spoil, isDownloaded) => {
    const { act, folder, userDataPath, stop } = await open()
    await act('start')
    await stop()
    // Builds the earlier layout by moving `bin` and `lib` from `localai` up into the user data
    // folder. The file `other` in each stands for something that is not part of the engine and
    // must survive the takeover.
    for (const name of ['bin', 'lib']) {
      renameSync(join(folder, name), join(userDataPath, name))
      writeFileSync(join(userDataPath, name, 'other'), 'mine')
    }
    spoil(userDataPath)
    // Two starts in a row. The first may download, as the row says, while the second must find a
    // working engine and ask for nothing. For a row with `true` the expected downloads are true,
    // then false.
    for (const downloads of [isDownloaded, false]) {
      const next = await open(userDataPath)
      await next.service.init()
      expect([(await next.info()).serviceStatus, next.releases.requests.length > 0, existsSync(join(folder, 'lib/ollama/llama-server'))]).toEqual(['running', downloads, true])
      await next.stop()
    }
    expect(readFileSync(join(userDataPath, 'bin/other'), 'utf8')).toBe('mine')

    // Who removes the engine does not get the earlier one back.
    const last = await open(userDataPath)
    // Were the earlier engine still lying among the data, `init` would take it over again and undo
    // the removal.
    await last.ask(channel.REMOVE_SERVICE)
    await last.service.init()
    expect((await last.info()).isInstalled).toBe(false)
  }, 60_000)

  it('moves to another port when somebody holds its own, and comes back', async () => {
    const { act, info, port, store, call } = await open()
    // Takes the engine's own port before its first start, so that it has to look for another.
    const other = createServer().listen(port, '127.0.0.1')
    endings.push(() => other.close())
    expect(await act('start')).toMatchObject({ status: 200, message: 'Service started', data: { serviceStatus: 'running' } })
    const moved = await info()
    expect(moved.port).toBeGreaterThanOrEqual(11_000)
    // The engine runs at the new address while the saved port stays as it was. That is what lets
    // the restart below return to it once it is free.
    expect([moved.host, store.get('localAIService.port')]).toEqual([`127.0.0.1:${moved.port}`, port])
    expect(await call('tags')).toEqual({ models: [] })
    other.close()
    expect((await act('restart')).data).toMatchObject({ port, host: `127.0.0.1:${port}` })
  }, 30_000)

  it('starts with saved settings, says why it cannot, and stays stopped when its user stopped it', async () => {
    const { act, ask, info, userDataPath, folder } = await open()
    // Nothing is installed yet, so the settings are only saved and no start is tried.
    expect(await ask(channel.UPDATE_SERVICE_CONFIGS, { maxLoadedModels: 1 })).toMatchObject({ message: 'Service configs saved', data: { isInstalled: false, maxLoadedModels: 1 } })
    await act('start')
    // The engine program ends with this text when the variable is set, and the answer has to carry
    // both the exit code and the reason. The failed start leaves the service stopped, but the next
    // change of settings starts it again.
    expect(await ask(channel.UPDATE_SERVICE_CONFIGS, { advancedServiceConfigs: { OLLAMA_FAULT: 'no such device' } })).toEqual({
      status: 500,
      message: 'Failed to start Ollama: Ollama has ended at once (exit code 1: Error: no such device)',
    })
    expect((await info()).serviceStatus).toBe('stopped')
    // The empty object replaces the whole set of variables and is not merged into it; otherwise
    // the fault would remain and the start would fail again.
    expect(await ask(channel.UPDATE_SERVICE_CONFIGS, { advancedServiceConfigs: {} })).toMatchObject({ status: 200, data: { serviceStatus: 'running' } })
    expect(await ask(channel.UPDATE_MODELS_PATH, { path: join(userDataPath, 'elsewhere') })).toEqual({ status: 200, modelsPath: join(userDataPath, 'elsewhere') })
    expect(await ask(channel.UPDATE_MODEL_CONFIGS, { keepAliveTimeout: 5 })).toMatchObject({ data: { serviceStatus: 'running', modelsPath: join(userDataPath, 'elsewhere'), modelConfigs: { keepAliveTimeout: 5 } } })
    await act('stop')
    expect(processesOf(folder)).toEqual([])
    // The user's stop is remembered across runs: `init` finds the engine installed and leaves it
    // alone, unlike the first test, where an engine that was not stopped by its user is started.
    const next = await open(userDataPath)
    await next.service.init()
    expect(await next.info()).toMatchObject({ isInstalled: true, serviceStatus: 'stopped' })
    await expect(next.act('fly' as never)).rejects.toThrow('Unknown action: fly')
  }, 30_000)

  it('is replaced by a whole new one only', async () => {
    const { send, releases, info, folder } = await open()
    expect(await send(channel.START_SETUP, undefined, channel.ON_SETUP_COMPLETE)).toMatchObject({ status: 200 })
    // This file tells whether an update replaces the folder or only unpacks over it. It must be
    // gone after the successful update further down.
    writeFileSync(join(folder, 'lib/ollama/left-over.so'), '')
    // The download arrives but does not match its checksum. The update must fail before the old
    // engine is touched, which is why the service is still running afterwards.
    releases.faults.digests = 'wrong'
    expect(await send(channel.FORCE_UPDATE, undefined, channel.ON_FORCE_UPDATE_COMPLETE)).toMatchObject({ status: 500, message: expect.stringContaining('checksum') })
    expect((await info()).serviceStatus).toBe('running')

    releases.faults.digests = undefined
    expect(await send(channel.FORCE_UPDATE, { archType: 'rocm' }, channel.ON_FORCE_UPDATE_COMPLETE)).toMatchObject({ status: 200 })
    expect(readdirSync(join(folder, 'lib/ollama')).sort()).toEqual(['llama-server', 'rocm_v7_2'])
    expect(await info()).toMatchObject({ variant: 'rocm', serviceStatus: 'running' })

    // A newer release without any archive for this machine is an error that names the archive
    // looked for.
    releases.projects['ollama/ollama'] = [{ tag: 'v1.0.0', files: {} }]
    expect(await send(channel.FORCE_UPDATE, undefined, channel.ON_FORCE_UPDATE_COMPLETE)).toMatchObject({ message: 'Failed to install Ollama: The latest release of Ollama has no ollama-linux-amd64.tar.zst' })
  }, 30_000)

  it('is installed from archives without a network', async () => {
    const { send, releases, userDataPath, info } = await open()
    // Relies on the order of the build's files: the main archive comes first, the one with the
    // ROCm libraries second.
    const [primary, rocm] = Object.entries(build.files).map(([name, content]) => {
      writeFileSync(join(userDataPath, name), content)
      return join(userDataPath, name)
    })
    // A missing archive has to be reported by name and never fetched instead, so the release
    // server must have seen no request after all three attempts.
    const outcomeWith = (localArchivePaths: object) => send(channel.START_SETUP, { archType: 'rocm', localArchivePaths }, channel.ON_SETUP_COMPLETE)
    expect(await outcomeWith({})).toMatchObject({ status: 500, message: expect.stringContaining('Primary archive path is required') })
    expect(await outcomeWith({ primary })).toMatchObject({ status: 500, message: 'Failed to install Ollama: Additional ROCm archive is required for this installation type' })
    expect(await outcomeWith({ primary, rocm })).toMatchObject({ status: 200 })
    expect(releases.requests).toEqual([])
    expect(await info()).toMatchObject({ variant: 'rocm', serviceStatus: 'running' })
  }, 30_000)

  it('is no longer installed when all settings are reset', async () => {
    const { act, service, releases } = await open()
    // Promises 9 bytes for the archive, sends one and never finishes. The installation therefore
    // hangs in the middle of its download until something ends it.
    const slow = await startStandIn(({ path, headers }, response) => path === '/file'
      ? response.writeHead(200, { 'content-length': 9 }).write('a')
      : sendJson(response, { tag_name: 'v9', assets: [{ name: 'ollama-linux-amd64.tar.zst', browser_download_url: `http://${headers.host}/file`, digest: `sha256:${'0'.repeat(64)}` }] }))
    endings.push(slow.stop)
    overrideAddresses({ gitHubApi: slow.address })
    const installation = act('start')
    // Resetting earlier would hit the question for the release instead of the download of the
    // file.
    await vi.waitFor(() => expect(slow.requests.at(-1)?.path).toBe('/file'))
    // Must cut the installation short, or `installation` would never settle. The start after it
    // shows that the cut one does not block a new one.
    await service.rest()
    expect(await installation).toMatchObject({ status: 500 })
    overrideAddresses({ gitHubApi: releases.address })
    expect(await act('start')).toMatchObject({ status: 200 })
  }, 20_000)

  it('ends with the program, wherever it is', async () => {
    const { act, releases, folder, stop } = await open()
    const outcome = act('start')
    // Stops the program once the installation has sent its first request. Neither a folder nor a
    // process may be left, and the pending start gets an answer instead of hanging.
    await vi.waitFor(() => expect(releases.requests.length).toBeGreaterThan(0))
    await stop()
    expect(await outcome).toMatchObject({ status: 500 })
    expect([existsSync(folder), processesOf(folder)]).toEqual([false, []])
  })

  it('reads and replaces the template of a model, which others keep', async () => {
    const { act, ask, call, pull } = await open()
    await act('start')
    for (const model of ['tiny:1b', 'other'])
      await pull(model)
    const read = async (modelId: string) => (await ask(channel.GET_MODEL_CHAT_TEMPLATE, { modelId })).data?.chatTemplate
    const update = (modelId: string, chatTemplate: string) => ask(channel.UPDATE_MODEL_CHAT_TEMPLATE, { modelId, chatTemplate })

    expect(await update('tiny:1b', 'Grüße {{ .Prompt }}')).toEqual({ status: 200 })
    // The umlauts show that the text keeps its encoding on the way in and out. The engine's own
    // answer is compared as well, so the change cannot exist merely in what the channel reads
    // back.
    expect([await read('tiny:1b'), await read('other'), (await call('show', { model: 'tiny:1b' })).template]).toEqual(['Grüße {{ .Prompt }}', '{{ .Prompt }}', 'Grüße {{ .Prompt }}'])
    // White space alone counts as empty. The refusal comes with status 400 and changes nothing,
    // which the next line checks.
    expect(await update('tiny:1b', ' \n ')).toEqual({ status: 400, message: 'Ollama models require a nonempty chat template. The existing template has been kept.' })
    expect(await read('tiny:1b')).toBe('Grüße {{ .Prompt }}')
    expect(await ask(channel.GET_MODEL_CHAT_TEMPLATE, { modelId: 'gone' })).toEqual({ status: 500, message: 'model \'gone\' not found' })
    await act('stop')
    expect(await update('tiny:1b', 'new')).toMatchObject({ status: 500, message: expect.stringContaining('Ollama is not running') })
  }, 30_000)

  it('deletes what no model names from its own folder, and nothing where the user\'s Ollama may have more models', async () => {
    const { act, ask, userDataPath } = await open()
    await act('start')
    // Puts a blob that no manifest names into each folder. The time of 1970 makes it old, so that
    // it cannot be spared as part of a recent download.
    const [own, shared] = ['models', 'theirs'].map((folder) => {
      const blob = join(userDataPath, folder, 'blobs/sha256-0')
      mkdirSync(dirname(blob), { recursive: true })
      writeFileSync(blob, 'GGUF')
      utimesSync(blob, 0, 0)
      return blob
    })
    // The restart runs on the program's own folder and clears its blob. The change of path then
    // puts the engine on `theirs`, where the same kind of blob must survive: hence false for the
    // first and true for the second.
    await act('restart')
    expect(await ask(channel.UPDATE_MODELS_PATH, { path: join(userDataPath, 'theirs') })).toMatchObject({ status: 200 })
    expect([own, shared].map(path => existsSync(path!))).toEqual([false, true])
  }, 30_000)
})

describe.runIf(process.platform === 'linux')('a model from elsewhere', () => {
  // The contents are short so that tests can compare them whole. `odd.gguf` lacks the leading
  // `GGUF` of the other models and is refused by the engine, and the name of the last file marks
  // it as one part of two.
  const repository = { 'm-Q8.gguf': 'GGUF eight', 'm-Q4_K_M.gguf': 'GGUF four', 'odd.gguf': 'odd', 'mmproj-F16.gguf': 'GGUF projector', 'big-00001-of-00002.gguf': '' }

  // Opens a run with a model hub beside it. The hub's address is set after `open`, together with
  // that of the release server, and the hub ends after the run because it was added to `endings`
  // first.
  async function openWithHub() {
    const hub = await startModelHub({ repositories: { 'acme/tiny': repository } })
    endings.push(hub.stop)
    const { ask, ...engine } = await open()
    overrideAddresses({ gitHubApi: engine.releases.address, modelHub: hub.address })
    return {
      ...engine,
      ask,
      hub,
      // The address of a model serves as its id too, unless `rest`, which is spread last, says
      // otherwise.
      install: (modelUrl: string, rest: object = {}) => ask(HUB.DOWNLOAD_MODEL, { modelId: modelUrl, modelUrl, engine: 'localai', ...rest }),
      models: async () => (await engine.call('tags')).models.map(({ name }: { name: string }) => name).sort(),
      records: () => engine.eventsOf(HUB.ON_DOWNLOAD_PROGRESS),
    }
  }

  it('is downloaded and handed to the engine, which keeps it', async () => {
    const { install, act, models, records, hub, userDataPath, ask } = await openWithHub()
    expect(await install('acme/tiny/m-Q4_K_M.gguf')).toMatchObject({ status: 500, message: 'Ollama is not running. Please start it and try again.' })
    // A stopped engine is noticed before the hub is asked, so nobody waits for a download that
    // could not be installed. A model in several files is likewise refused by its name alone.
    expect(hub.requests).toEqual([])
    await act('start')
    expect(await install('acme/tiny/big-00001-of-00002.gguf')).toMatchObject({ status: 500, message: expect.stringContaining('several files') })
    expect(hub.requests).toEqual([])

    await install('acme/tiny/m-Q8.gguf')
    expect(await install('acme/tiny/m-Q4_K_M.gguf')).toMatchObject({ status: 200, message: 'Model installed successfully' })
    expect(records().at(-1)).toMatchObject({ phase: 'done', installTarget: 'local', cancellable: false })
    expect(await models()).toEqual(['m-Q4_K_M:latest', 'm-Q8:latest'])
    // The manifest lists the model first and the projector second. A digest such as `sha256:ab` is
    // stored in a file named `sha256-ab`, hence the replacement.
    const { layers } = JSON.parse(readFileSync(join(userDataPath, 'models/manifests-v2/registry.ollama.ai/library/m-Q4_K_M/latest'), 'utf8'))
    // The download is not kept beside the installed model, which has the file that lets it see pictures, too.
    expect(existsSync(join(userDataPath, 'incoming-models/models--acme--tiny'))).toBe(false)
    expect(layers.slice(0, 2).map(({ digest }: { digest: string }) => readFileSync(join(userDataPath, 'models/blobs', digest.replace(':', '-')), 'utf8'))).toEqual(['GGUF four', 'GGUF projector'])

    // The engine begins to install this model, and fails then.
    expect(await install('acme/tiny/odd.gguf')).toMatchObject({ status: 500, message: 'unknown model architecture' })

    // With this source the engine fetches the model itself and the hub has no part in it.
    expect(await install('tiny:1b', { source: 'ollama' })).toMatchObject({ status: 200 })
    expect(await models()).toContain('tiny:1b')
    expect(await install('broken', { source: 'ollama' })).toMatchObject({ status: 500, message: 'Model download did not complete successfully.' })
    const slow = install('slow', { source: 'ollama' })
    // Cancelling makes sense only once the download is under way, which the first progress with a
    // total shows. The waiting request then ends with 200, because a cancelled download is not a
    // failed one.
    await vi.waitFor(() => expect(records().at(-1)).toMatchObject({ phase: 'downloading', bytesTotal: 100 }))
    expect(await ask(HUB.CANCEL_DOWNLOAD, { modelId: 'slow' })).toMatchObject({ status: 200 })
    expect(await slow).toMatchObject({ status: 200, message: 'Download cancelled successfully' })
    expect(records().at(-1)).toMatchObject({ phase: 'cancelled' })
  }, 30_000)

  it('is sent to a server elsewhere, once', async () => {
    const { install, hub } = await openWithHub()
    const has = new Set<string>()
    // Remembers each uploaded blob, so HEAD answers 404 before the upload and 200 after it. A POST
    // adds its path first and thus gets 200 itself.
    const server = await startStandIn(({ method, path }, response) => {
      if (method === 'POST' && path.startsWith('/api/blobs/'))
        has.add(path)
      response.writeHead(path === '/api/create' || has.has(path) ? 200 : 404).end(path === '/api/create' ? '{"status":"success"}' : '')
    })
    endings.push(server.stop)
    // The slash at the end of the address must not show up twice in the paths compared below.
    const targetOllama = { providerId: 'p', baseURL: `${server.address}/`, token: 't' }
    for (const _ of 'ab')
      expect(await install('acme/tiny/m-Q4_K_M.gguf', { targetOllama })).toMatchObject({ status: 200 })
    const [digest, projector] = ['GGUF four', 'GGUF projector'].map(content => `sha256:${hash('sha256', content)}`)
    const create = ['POST', '/api/create', { model: 'm-Q4_K_M', files: { 'm-Q4_K_M.gguf': digest, 'mmproj-F16.gguf': projector } }]
    // The first round asks for each blob, uploads it and creates the model. In the second round
    // both are already there, so two HEAD requests and the creation are enough.
    expect(server.requests.map(({ method, path, body }) => [method, path, body])).toEqual([
      ['HEAD', `/api/blobs/${digest}`, ''],
      ['POST', `/api/blobs/${digest}`, 'GGUF four'],
      ['HEAD', `/api/blobs/${projector}`, ''],
      ['POST', `/api/blobs/${projector}`, 'GGUF projector'],
      create,
      ['HEAD', `/api/blobs/${digest}`, ''],
      ['HEAD', `/api/blobs/${projector}`, ''],
      create,
    ])
    expect(server.requests.every(({ headers }) => headers.authorization === 'Bearer t')).toBe(true)
    // Request 1 is the first upload, and `GGUF four` has 9 bytes. The length is sent up front
    // instead of a chunked body.
    expect(server.requests[1]!.headers['content-length']).toBe('9')
    expect(hub.requests.length).toBeGreaterThan(0)
  })

  it('reaches two servers, whoever is done first', async () => {
    const { install, hub, userDataPath } = await openWithHub()
    const isFirstDone = Promise.withResolvers<void>()
    // The first server answers at once, the second holds back its HEAD until the first job is
    // done. So one job finishes while the other still needs the downloaded file.
    const targets = await Promise.all([undefined, isFirstDone.promise].map(async (patience) => {
      const { address, stop } = await startStandIn(async ({ method, path }, response) => {
        if (method === 'HEAD')
          await patience
        response.writeHead(method === 'HEAD' ? 404 : 200).end(path === '/api/create' ? '{"status":"success"}' : '')
      })
      endings.push(stop)
      return { providerId: address, baseURL: address }
    }))
    // Both jobs are for the same model, and the separate `jobId` keeps them apart.
    const [first, second] = targets.map(targetOllama => install('acme/tiny/m-Q8.gguf', { targetOllama, jobId: targetOllama.providerId }))
    expect(await first).toMatchObject({ status: 200 })
    isFirstDone.resolve()
    expect(await second).toMatchObject({ status: 200 })
    // Both jobs share one download. The file must outlast the first job and be gone after the
    // last.
    expect(hub.requests.filter(({ path }) => path.endsWith('m-Q8.gguf'))).toHaveLength(1)
    expect(readdirSync(join(userDataPath, 'incoming-models'))).toEqual([])
  })

  it('says why a server elsewhere refuses it, and is sent from what has arrived when it is tried again', async () => {
    const { install, hub } = await openWithHub()
    let mood = 'full'
    const server = await startStandIn(({ method, path }, response) => {
      // Refuses uploads while still answering HEAD, so the failure comes after the file has
      // arrived from the hub. The reason in the body has to reach the user along with the status.
      if (mood === 'full' && method === 'POST')
        return response.writeHead(507).end('{"error":"no space left on device"}')
      response.writeHead(method === 'HEAD' ? 404 : 200).end(path === '/api/create' ? '{"status":"success"}' : '')
    })
    const targetOllama = { providerId: 'p', baseURL: server.address }
    expect(await install('acme/tiny/m-Q8.gguf', { targetOllama })).toMatchObject({ status: 500, message: 'Upload failed with status 507: no space left on device' })
    mood = 'good'
    const filesServed = () => hub.requests.filter(({ path }) => path.includes('/resolve/')).length
    const earlier = filesServed()
    expect(await install('acme/tiny/m-Q8.gguf', { targetOllama })).toMatchObject({ status: 200 })
    // The second try sends the file that was kept from the first, so the hub serves no further
    // one.
    expect(filesServed()).toBe(earlier)
    await server.stop()
    expect(await install('acme/tiny/m-Q8.gguf', { targetOllama })).toMatchObject({ status: 500, message: expect.stringContaining('The Ollama server cannot be reached') })
  })

  it('leaves nothing when the next run of the program is told that nobody wants it any more', async () => {
    const { install, act, hub, userDataPath, stop } = await openWithHub()
    const incoming = () => readdirSync(join(userDataPath, 'incoming-models'))
    await act('start')
    // Breaks the download off partway. What has arrived stays on disk for another try.
    hub.line.cutAt = 5
    expect(await install('acme/tiny/m-Q8.gguf')).toMatchObject({ status: 500 })
    expect(incoming()).toEqual(['models--acme--tiny'])
    await stop()

    const { ask, releases } = await open(userDataPath)
    overrideAddresses({ gitHubApi: releases.address, modelHub: hub.address })
    // The new run knows no job of this id, so the model's address has to tell which leftovers are
    // meant. Their removal may finish after the answer, hence the wait.
    expect(await ask(HUB.CANCEL_DOWNLOAD, { modelId: 'job', modelUrl: 'acme/tiny/m-Q8.gguf' })).toMatchObject({ status: 200 })
    await vi.waitFor(() => expect(incoming()).toEqual([]))
  })

  it('waits three months for the next try where its download broke off', async () => {
    const { userDataPath, service } = await open()
    const incoming = join(userDataPath, 'incoming-models')
    // The two ages lie a day or so on either side of the limit: 89 days must be kept and 91
    // removed.
    for (const [name, days] of [['recent', 89], ['forgotten', 91]] as const) {
      const partial = join(incoming, name, 'blobs/a.incomplete')
      mkdirSync(dirname(partial), { recursive: true })
      writeFileSync(partial, 'GGUF')
      const time = Date.now() / 1000 - days * 24 * 60 * 60
      utimesSync(partial, time, time)
      // Creating the file gave its folder a fresh time, so the folder is dated back last.
      // `utimesSync` counts in seconds, which is why the milliseconds were divided by 1000.
      utimesSync(dirname(partial), time, time)
    }
    await service.init()
    expect(readdirSync(incoming)).toEqual(['recent'])
  })

  it('is a file of the user\'s, which stays where it is', async () => {
    const { ask, userDataPath, stopUpload } = await open()
    const folder = join(userDataPath, 'mine')
    const sourcePath = join(folder, 'm.gguf')
    mkdirSync(join(folder, 'sub'), { recursive: true })
    writeFileSync(sourcePath, 'GGUF')
    expect(await ask(FILES.LIST_DIRECTORY_FILES, folder)).toEqual({ success: true, files: [{ name: 'm.gguf', path: sourcePath, size: 4, isDirectory: false }, { name: 'sub', path: join(folder, 'sub'), size: 0, isDirectory: true }] })
    expect(await ask(FILES.GET_FILE_STATS, sourcePath)).toEqual({ size: 4 })
    const digest = await ask(FILES.CALCULATE_FILE_DIGEST, sourcePath)
    expect(digest).toBe(`sha256:${hash('sha256', 'GGUF')}`)
    const blob = join(userDataPath, 'models/blobs', digest.replace(':', '-'))
    mkdirSync(dirname(blob), { recursive: true })
    // A link to nowhere occupies the blob's place. `existsSync` would call it missing, yet
    // creating a link there fails, so it has to be replaced.
    symlinkSync('/nowhere', blob)
    // The second round finds the right link in place and must succeed as well.
    for (const _ of 'ab')
      expect(await ask(FILES.CREATE_BLOB_SYMLINK, { sourcePath, digest })).toEqual({ success: true })
    expect(readlinkSync(blob)).toBe(sourcePath)
    // The digest becomes part of a path, so anything that is not a plain digest is refused.
    expect(await ask(FILES.CREATE_BLOB_SYMLINK, { sourcePath, digest: 'sha256:../../x' })).toMatchObject({ success: false, error: expect.stringContaining('Invalid digest') })

    const server = await startStandIn(({ method }, response) => response.writeHead(method === 'HEAD' ? 404 : 400).end())
    endings.push(server.stop)
    expect(await ask(FILES.UPLOAD_GGUF_BLOB, { filePath: sourcePath, digest, baseURL: server.address })).toEqual({ success: false, error: 'Upload failed with status 400' })
    const silent = await startStandIn(() => {})
    endings.push(silent.stop)
    const upload = ask(FILES.UPLOAD_GGUF_BLOB, { filePath: sourcePath, digest, baseURL: silent.address, requestId: 'one' })
    // Waits until the upload has reached the server, which never answers. From there on only
    // `stopUpload`, matched by its request id, can end it.
    await vi.waitUntil(() => silent.requests.length > 0)
    stopUpload('one')
    expect(await upload).toMatchObject({ success: false })
  })
})
