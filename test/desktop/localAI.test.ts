import type { RequestAnswer, RequestArgs, RequestChannel } from '#shared/channels/channels.ts'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { createLocalAI } from '#main/engines/localai/localAI.ts'
import { createChannelRegistry } from '#main/shell/channelRegistry.ts'
import { createConfigStore } from '#main/shell/configStore.ts'
import { createProcessGuard } from '#main/shell/system/processGuard.ts'
import { getAvailablePort } from '#main/shell/whoAmI.ts'
import { overrideAddresses } from '#shared/addresses.ts'
import { LOCAL_AI_IPC_CHANNELS as channel } from '#shared/channels/localAI.ts'
import { startEngineReleases } from '../world/engineReleases.ts'
import { ollamaBuild } from '../world/ollamaBuild.ts'

const endings: (() => unknown)[] = []
afterEach(async () => {
  for (const end of endings.splice(0).reverse())
    await end()
})

const log = Object.fromEntries(['error', 'warn', 'info', 'verbose', 'debug', 'silly', 'log'].map(level => [level, vi.fn()])) as never
const build = ollamaBuild()

async function open(userDataPath = mkdtempSync(join(homedir(), 'local-ai-'))) {
  const releases = await startEngineReleases({ 'ollama/ollama': [{ ...build }] })
  overrideAddresses({ gitHubApi: releases.address })
  const guard = createProcessGuard()
  const store = createConfigStore({ path: join(userDataPath, 'settings.json'), log })
  const port = (await getAvailablePort())!
  if (!store.get('localAIService.port'))
    store.set('localAIService.port', port)
  const events: [string, any][] = []
  const localAI = createLocalAI({
    userDataPath,
    store,
    guard,
    notifyToWindow: (...event) => void events.push(event),
    log,
    machine: { platform: 'linux', arch: 'x64', release: '6.1' },
    runCommand: () => Promise.reject(new Error('not found')),
  })
  const channels = createChannelRegistry()
  localAI.register(channels)
  const stop = async () => {
    await localAI.service.stop()
    guard.stop()
  }
  endings.push(releases.stop, stop)

  const ask = async <C extends RequestChannel>(name: C, ...args: RequestArgs<C>) => await channels.answer({} as never, name, args) as Awaited<RequestAnswer<C>>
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
    stop,
    service: localAI.service,
    info: async () => (await ask(channel.GET_LOCAL_AI_INFO)).data!,
    act: (action: 'start' | 'stop' | 'restart') => ask(channel.PERFORM_SERVICE_ACTION, { action }),
    /** Answers with the one event that ends it. */
    async send(name: string, request: unknown, completion: string) {
      const earlier = eventsOf(completion).length
      channels.deliver({} as never, name, [request])
      await vi.waitFor(() => expect(eventsOf(completion)).toHaveLength(earlier + 1), 20_000)
      return eventsOf(completion).at(-1)
    },
  }
}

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

const setup = { setupType: 'localAI', modelToPull: 'tiny:1b' }
const prompt = { model: 'tiny:1b', messages: [{ role: 'user', content: 'Hi' }] }

describe.runIf(process.platform === 'linux')('local AI', () => {
  it('is set up with a model that answers, and leaves nothing behind', async () => {
    const { send, eventsOf, call, info, folder, userDataPath, port, stop } = await open()
    expect(await send(channel.START_SETUP, setup, channel.ON_SETUP_COMPLETE)).toEqual({
      status: 200,
      message: 'Local AI Service setup complete, model tiny:1b pulled successfully',
      data: { modelsPath: join(userDataPath, 'models'), setupType: 'localAI', modelToPull: 'tiny:1b', host: `127.0.0.1:${port}` },
    })
    expect(eventsOf(channel.ON_INSTALLATION_PROGRESS)).toContain(100)
    expect(eventsOf(channel.ON_MODEL_DOWNLOAD_PROGRESS).map(({ completed }) => completed)).toEqual([0, 0, 50, 100])
    expect(await info()).toMatchObject({ isInstalled: true, serviceStatus: 'running', serviceVersion: '0.34.0', variant: 'cpu', autoRun: true, port })
    expect((await call('chat', prompt)).message.content).toBe('tiny:1b says Hi')
    expect(readdirSync(userDataPath).sort()).toEqual(['localai', 'models', 'settings.json'])

    // The model runs in a process of its own.
    await vi.waitFor(() => expect(processesOf(folder)).toHaveLength(2))
    process.kill(Math.min(...processesOf(folder)), 'SIGKILL')
    await vi.waitFor(() => expect(processesOf(folder)).toEqual([]), 5000)
    expect((await info()).serviceStatus).toBe('stopped')
    await stop()

    // As if the program had been killed while it put a new version in place.
    renameSync(folder, `${folder}-previous`)
    const next = await open(userDataPath)
    await next.service.init()
    expect((await next.call('chat', prompt)).message.content).toBe('tiny:1b says Hi')
    expect(next.releases.requests).toEqual([])
    expect(await next.ask(channel.REMOVE_SERVICE)).toEqual({ status: 200, message: 'Local AI Service removed successfully' })
    expect([readdirSync(userDataPath).sort(), next.store.get('localAIService')]).toEqual([['models', 'settings.json'], undefined])
  }, 60_000)

  it('moves to another port when somebody holds its own, and comes back', async () => {
    const { act, info, port, store, call } = await open()
    const other = createServer().listen(port, '127.0.0.1')
    endings.push(() => other.close())
    expect(await act('start')).toMatchObject({ status: 200, message: 'Service started', data: { serviceStatus: 'running' } })
    const moved = await info()
    expect(moved.port).toBeGreaterThanOrEqual(11_000)
    expect([moved.host, store.get('localAIService.port')]).toEqual([`127.0.0.1:${moved.port}`, port])
    expect(await call('tags')).toEqual({ models: [] })
    other.close()
    expect((await act('restart')).data).toMatchObject({ port, host: `127.0.0.1:${port}` })
  }, 30_000)

  it('starts with saved settings, says why it cannot, and stays stopped when its user stopped it', async () => {
    const { act, ask, info, userDataPath, folder } = await open()
    expect(await ask(channel.UPDATE_SERVICE_CONFIGS, { maxLoadedModels: 1 })).toMatchObject({ message: 'Service configs saved', data: { isInstalled: false, maxLoadedModels: 1 } })
    await act('start')
    expect(await ask(channel.UPDATE_SERVICE_CONFIGS, { advancedServiceConfigs: { OLLAMA_FAULT: 'no such device' } })).toEqual({
      status: 500,
      message: 'Failed to start Local AI Service: Local AI has ended at once (exit code 1: Error: no such device)',
    })
    expect((await info()).serviceStatus).toBe('stopped')
    expect(await ask(channel.UPDATE_SERVICE_CONFIGS, { advancedServiceConfigs: {} })).toMatchObject({ status: 200, data: { serviceStatus: 'running' } })
    expect(await ask(channel.UPDATE_MODELS_PATH, { path: join(userDataPath, 'elsewhere') })).toEqual({ status: 200, modelsPath: join(userDataPath, 'elsewhere') })
    expect(await ask(channel.UPDATE_MODEL_CONFIGS, { keepAliveTimeout: 5 })).toMatchObject({ data: { serviceStatus: 'running', modelsPath: join(userDataPath, 'elsewhere'), modelConfigs: { keepAliveTimeout: 5 } } })
    await act('stop')
    expect(processesOf(folder)).toEqual([])
    const next = await open(userDataPath)
    await next.service.init()
    expect(await next.info()).toMatchObject({ isInstalled: true, serviceStatus: 'stopped' })
    await expect(next.act('fly' as never)).rejects.toThrow('Unknown action: fly')
  }, 30_000)

  it('is replaced by a whole new one only', async () => {
    const { send, releases, info, folder } = await open()
    expect(await send(channel.INSTALL, undefined, channel.ON_INSTALL_COMPLETE)).toMatchObject({ status: 200, data: { host: expect.any(String) } })
    writeFileSync(join(folder, 'lib/ollama/left-over.so'), '')
    releases.faults.digests = 'wrong'
    expect(await send(channel.FORCE_UPDATE, undefined, channel.ON_FORCE_UPDATE_COMPLETE)).toMatchObject({ status: 500, message: expect.stringContaining('checksum') })
    expect((await info()).serviceStatus).toBe('running')

    releases.faults.digests = undefined
    expect(await send(channel.FORCE_UPDATE, { archType: 'rocm' }, channel.ON_FORCE_UPDATE_COMPLETE)).toMatchObject({ status: 200 })
    expect(readdirSync(join(folder, 'lib/ollama')).sort()).toEqual(['llama-server', 'rocm_v7_2'])
    expect(await info()).toMatchObject({ variant: 'rocm', serviceStatus: 'running' })

    releases.projects['ollama/ollama'] = [{ tag: 'v1.0.0', files: {} }]
    expect(await send(channel.FORCE_UPDATE, undefined, channel.ON_FORCE_UPDATE_COMPLETE)).toMatchObject({ message: 'Failed to install Local AI Service: The latest release of Ollama has no ollama-linux-amd64.tar.zst' })
  }, 30_000)

  it('is installed from archives without a network', async () => {
    const { send, releases, userDataPath, info } = await open()
    const [primary, rocm] = Object.entries(build.files).map(([name, content]) => {
      writeFileSync(join(userDataPath, name), content)
      return join(userDataPath, name)
    })
    const request = { setupType: 'localArchive', archType: 'rocm' }
    const outcomeWith = (localArchivePaths?: object) => send(channel.START_SETUP, { ...request, localArchivePaths }, channel.ON_SETUP_COMPLETE)
    expect(await outcomeWith()).toMatchObject({ status: 400, message: 'Local archive installation requires archive files to be selected' })
    expect(await outcomeWith({ primary })).toMatchObject({ status: 500, message: 'Failed to install Local AI Service: Additional ROCm archive is required for this installation type' })
    expect(await outcomeWith({ primary, rocm })).toMatchObject({ status: 200, message: 'Local AI Service setup complete, no model to pull specified' })
    expect(releases.requests).toEqual([])
    expect(await info()).toMatchObject({ variant: 'rocm', serviceStatus: 'running' })
  }, 30_000)

  it('ends a setup as its user or the model wants it', async () => {
    const { send, ask, eventsOf, userDataPath } = await open()
    const setUp = (request: object) => send(channel.START_SETUP, { ...setup, ...request }, channel.ON_SETUP_COMPLETE)
    expect(await setUp({ setupType: 'customModelsPath' })).toMatchObject({ status: 400, message: 'No models path provided or could not start Local AI Service' })

    const called = setUp({})
    expect(await ask(channel.CANCEL_MODEL_PULL)).toEqual({ status: 200, message: 'Cancel registered' })
    expect(await called).toMatchObject({ status: 499, message: 'Download cancelled', data: { cancelled: true } })

    const slow = setUp({ modelToPull: 'slow' })
    await vi.waitFor(() => expect(eventsOf(channel.ON_MODEL_DOWNLOAD_PROGRESS).at(-1)).toMatchObject({ completed: 50 }), 10_000)
    expect(await ask(channel.CANCEL_MODEL_PULL)).toEqual({ status: 200, message: 'Model pull cancelled' })
    expect(await slow).toMatchObject({ status: 500, message: 'Failed to download model slow' })

    for (const modelToPull of ['gone', 'broken'])
      expect(await setUp({ modelToPull })).toMatchObject({ status: 500, message: `Failed to download model ${modelToPull}` })
    expect(eventsOf(channel.ON_MODEL_DOWNLOAD_COMPLETE)).toEqual([])
    expect(await setUp({})).toMatchObject({ status: 200 })

    const customModelsPath = join(userDataPath, 'mine')
    expect(await setUp({ setupType: 'customModelsPath', customModelsPath })).toMatchObject({ status: 200, message: expect.stringContaining('no model pulled'), data: { modelsPath: customModelsPath } })
    expect(existsSync(customModelsPath)).toBe(true)
  }, 60_000)

  it('ends with the program, wherever it is', async () => {
    const { act, releases, folder, stop } = await open()
    const outcome = act('start')
    await vi.waitFor(() => expect(releases.requests.length).toBeGreaterThan(0))
    await stop()
    expect(await outcome).toMatchObject({ status: 500 })
    expect([existsSync(folder), processesOf(folder)]).toEqual([false, []])
  })

  it('reads and replaces the template of a model, which others keep', async () => {
    const { send, ask, call, userDataPath } = await open()
    for (const modelToPull of ['tiny:1b', 'other'])
      await send(channel.START_SETUP, { ...setup, modelToPull }, channel.ON_SETUP_COMPLETE)
    const read = async (modelId: string) => (await ask(channel.GET_MODEL_CHAT_TEMPLATE, { modelId })).data?.chatTemplate
    const update = (modelId: string, chatTemplate: string) => ask(channel.UPDATE_MODEL_CHAT_TEMPLATE, { modelId, chatTemplate })
    const manifestPath = join(userDataPath, 'models/manifests/registry.ollama.ai/library/tiny/1b')
    const manifest = () => JSON.parse(readFileSync(manifestPath, 'utf8'))
    const config = () => JSON.parse(readFileSync(join(userDataPath, 'models/blobs', manifest().config.digest.replace(':', '-')), 'utf8'))

    expect(await update('tiny:1b', 'Grüße {{ .Prompt }}')).toEqual({ status: 200 })
    expect([await read('tiny:1b'), await read('other'), (await call('show', { model: 'tiny:1b' })).template]).toEqual(['Grüße {{ .Prompt }}', '{{ .Prompt }}', 'Grüße {{ .Prompt }}'])
    const layer = manifest().layers[1]
    expect([layer.size, config().rootfs.diff_ids[1]]).toEqual([21, layer.digest])

    const before = readFileSync(manifestPath, 'utf8')
    expect(await update('tiny:1b', ' \n ')).toEqual({ status: 400, message: 'Ollama models require a nonempty chat template. The existing template has been kept.' })
    expect(readFileSync(manifestPath, 'utf8')).toBe(before)

    writeFileSync(manifestPath, JSON.stringify({ ...manifest(), layers: [manifest().layers[0]] }))
    expect(await read('tiny:1b')).toBe(null)
    await update('tiny:1b', 'new')
    expect([await read('tiny:1b'), config().rootfs.diff_ids.length]).toEqual(['new', 3])

    // A damaged description hinders nothing; nothing outside the store is read.
    writeFileSync(manifestPath, JSON.stringify({ config: { digest: 'sha256:../../settings.json', size: 1 }, layers: [] }))
    expect(await update('tiny:1b', 'newer')).toEqual({ status: 200 })
    mkdirSync(join(userDataPath, 'models/manifests/outside'))
    writeFileSync(join(userDataPath, 'models/manifests/outside/latest'), JSON.stringify({ layers: [{ mediaType: 'application/vnd.ollama.image.template', digest: 'sha256:../../settings.json' }] }))
    writeFileSync(join(userDataPath, 'models/manifests/registry.ollama.ai/library/tiny/odd'), readFileSync(join(userDataPath, 'models/manifests/outside/latest')))
    for (const [modelId, message] of [['../../outside', 'Invalid model id'], ['tiny:odd', 'Invalid digest'], ['user/model', 'ENOENT']] as const)
      expect(await ask(channel.GET_MODEL_CHAT_TEMPLATE, { modelId })).toMatchObject({ status: 500, message: expect.stringContaining(message) })
  }, 30_000)
})
