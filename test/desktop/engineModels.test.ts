import type { ModelsEngine } from '#main/engines/llamacpp/modelsEngine.ts'
import type { DestinationOf } from '#main/engines/modelhub/modelHubJobs.ts'
import type { ModelHubDownloadProgress } from '#shared/engines/modelDownload.ts'
import { randomBytes } from 'node:crypto'
import { existsSync, linkSync, lstatSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join, relative } from 'node:path'
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { createHFCacheDownloader } from '#main/engines/hfcache/hfCacheDownloader.ts'
import { findModelFiles } from '#main/engines/llamacpp/installedModels.ts'
import { createModelsHandlers } from '#main/engines/llamacpp/modelsHandlers.ts'
import { createModelHubJobs } from '#main/engines/modelhub/modelHubJobs.ts'
import { createDownloads } from '#main/shell/system/downloads.ts'
import { overrideAddresses } from '#shared/addresses.ts'
import { LLAMACPP_IPC_CHANNELS as LLAMACPP } from '#shared/channels/llamaCpp.ts'
import { MODEL_HUB_IPC_CHANNELS as HUB } from '#shared/channels/modelHub.ts'
import { startModelHub } from '#test/world/modelHub.ts'

const log = { info: () => {}, warn: () => {}, error: () => {}, debug: () => {} }
const large = randomBytes(3_000_000)
let folder: string

beforeEach(() => {
  folder = mkdtempSync(join(homedir(), 'models-'))
})

const listModels = async () => (await findModelFiles(folder, log)).models.sort((one, other) => one.id < other.id ? -1 : 1)
const findModel = async (name: string) => (await listModels()).find(({ id }) => id.endsWith(name))!

async function open(others: { localai?: DestinationOf } = {}) {
  const hub = await startModelHub({ repositories: {
    'acme/tiny': { 'm-Q4.gguf': large, 'm-Q8.gguf': 'eight', 'sub/big-00001-of-00002.gguf': 'one', 'sub/big-00002-of-00002.gguf': 'two', 'mmproj-q8.gguf': 'p8', 'mmproj-F16.gguf': 'p16' },
  } })
  overrideAddresses({ modelHub: hub.address })
  onTestFinished(hub.stop)
  const engine = {
    modelsFolder: () => folder,
    openModelsFolder: async () => folder,
    listModels,
    readChatTemplate: async () => 'from the header',
    forgetModel: vi.fn(),
    updateModelConfigs: vi.fn(async () => {}),
    refreshModels: vi.fn(async () => {}),
    startIfStopped: vi.fn(async () => {}),
  } satisfies ModelsEngine
  const events: [string, any][] = []
  const notifyToWindow = (channel: string, payload: unknown) => void events.push([channel, payload])
  const downloader = createHFCacheDownloader({ userDataPath: homedir(), log })
  const { handlers, downloads } = createModelsHandlers({ engine, downloader, downloadFile: createDownloads({ log }), notifyToWindow, log })
  const jobs = createModelHubJobs({ downloader, destinations: { llamacpp: downloads.destination, ...others }, notifyToWindow, log })
  const records = () => events.filter(([channel]) => channel === HUB.ON_DOWNLOAD_PROGRESS).map(([, record]) => record as ModelHubDownloadProgress)
  return {
    hub,
    engine,
    downloader,
    handlers,
    jobs,
    records,
    download: (modelId: string, projector?: string) => handlers[LLAMACPP.DOWNLOAD_MODEL]({ modelId, projector }),
    install: (modelUrl: string) => jobs[HUB.DOWNLOAD_MODEL]({ modelId: modelUrl, modelUrl, engine: 'llamacpp' }),
    until: (phase: string) => vi.waitFor(() => expect(events.at(-1)?.[1].progress?.phase ?? events.at(-1)?.[1].phase).toBe(phase)),
  }
}
const names = async () => (await listModels()).map(({ id }) => id.split('/').at(-1))
function put(path: string, content: string) {
  mkdirSync(dirname(join(folder, path)), { recursive: true })
  writeFileSync(join(folder, path), content)
  return join(folder, path)
}

describe('a downloaded model', () => {
  it.each(['download', 'install'] as const)('is the one that was asked for, and the engine offers it (%s)', async (way) => {
    const { engine, ...ways } = await open()
    await ways.download('acme/tiny/m-Q4.gguf')
    expect(await ways[way]('acme/tiny/m-Q8.gguf')).toMatchObject({ status: 200 })
    expect(engine.updateModelConfigs).toHaveBeenLastCalledWith({ modelFile: expect.stringMatching(/m-Q8\.gguf$/) })
    expect(engine.startIfStopped).toHaveBeenCalledTimes(2)
  })

  it('comes with all its parts, and what lets it see pictures lies beside it', async () => {
    const { download } = await open()
    await download('acme/tiny/sub/big-00001-of-00002.gguf')
    expect(readdirSync(dirname((await findModel('00002.gguf')).path)).sort()).toEqual(['big-00001-of-00002.gguf', 'big-00002-of-00002.gguf', 'mmproj-F16.gguf'])
  })

  it('is there once all of it has come', async () => {
    const { hub, download, downloader, until } = await open()
    hub.repositories['acme/parts'] = { 'm-00001-of-00002.gguf': 'one', 'm-00002-of-00002.gguf': large }
    hub.line.bytesPerSecond = 5_000_000
    const done = download('acme/parts/m-00001-of-00002.gguf')
    await until('downloading')
    await vi.waitUntil(() => hub.requests.at(-1)!.path.endsWith('m-00002-of-00002.gguf'))
    await downloader.stop()
    expect([(await done).status, await names()]).toEqual([503, []])
    await download('acme/parts/m-00001-of-00002.gguf')
    expect(await names()).toEqual(['m-00001-of-00002.gguf'])
  })

  it('leaves nothing when the next run of the program is told that nobody wants it any more', async () => {
    const { hub, download, downloader, until } = await open()
    await download('acme/tiny/m-Q8.gguf')
    const blobs = () => readdirSync(join(folder, 'hub/models--acme--tiny/blobs')).length
    const others = blobs()
    hub.line.bytesPerSecond = 5_000_000
    const done = download('acme/tiny/m-Q4.gguf')
    await until('downloading')
    await downloader.stop()
    await done
    expect(blobs()).toBeGreaterThan(others)
    const { handlers } = await open()
    handlers[LLAMACPP.CANCEL_MODEL_DOWNLOAD]({ modelId: 'acme/tiny/m-Q4.gguf' })
    await vi.waitFor(() => expect(blobs()).toBe(others))
    expect(await names()).toEqual(['m-Q8.gguf'])
  })

  it('is called cancelled only when the user did it, and can be had again at once', async () => {
    const { hub, handlers, download, until } = await open()
    hub.line.cutAt = 1000
    expect(await download('acme/tiny/m-Q4.gguf')).toMatchObject({ status: 500, message: expect.stringContaining('cannot be reached') })
    hub.line.bytesPerSecond = 5_000_000
    const first = download('acme/tiny/m-Q4.gguf')
    await until('downloading')
    expect(handlers[LLAMACPP.CANCEL_MODEL_DOWNLOAD]({ modelId: 'acme/tiny/m-Q8.gguf' })).toMatchObject({ message: 'Cancel registered' })
    expect(handlers[LLAMACPP.CANCEL_MODEL_DOWNLOAD]({ modelId: 'acme/tiny/m-Q4.gguf' })).toMatchObject({ message: 'Download cancelled' })
    delete hub.line.bytesPerSecond
    const second = download('acme/tiny/m-Q4.gguf')
    expect(await first).toEqual({ status: 200, message: 'Download cancelled successfully' })
    expect(await second).toMatchObject({ status: 200, message: 'Model downloaded successfully' })
  })
})

describe('a job of the hub', () => {
  it('tells how it goes on, pauses, and ends', async () => {
    const { hub, jobs, install, records, until } = await open()
    hub.line.bytesPerSecond = 5_000_000
    const done = install('acme/tiny/m-Q4.gguf')
    await until('downloading')
    expect(jobs[HUB.PAUSE_DOWNLOAD]({ jobId: 'acme/tiny/m-Q4.gguf' })).toMatchObject({ status: 200 })
    await until('paused')
    // After a reload of the page, the user presses "Install" again.
    expect(await install('acme/tiny/m-Q4.gguf')).toEqual(await done)
    const phases = records().map(({ phase }) => phase).filter((phase, index, all) => phase !== all[index - 1])
    expect(phases).toEqual(['preparing', 'downloading', 'pausing', 'paused', 'downloading', 'verifying', 'activating', 'done'])
    expect(records().at(-1)).toMatchObject({ overallPercent: 100, bytesDownloaded: 3_000_003, cancellable: false, installTarget: 'local' })
    expect(jobs[HUB.CANCEL_DOWNLOAD]({ modelId: 'acme/tiny/m-Q4.gguf' })).toMatchObject({ status: 404 })
  })

  it('can be cancelled by the model, keeps its numbers then, and begins anew', async () => {
    const { hub, jobs, records, until } = await open()
    hub.line.bytesPerSecond = 5_000_000
    const done = jobs[HUB.DOWNLOAD_MODEL]({ jobId: 'j', modelId: 'm', modelUrl: 'acme/tiny/m-Q4.gguf', engine: 'llamacpp' })
    await until('downloading')
    expect(jobs[HUB.CANCEL_DOWNLOAD]({ modelId: 'm' })).toMatchObject({ data: { jobId: 'j' } })
    delete hub.line.bytesPerSecond
    const next = jobs[HUB.DOWNLOAD_MODEL]({ jobId: 'j', modelId: 'm', modelUrl: 'acme/tiny/m-Q4.gguf', engine: 'llamacpp' })
    expect(await done).toMatchObject({ status: 200, message: 'Download cancelled successfully' })
    expect(records().findLast(({ phase }) => phase === 'cancelled')).toMatchObject({ bytesTotal: 3_000_003 })
    expect(await next).toMatchObject({ message: 'Model installed successfully' })
  })

  it('that is cancelled takes no file from another engine', async () => {
    const neverReady: DestinationOf = ({ signal }) => new Promise((_, reject) => signal.addEventListener('abort', () => reject(signal.reason)))
    const { hub, jobs, download, until } = await open({ localai: neverReady })
    hub.line.bytesPerSecond = 5_000_000
    const done = download('acme/tiny/m-Q4.gguf')
    await until('downloading')
    const other = jobs[HUB.DOWNLOAD_MODEL]({ modelId: 'm', modelUrl: 'acme/tiny/m-Q4.gguf', engine: 'localai' })
    expect(jobs[HUB.CANCEL_DOWNLOAD]({ modelId: 'm' })).toMatchObject({ status: 200 })
    expect(await other).toMatchObject({ message: 'Download cancelled successfully' })
    expect(await done).toMatchObject({ message: 'Model downloaded successfully' })
  })

  it.each([
    [{ source: 'ollama', engine: 'llamacpp' }, { status: 400, message: 'Ollama pulls are only supported by Local AI.' }],
    [{ source: 'ollama', engine: 'localai' }, { status: 500, message: 'Ollama service is not available.' }],
    [{ engine: 'mlx' }, { status: 500, message: 'MLX service is not available.' }],
    [{ engine: 'llamacpp' }, { status: 500, message: 'Model file none.gguf was not found in acme/tiny' }],
  ] as const)('for %o is refused', async (rest, expected) => {
    const { jobs } = await open()
    expect(await jobs[HUB.DOWNLOAD_MODEL]({ modelId: 'm', modelUrl: 'acme/tiny/none.gguf', ...rest })).toMatchObject(expected)
  })
})

it('tells a download that the program ends from one that has failed', async () => {
  const { hub, download, downloader, until } = await open()
  hub.line.bytesPerSecond = 5_000_000
  const done = download('acme/tiny/m-Q4.gguf')
  await until('downloading')
  await downloader.stop()
  expect((await done).status).toBe(503)
})

describe('removing a model', () => {
  it('takes what only it needed from the cache', async () => {
    const { hub, download, handlers, engine } = await open()
    hub.repositories['acme/tiny']!['copy.gguf'] = 'eight'
    for (const file of ['m-Q4', 'm-Q8', 'copy', 'sub/big-00001-of-00002'])
      await download(`acme/tiny/${file}.gguf`)
    const repository = join(folder, 'hub/models--acme--tiny')
    const remove = async (name: string) => handlers[LLAMACPP.REMOVE_MODEL]({ modelId: (await findModel(name)).id })
    const blobs = () => readdirSync(join(repository, 'blobs')).length
    expect(blobs()).toBe(5)
    writeFileSync(join(repository, 'blobs/half.incomplete'), 'ha')
    await remove('m-Q8.gguf')
    expect([blobs(), readFileSync((await findModel('copy.gguf')).path, 'utf8')]).toEqual([5, 'eight'])
    // Where symbolic links are not allowed, the model's file is a hard link.
    const { path } = await findModel('copy.gguf')
    const content = realpathSync(path)
    rmSync(path)
    linkSync(content, path)
    await remove('copy.gguf')
    await remove('big-00001-of-00002.gguf')
    expect([blobs(), await names()]).toEqual([2, ['m-Q4.gguf']])
    expect(engine.refreshModels).toHaveBeenCalledTimes(3)
    // The other engine's form of the model stays.
    const other = join(dirname((await findModel('m-Q4.gguf')).path), 'model.safetensors')
    writeFileSync(other, 'weights')
    await remove('m-Q4.gguf')
    expect(readdirSync(repository, { recursive: true }).filter(path => !String(path).startsWith('refs'))).toEqual(['snapshots', relative(repository, dirname(other)), relative(repository, other)])
    rmSync(other)
    await download('acme/tiny/m-Q8.gguf')
    await remove('m-Q8.gguf')
    expect(existsSync(repository)).toBe(false)
  })

  it('takes the empty folders of plain files, and never the models folder', async () => {
    const { handlers } = await open()
    put('org/repo/mmproj-f16.gguf', 'p')
    put('org/repo/m.gguf.jinja', 't')
    const path = put('org/repo/m.gguf', 'm')
    expect(await handlers[LLAMACPP.REMOVE_MODEL]({ modelId: relative(folder, path) })).toMatchObject({ status: 200 })
    expect(readdirSync(folder)).toEqual([])
  })

  it('can be tried again when it breaks off', async () => {
    const { handlers } = await open()
    const path = put('m-00001-of-00002.gguf', 'one')
    // A folder in the file's place cannot be deleted, like a file that another program holds.
    put('m-00002-of-00002.gguf/held', '')
    expect(await handlers[LLAMACPP.REMOVE_MODEL]({ modelId: relative(folder, path) })).toMatchObject({ status: 500 })
    expect(await names()).toEqual(['m-00001-of-00002.gguf'])
  })

  it('is refused while its repository is being downloaded', async () => {
    const { hub, download, handlers, until } = await open()
    await download('acme/tiny/m-Q8.gguf')
    hub.line.bytesPerSecond = 5_000_000
    const done = download('acme/tiny/m-Q4.gguf')
    await until('downloading')
    expect(await handlers[LLAMACPP.REMOVE_MODEL]({ modelId: (await findModel('m-Q8.gguf')).id })).toEqual({ status: 409, message: 'Download already in progress for acme/tiny' })
    await done
    expect(await names()).toEqual(['m-Q4.gguf', 'm-Q8.gguf'])
  })
})

describe('importing a file', () => {
  const elsewhere = (name: string, content: string) => {
    const path = join(mkdtempSync(join(homedir(), 'elsewhere-')), name)
    writeFileSync(path, content)
    return path
  }

  it('links to it, with its other parts, and replaces nothing', async () => {
    const { handlers } = await open()
    const bring = async (filePath: string) => (await handlers[LLAMACPP.IMPORT_LOCAL_FILE]({ filePath })).data?.outcome
    const first = elsewhere('big-00001-of-00002.gguf', 'GGUF one')
    expect(await handlers[LLAMACPP.IMPORT_LOCAL_FILE]({ filePath: first })).toMatchObject({ status: 500 })
    writeFileSync(join(dirname(first), 'big-00002-of-00002.gguf'), 'GGUF two')
    expect([await bring(first), await bring(first)]).toEqual(['imported', 'unchanged'])
    expect(lstatSync(join(folder, 'big-00002-of-00002.gguf')).isSymbolicLink()).toBe(true)

    put('m.gguf', 'mine')
    expect(await bring(elsewhere('m.gguf', 'GGUF other'))).toBe('completed')
    expect(readFileSync(join(folder, 'm.gguf'), 'utf8')).toBe('mine')
    symlinkSync('/nowhere/n.gguf', join(folder, 'n.gguf'))
    expect(await bring(elsewhere('n.gguf', 'GGUF moved'))).toBe('imported')
    for (const [name, message] of [['notes.txt', 'Only GGUF and GGML files of models can be imported'], ['notes.gguf', 'notes.gguf is no GGUF model']] as const)
      expect(await handlers[LLAMACPP.IMPORT_LOCAL_FILE]({ filePath: elsewhere(name, 'Notes') })).toMatchObject({ status: 500, message })
  })
})

describe('what belongs to a model', () => {
  it('is its template, which only models have', async () => {
    const { handlers } = await open()
    const modelPath = put('m.gguf', 'm')
    const read = async () => (await handlers[LLAMACPP.GET_MODEL_CHAT_TEMPLATE]({ modelPath })).data?.chatTemplate
    expect(await read()).toBe('from the header')
    await handlers[LLAMACPP.UPDATE_MODEL_CHAT_TEMPLATE]({ modelPath, chatTemplate: 'Grüße' })
    expect([await read(), readFileSync(`${modelPath}.jinja`, 'utf8')]).toEqual(['Grüße', 'Grüße'])
    await handlers[LLAMACPP.UPDATE_MODEL_CHAT_TEMPLATE]({ modelPath, chatTemplate: null })
    expect(await read()).toBe('from the header')

    for (const outside of [join(homedir(), 'x'), '../x', `${folder}/../x`, folder])
      expect(await handlers[LLAMACPP.UPDATE_MODEL_CHAT_TEMPLATE]({ modelPath: outside, chatTemplate: 'x' })).toMatchObject({ status: 404 })
  })

  it('is the file for pictures, fetched from where the model came from', async () => {
    const { hub, handlers, download } = await open()
    hub.repositories['acme/plain'] = { 'm.gguf': 'm' }
    await download('acme/plain/m.gguf')
    const request = { modelId: (await findModel('m.gguf')).id }
    expect(await handlers[LLAMACPP.DOWNLOAD_MMPROJ](request)).toMatchObject({ status: 404 })
    hub.repositories['acme/plain'] = { ...hub.repositories['acme/plain'], 'parts/mmproj-q8.gguf': 'p8', 'parts/mmproj-F16.gguf': 'p16' }
    expect(await handlers[LLAMACPP.CHECK_MMPROJ_AVAILABILITY](request)).toMatchObject({ data: { mmprojAvailableInRepo: true, mmprojFiles: ['parts/mmproj-q8.gguf', 'parts/mmproj-F16.gguf'] } })
    hub.line.isDamaged = true
    expect(await handlers[LLAMACPP.DOWNLOAD_MMPROJ](request)).toMatchObject({ status: 500, message: expect.stringContaining('damaged') })
    delete hub.line.isDamaged
    expect(await handlers[LLAMACPP.DOWNLOAD_MMPROJ](request)).toMatchObject({ status: 200 })
    expect(readFileSync((await findModel('m.gguf')).mmprojPath!, 'utf8')).toBe('p16')
    expect(await handlers[LLAMACPP.DOWNLOAD_MMPROJ](request)).toMatchObject({ message: 'mmproj already exists' })
    put('own.gguf', 'm')
    expect(await handlers[LLAMACPP.DOWNLOAD_MMPROJ]({ modelId: 'own.gguf' })).toMatchObject({ status: 400 })
  })
})
