/*
 * Drives the MLX engine through its request channels, against a local engine server and a local
 * model hub. Each open() builds such a world around a data folder. Tests then either ask and get
 * the answer directly, or send a request and wait for the event that completes it. Whatever open()
 * starts goes into one shared list that is emptied after each test. The service tests run on Linux
 * only, although the machine described to createMLX is by default an Apple Silicon Mac. The tables
 * at the end check the server's command line and the version parser without any world.
 */
import type { RequestAnswer, RequestArgs, RequestChannel } from '#shared/channels/channels.ts'
import { existsSync, lstatSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { createHFCacheDownloader } from '#main/engines/hfcache/hfCacheDownloader.ts'
import { parseMLXVersion } from '#main/engines/mlx/installMLX.ts'
import { createMLX } from '#main/engines/mlx/mlx.ts'
import { mlxCommand } from '#main/engines/mlx/mlxCommand.ts'
import { userHubFolder } from '#main/engines/mlx/mlxModels.ts'
import { createChannelRegistry } from '#main/shell/channelRegistry.ts'
import { createConfigStore } from '#main/shell/configStore.ts'
import { createProcessGuard } from '#main/shell/system/processGuard.ts'
import { getAvailablePort } from '#main/shell/whoAmI.ts'
import { addressOf, overrideAddresses } from '#shared/addresses.ts'
import { MLX_IPC_CHANNELS as channel } from '#shared/channels/mlx.ts'
import { mlxArchive, startMLXServer } from '../world/mlxServer.ts'
import { startModelHub } from '../world/modelHub.ts'

const endings: (() => unknown)[] = []
afterEach(async () => {
  // Splice empties the list, so nothing is ended again after the next test. Reversing it stops the
  // engine before the hub and the server that it may still be talking to.
  for (const end of endings.splice(0).reverse())
    await end()
})

const log = Object.fromEntries(['error', 'warn', 'info', 'verbose', 'debug', 'silly', 'log'].map(level => [level, vi.fn()])) as never
const archive = mlxArchive()
const MODEL = 'acme/m-ok-1.5B-4bit'
/**
 * Four of the five files belong to the MLX model; the GGUF file must be left out. The huge
 * model_max_length is deliberate: JSON.parse followed by JSON.stringify would write it back as
 * 1e+30, so its digits reveal whether a template edit rewrote the rest of the file.
 */
const files = {
  'config.json': '{"quantization":{"bits":4,"group_size":64}}',
  'model-00001-of-00002.safetensors': 'one',
  'model-00002-of-00002.safetensors': 'two',
  'tokenizer_config.json': '{"model_max_length": 1000000000000000019884624838656, "chat_template": "theirs"}',
  'other-Q4.gguf': 'for another engine',
}

/**
 * Passing the userDataPath of an earlier world opens the program a second time on the same
 * settings, engine and models, as after a restart.
 */
async function open({ userDataPath = mkdtempSync(join(homedir(), 'mlx-')), machine = { platform: 'darwin', arch: 'arm64' }, isPublished = true } = {}) {
  const server = await startMLXServer(archive)
  // The repository gets a copy, because a test changes its content and the constant serves the
  // others.
  const hub = await startModelHub({ repositories: { [MODEL]: { ...files } } })
  // Spreading false adds no key, so an unpublished engine has no override at all instead of an
  // undefined one.
  overrideAddresses({ ...isPublished && { mlxEngine: server.address }, modelHub: hub.address })
  const guard = createProcessGuard()
  const store = createConfigStore({ path: join(userDataPath, 'settings.json'), log })
  // A port that is already stored stays, so a world reopened on the same folder uses the same one.
  if (!store.get('mlxService.port'))
    store.set('mlxService.port', await getAvailablePort())
  const events: [string, any][] = []
  const downloader = createHFCacheDownloader({ userDataPath: homedir(), log })
  const mlx = createMLX({ userDataPath, store, guard, downloader, notifyToWindow: (...event) => void events.push(event), log, machine })
  const channels = createChannelRegistry()
  mlx.register(channels)
  // Runs twice in a test that calls it itself, since it is also among the endings; a second call
  // has to be harmless.
  const stop = async () => {
    await mlx.service.stop()
    guard.stop()
  }
  endings.push(server.stop, hub.stop, stop)

  const ask = async <C extends RequestChannel>(name: C, ...args: RequestArgs<C>) => await channels.answer({} as never, name, args) as Awaited<RequestAnswer<C>>
  const address = () => `http://127.0.0.1:${store.get('mlxService.port')}`
  return {
    userDataPath,
    server,
    hub,
    store,
    events,
    ask,
    stop,
    address,
    downloader,
    service: mlx.service,
    repository: join(userDataPath, 'models/hub', `models--${MODEL.replace('/', '--')}`),
    info: async () => (await ask(channel.GET_MLX_INFO)).data!,
    models: async () => (await ask(channel.LIST_INSTALLED_MODELS)).data!.modelIds,
    act: (action: 'start' | 'stop' | 'restart') => ask(channel.PERFORM_SERVICE_ACTION, { action }),
    // Goes past the channels straight to the engine's own HTTP port, so an answer proves that the
    // process really serves the model.
    chat: async (model: string) => (await (await fetch(`${address()}/v1/chat/completions`, { method: 'POST', body: JSON.stringify({ model, messages: [{ role: 'user', content: 'Hi' }] }) })).json()).choices[0].message.content,
    /** Sends a request and returns the one event that completes it. */
    async send(name: string, request: unknown, completion: string) {
      // Emptied in place, because the recorder and the tests hold this same array. Without it, the
      // completion of an earlier request of the same kind would end the wait at once.
      events.length = 0
      channels.deliver({} as never, name, [request])
      await vi.waitFor(() => expect(events.map(([event]) => event)).toContain(completion), 20_000)
      return events.find(([event]) => event === completion)![1]
    },
  }
}

describe.runIf(process.platform === 'linux')('the engine MLX', () => {
  it('is set up with a model that answers, survives a crash, and leaves nothing behind', async () => {
    const { send, events, info, models, chat, act, address, userDataPath, stop } = await open()
    expect(await send(channel.START_SETUP, { modelToPull: MODEL }, channel.ON_SETUP_COMPLETE)).toMatchObject({ status: 200, data: { host: '127.0.0.1', modelToPull: MODEL } })
    // Progress arrives any number of times, so only the distinct names are compared; one name more
    // or fewer fails.
    expect(new Set(events.map(([name]) => name))).toEqual(new Set([channel.ON_DOWNLOAD_PROGRESS, channel.ON_INSTALL_COMPLETE, channel.ON_MODEL_DOWNLOAD_PROGRESS, channel.ON_SETUP_COMPLETE]))
    expect(await info()).toMatchObject({ isInstalled: true, serviceStatus: 'running', serviceVersion: '2.1.0', autoRun: true })
    expect(await models()).toEqual([MODEL])
    expect(await chat(MODEL)).toBeTruthy()

    // The server may die before it answers, so a failing fetch is expected here.
    await fetch(`${address()}/crash`).catch(() => {})
    // The end of the process is noticed some time after the request, hence the polling.
    await vi.waitFor(async () => expect((await info()).serviceStatus).toBe('stopped'))
    expect(await act('start')).toMatchObject({ status: 200, data: { serviceStatus: 'running' } })
    await stop()

    // The stop at the program's end leaves autoRun set, so init() alone brings the service back.
    // The stop by request further down clears it.
    const next = await open({ userDataPath })
    await next.service.init()
    expect(await next.info()).toMatchObject({ serviceStatus: 'running' })
    await next.act('stop')
    expect(await next.info()).toMatchObject({ serviceStatus: 'stopped', autoRun: false })
    expect(await next.ask(channel.REMOVE_SERVICE)).toMatchObject({ status: 200 })
    // Removing the service takes the engine away but keeps the settings and the downloaded models.
    expect([readdirSync(userDataPath).sort(), await next.models()]).toEqual([['models', 'settings.json'], [MODEL]])
  }, 60_000)

  it('is replaced by a whole new one only, also from an archive of the user\'s', async () => {
    const { send, server, act, info, userDataPath } = await open()
    await act('start')
    const failures: [string, string | Uint8Array, RegExp][] = [
      ['vorn-mlx-studio.tgz.sha256', 'f'.repeat(64), /checksum is another one/],
      ['vorn-mlx-studio.tgz.sha256', '', /names no checksum/],
    ]
    // After each refused checksum the old engine must still run with its old version, so nothing
    // may be replaced before the new archive has been checked.
    for (const [name, content, message] of failures) {
      server.files[name] = content
      expect(await send(channel.FORCE_UPDATE, undefined, channel.ON_FORCE_UPDATE_COMPLETE)).toMatchObject({ status: 500, message: expect.stringMatching(message) })
      expect(await info()).toMatchObject({ serviceStatus: 'running', serviceVersion: '2.1.0' })
    }
    const chosen = join(userDataPath, 'chosen.tgz')
    // The refused archive comes first, so the second one also shows that a failure does not block
    // a later update. The server still offers the last bad checksum file, which therefore has no
    // say over an archive chosen by the user.
    for (const [content, status] of [[mlxArchive('inner', 'something-else'), 500], [mlxArchive('inner'), 200]] as const) {
      writeFileSync(chosen, content)
      expect(await send(channel.FORCE_UPDATE, { localArchivePaths: { primary: chosen } }, channel.ON_FORCE_UPDATE_COMPLETE)).toMatchObject({ status })
    }
    expect(await info()).toMatchObject({ serviceStatus: 'running' })
  }, 60_000)

  it('says who holds its port', async () => {
    const { act, store, info } = await open()
    const other = createServer().listen(store.get('mlxService.port', 0), '127.0.0.1')
    endings.push(() => other.close())
    expect(await act('start')).toMatchObject({ status: 409, message: expect.stringContaining('already in use by another application') })
    // No setup ran in this test, so isInstalled shows that starting installs the engine first and
    // only then fails on the port.
    expect(await info()).toMatchObject({ serviceStatus: 'stopped', isInstalled: true })
  })

  it.each([['darwin', 'x64', true], ['linux', 'arm64', true], ['darwin', 'arm64', false]])('does nothing on %s with %s (published: %s)', async (platform, arch, isPublished) => {
    const { act, ask, send, service, server, hub, store } = await open({ machine: { platform, arch }, isPublished })
    // With autoRun set, init() would have a reason to start the service; the empty request lists
    // at the end show that it did not even try to fetch anything.
    store.set('mlxService.autoRun', true)
    await service.init()
    expect(await act('start')).toEqual({ status: 500, message: 'MLX Service is only supported on Apple Silicon Macs (M1, M2, M3, etc.)' })
    expect(await ask(channel.DOWNLOAD_MODEL, { modelId: MODEL })).toEqual({ status: 400, message: 'MLX models are only supported on Apple Silicon' })
    expect(await send(channel.START_SETUP, { modelToPull: MODEL }, channel.ON_SETUP_COMPLETE)).toMatchObject({ status: 500 })
    expect([...server.requests, ...hub.requests]).toEqual([])
  })
})

describe('models of MLX', () => {
  it('are listed once they are whole, with what their names tell', async () => {
    const { ask, hub, models, repository } = await open()
    // Each fault is set once and never cleared. The test counts on its being spent by the download
    // it spoils: the first fails on the busy hub, the second on the cut, and the third succeeds.
    hub.line.isBusy = true
    expect(await ask(channel.DOWNLOAD_MODEL, { modelId: MODEL })).toMatchObject({ status: 500 })
    expect(await models()).toEqual([])
    hub.repositories[MODEL]!['model-00002-of-00002.safetensors'] = 'x'.repeat(1000)
    hub.line.cutAt = 10
    expect(await ask(channel.DOWNLOAD_MODEL, { modelId: MODEL })).toMatchObject({ status: 500 })
    expect(await models()).toEqual([])
    expect(await ask(channel.DOWNLOAD_MODEL, { modelId: MODEL })).toMatchObject({ status: 200, data: {} })
    const [model] = (await ask(channel.LIST_INSTALLED_MODELS)).data!.models
    // The size 1.5B comes from the model's name, and fileCount is 4 because the GGUF file is not
    // among the five.
    expect(model).toMatchObject({ id: MODEL, metadata: { label: 'm-ok-1.5B-4bit', details: { parameterSize: '1.5B', quantizationLevel: '4-bit', fileCount: 4 } } })
    expect(readdirSync(model!.path)).not.toContain('other-Q4.gguf')
    expect(existsSync(repository)).toBe(true)
  })

  it('take nothing with them that another engine needs', async () => {
    const { ask, downloader, models, repository, userDataPath } = await open()
    await ask(channel.DOWNLOAD_MODEL, { modelId: MODEL })
    // Same repository and same cache folder, so the files of both engines now lie side by side in
    // one repository folder.
    await downloader.downloadModel({ reference: `${MODEL}/other-Q4.gguf`, cacheFolder: join(userDataPath, 'models/hub'), format: 'gguf' })
    expect(await ask(channel.REMOVE_MODEL, { modelId: MODEL })).toMatchObject({ status: 200 })
    expect(await models()).toEqual([])
    // The recursive listing names the snapshot folders too; keeping only paths with a dot leaves
    // the files.
    const left = readdirSync(join(repository, 'snapshots'), { recursive: true }).map(String)
    expect(left.filter(path => path.includes('.'))).toEqual([expect.stringMatching(/other-Q4\.gguf$/)])
    expect(readdirSync(join(repository, 'blobs'))).toHaveLength(1)
  })

  it('come from a folder of the user\'s, which stays as it is', async () => {
    const { ask, models, userDataPath } = await open()
    const folder = join(userDataPath, 'mine')
    // Called again after each addition to the folder, so every refusal names the next thing
    // lacking: first config.json, then its quantization entry, then the weights.
    const bring = (modelId = 'local/mine') => ask(channel.IMPORT_LOCAL_DIRECTORY, { directoryPath: folder, modelId })
    mkdirSync(folder)
    expect(await bring()).toEqual({ status: 400, message: 'No config.json found in the selected directory.' })
    writeFileSync(join(folder, 'config.json'), '{}')
    expect(await bring()).toMatchObject({ status: 400, message: expect.stringContaining('MLX-converted') })
    writeFileSync(join(folder, 'config.json'), files['config.json'])
    expect(await bring()).toMatchObject({ status: 400, message: 'No valid model files found in the selected directory' })
    for (const [name, content] of Object.entries(files))
      writeFileSync(join(folder, name), content)
    // The elements are evaluated from left to right, so the second import meets the finished first
    // one and reports it as unchanged.
    expect([(await bring()).data!.outcome, (await bring()).data!.outcome, await models()]).toEqual(['imported', 'unchanged', ['local/mine']])
    // An id with .. in it could lead out of the folder for models, so it is refused as a name.
    expect(await bring('local/../out')).toMatchObject({ status: 500, message: 'Invalid model id: local/../out' })
    expect(await ask(channel.REMOVE_MODEL, { modelId: 'local/mine' })).toMatchObject({ status: 200 })
    // Removing the imported model leaves the user's own folder with all five files, the GGUF one
    // included.
    expect([readdirSync(folder).sort(), await models()]).toEqual([Object.keys(files).sort(), []])
  })

  it('keep all else that stands beside their template', async () => {
    const { ask } = await open()
    await ask(channel.DOWNLOAD_MODEL, { modelId: MODEL })
    const read = async () => (await ask(channel.GET_MODEL_CHAT_TEMPLATE, { modelId: MODEL })).data?.chatTemplate
    const write = (chatTemplate: string) => ask(channel.UPDATE_MODEL_CHAT_TEMPLATE, { modelId: MODEL, chatTemplate })
    // Evaluated in order: the blank template is refused, and the second read proves that it
    // changed nothing.
    expect([await read(), (await write(' ')).status, await read()]).toEqual(['theirs', 400, 'theirs'])
    await write('mine')
    const { path } = (await ask(channel.LIST_INSTALLED_MODELS)).data!.models[0]!
    expect([await read(), readFileSync(join(path, 'tokenizer_config.json'), 'utf8')]).toEqual(['mine', expect.stringContaining('1000000000000000019884624838656')])
    // The snapshot entry must still be a link after the edit, not a plain file put in its place.
    expect(lstatSync(join(path, 'tokenizer_config.json')).isSymbolicLink()).toBe(true)
    // Once a chat_template.jinja stands beside the config, an edit has to reach that file as well,
    // or the two would disagree.
    writeFileSync(join(path, 'chat_template.jinja'), 'its own')
    await write('newer')
    expect([await read(), readFileSync(join(path, 'chat_template.jinja'), 'utf8')]).toEqual(['newer', 'newer'])
    // A folder path in place of a model id finds nothing, even though that folder exists.
    expect(await ask(channel.GET_MODEL_CHAT_TEMPLATE, { modelId: dirname(path) })).toMatchObject({ status: 404 })
  })

  it('of other programs are found', async () => {
    const { ask, downloader } = await open()
    const find = async () => (await ask(channel.GET_POSSIBLE_MODELS_PATHS)).data!.huggingFaceHub
    const location = join(homedir(), '.cache/huggingface/hub')
    // Holds only while nothing else has filled this folder, so no other test sharing this home may
    // download into it.
    expect(await find()).toEqual({ location, exists: false })
    await downloader.downloadModel({ reference: MODEL, cacheFolder: location, format: 'safetensors' })
    expect(await find()).toEqual({ location, exists: true })
    expect(userHubFolder({ HF_HOME: '/big' })).toBe('/big/hub')
  })

  it.each(['', 'hub', 'elsewhere'])('are found and put into a cache that the user names (%s)', async (name) => {
    const { ask, models, userDataPath } = await open()
    const folder = join(userDataPath, 'own', name)
    // The user may name the cache itself, with its models-- folders directly inside, or the parent
    // of a hub folder. The case elsewhere shows that a cache is known by its content and not by
    // being called hub.
    mkdirSync(join(folder, name ? 'models--acme--old' : 'hub'), { recursive: true })
    await ask(channel.UPDATE_MODELS_PATH, { path: folder })
    await ask(channel.DOWNLOAD_MODEL, { modelId: MODEL })
    // The download lands beside what was there; the empty models--acme--old folder may stay but is
    // not listed as a model.
    expect([await models(), readdirSync(name ? folder : join(folder, 'hub'))]).toEqual([[MODEL], expect.arrayContaining([expect.stringMatching('m-ok')])])
  })
})

// Each row gives settings, inherited environment, expected arguments and expected variables. Row
// one passes no --host, which appears only with network access. In row two an inherited
// TRANSFORMERS_NO_TF wins over the default 1, while an inherited HF_HUB_CACHE gives way to /m/hub.
// In row three a modelsPath of /m/hub yields HF_HOME /m, and the origins lose their space before
// the web app's address is appended.
it.each([
  [{}, {}, ['server', '--port', '5'], { MLX_HOST: '127.0.0.1:5', MLX_ALLOWED_ORIGINS: '', HF_HOME: '/m', HF_HUB_CACHE: '/m/hub', TRANSFORMERS_NO_TF: '1', MLXK_PYTHON: '/e/python/bin/python3' }],
  [{ enableNetworkAccess: true }, { TRANSFORMERS_NO_TF: '', HF_HUB_CACHE: '/theirs' }, ['server', '--host', '0.0.0.0', '--port', '5'], { MLX_HOST: '0.0.0.0:5', TRANSFORMERS_NO_TF: '', HF_HUB_CACHE: '/m/hub' }],
  [{ modelsPath: '/m/hub', allowedNetworkOrigins: 'https://a.test, https://b.test', allowZideZareziAccess: true }, {}, expect.anything(), { MLX_MODELS_PATH: '/m/hub', HF_HOME: '/m', MLX_ALLOWED_ORIGINS: `https://a.test,https://b.test,${addressOf('webApp')}` }],
])('with the settings %j the server is told what holds', (config, inherited, args, env) => {
  const command = mlxCommand({ port: 5, modelsPath: '/m', ...config }, { folder: '/e', hubFolder: '/m/hub', inherited })
  // The arguments must match exactly unless the row accepts anything; further variables in the
  // environment are allowed.
  expect(command).toEqual({ args, env: expect.objectContaining(env) })
})

// The digit in mlxk2 must not be taken for a version, two-part versions count, and output without
// one gives undefined.
it.each([['mlxk2 cli.py mlxk2 2.1.0\n', '2.1.0'], ['mlxk2 2.0', '2.0'], ['', undefined]])('reads the version in %j', (output, version) => expect(parseMLXVersion(output)).toBe(version))
