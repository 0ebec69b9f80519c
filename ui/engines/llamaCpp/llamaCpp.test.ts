/*
 * Runs the llama.cpp stores, the model sync, the setup and its toast together against a fake
 * desktop process. The `desktop` object answers requests by channel, records them, and sends
 * events through `desktop.tell`, which arrive only once a store listens. The tests then look at
 * what was requested, which jobs or toasts show, and which providers are in the test database.
 * Before each test the stubs, the database and Pinia are set up anew and the service info is
 * loaded, so that the server counts as running.
 */
import type { Toast } from '@nuxt/ui/composables'
import type { IpcStatusResult } from '#shared/channels/statusResult.ts'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { effectScope, nextTick, shallowRef } from 'vue'
import { LLAMACPP_IPC_CHANNELS as CHANNELS } from '#shared/channels/llamaCpp.ts'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { provideToasts, useAppToast } from '#ui/core/notices/toast.ts'
import { useSystemInfoStore } from '#ui/core/system/systemInfoStore.ts'
import { createLockRecord } from '#ui/data/lock/lockRecord.ts'
import { forgetWorkspaceLockState } from '#ui/data/lock/workspaceLockState.ts'
import { PASSPHRASE_META_KEY } from '#ui/data/settings/settingKeys.ts'
import { saveSettingValueByKey } from '#ui/data/settings/settingRows.ts'
import { saveLanguageModelConfig } from '#ui/models/records/languageModelConfigs.ts'
import { addLanguageModelProviders, fetchLanguageModelProviders } from '#ui/models/records/languageModelProviders.ts'
import { useInstallJobsStore } from '../jobs/installJobsStore.ts'
import { useSetupToast } from '../jobs/useSetupToast.ts'
import { llamaCppEngine } from '../llamaCppEngine.ts'
import { findModelServer } from '../modelServers.ts'
import { useBegunInstallsStore } from './begunInstallsStore.ts'
import { useLlamaCppModelsStore } from './llamaCppModelsStore.ts'
import { useLlamaCppServiceStore } from './llamaCppServiceStore.ts'
import { useLlamaCppSetupStore } from './llamaCppSetupStore.ts'
import { installedLabelOf, isFileOf } from './modelOrigin.ts'
import { regenerateModelConfigs } from './regenerateModelConfigs.ts'
import { syncLlamaCppModelsWithDatabase } from './syncLlamaCppModels.ts'

// The setup toast stays silent on the welcome page, so the route has to be another one.
vi.mock('vue-router', () => ({ useRoute: () => ({ path: '/' }) }))
vi.mock('#ui/data/workspaces/workspacesStore.ts', () => ({
  useWorkspacesStore: () => ({ activeWorkspace: { id: 'here' }, ensureLoaded: async () => {}, captureWorkspaceDbContext: () => ({ workspaceId: 'here' }), isWorkspaceDbContextCurrent: () => true }),
}))

/**
 * Port 11454 matters below: a provider counts as this machine's own only with this port and a
 * local host.
 */
const info = { modelsPath: '/models', port: 11454, serviceStatus: 'running', serviceVersion: 'b7204', parallelSequences: 2, captureServiceLogs: false, modelConfigs: { keepAliveTimeout: 10 } }
const file = (id: string) => ({ id, name: id, path: `/models/${id}`, metadata: { label: id.split('/').at(-1)!, details: {} } })

/** Stands for the desktop process. */
const desktop = {
  files: [] as string[],
  away: [] as string[],
  isFolderThere: true,
  embedding: [] as string[],
  answers: {} as Record<string, (request: never) => unknown>,
  requests: [] as [string, unknown][],
  listeners: new Map<string, (event: unknown, payload: unknown) => void>(),
  // Calls the listener registered last for the channel. Without one the event is silently lost, so
  // a store has to listen first.
  tell: (channel: string, payload: unknown) => desktop.listeners.get(channel)?.({}, payload),
  // The request is recorded before it is answered, so one that fails or hangs counts as asked too.
  // An answer set by the test goes before the defaults.
  async answer(channel: string, request?: unknown): Promise<IpcStatusResult> {
    desktop.requests.push([channel, request])
    if (desktop.answers[channel])
      return await desktop.answers[channel](request as never) as IpcStatusResult
    if (channel === CHANNELS.LIST_INSTALLED_MODELS)
      return { status: 200, data: { models: desktop.files.map(file), modelIds: desktop.files, awayIds: desktop.away, isFolderThere: desktop.isFolderThere } }
    // Each file reports a context size of 4096, which differs from the 2048 of saved models, so a
    // test can tell where a value came from.
    if (channel === CHANNELS.READ_GGUF_METADATA)
      return { status: 200, data: Object.fromEntries((request as { modelIds: string[] }).modelIds.map(id => [id, { maxContextSize: 4096, isEmbedding: desktop.embedding.includes(id) }])) }
    // Anything else, such as a service action or a cancel, succeeds unless a test says otherwise.
    return { status: 200, data: info }
  },
}

beforeEach(async () => {
  Object.assign(desktop, { files: [], away: [], isFolderThere: true, embedding: [], answers: {}, requests: [] })
  vi.stubGlobal('localStorage', { getItem: () => null })
  vi.stubGlobal('desktopApi', {
    get: desktop.answer,
    sendAndReceive: desktop.answer,
    // Nothing comes back from `send`, so it is only recorded; its outcome has to be told by an
    // event.
    send: (channel: string, request: unknown) => void desktop.requests.push([channel, request]),
    on: (channel: string, listener: () => void) => desktop.listeners.set(channel, listener),
    off: () => {},
  })
  // The order counts: stores belong to the active Pinia, and the refresh needs the stubbed
  // `desktopApi`. Its own request stays in the record, which is therefore not empty when a test
  // begins.
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
  await useLlamaCppServiceStore().refresh()
})
afterEach(() => vi.unstubAllGlobals())

const providers = async () => (await fetchLanguageModelProviders()).unwrap()
const requested = (channel: string) => desktop.requests.filter(([name]) => name === channel).map(([, request]) => request)
/**
 * These models carry a label and a size of the user's own, 'My kept' and 2048 for example, so that
 * an overwritten one is noticed.
 */
const provider = (inferenceEndpoint: string, ...ids: string[]) => ({ providerId: 'llamacpp', name: 'Mine', extras: { inferenceEndpoint }, models: ids.map(id => ({ id, label: `My ${id}`, purpose: { text: true }, maxContextSize: 2048 })) })

describe('the provider of this machine\'s server', () => {
  it('follows the model files, and servers elsewhere keep their own', async () => {
    // One has our port on another machine, the other has another port on this machine. Neither is
    // ours, so both must come through unchanged.
    const elsewhere = ['http://192.168.1.5:11454', 'http://localhost:8080'].map(address => provider(address, 'theirs'))
    // Host names do not depend on case, so this one is ours.
    await addLanguageModelProviders([...elsewhere, provider('http://LOCALHOST:11454', 'gone', 'kept')])
    desktop.files = ['new', 'kept', 'vectors']
    desktop.embedding = ['vectors']
    expect(await syncLlamaCppModelsWithDatabase()).toBe(true)
    const [first, second, ours] = await providers()
    expect([first, second]).toMatchObject(elsewhere)
    // 'gone' has no file and is dropped, 'kept' keeps the user's label and size, and the two new
    // files take their size from the metadata. Only 'vectors' is marked for embeddings.
    expect(ours!.models).toEqual([
      { id: 'kept', label: 'My kept', purpose: { text: true }, maxContextSize: 2048 },
      { id: 'new', label: 'new', purpose: { text: true, streaming: true }, maxContextSize: 4096 },
      { id: 'vectors', label: 'vectors', purpose: { embedding: true }, maxContextSize: 4096 },
    ])
    expect(await syncLlamaCppModelsWithDatabase()).toBe(false)

    // A folder that is not there differs from an empty one: no file is listed, yet no model may be
    // dropped.
    Object.assign(desktop, { files: [], isFolderThere: false })
    expect(await syncLlamaCppModelsWithDatabase()).toBe(false)
    // A file that is away keeps a model already listed but adds none. So 'kept' stays, 'unknown'
    // does not appear, and 'new' and 'vectors', which are neither there nor away, go.
    Object.assign(desktop, { isFolderThere: true, away: ['kept', 'unknown'] })
    await syncLlamaCppModelsWithDatabase()
    const kept = [{ id: 'kept', label: 'My kept', purpose: { text: true }, maxContextSize: 2048 }]
    expect((await providers())[2]!.models).toEqual(kept)

    // The user has chosen another folder, and moves the files there afterwards.
    for (const [files, models] of [[[], []], [['kept'], kept]]) {
      // With the folder there and nothing away, no files means no models. When 'kept' turns up
      // again, it has the user's label and 2048 instead of the file's 4096, so these outlive its
      // removal from the list.
      Object.assign(desktop, { files, away: [] })
      await syncLlamaCppModelsWithDatabase()
      expect((await providers())[2]!.models).toEqual(models)
    }
  })

  it('comes once the user does something with the engine, and only one of it', async () => {
    // A new provider needs both a model file and `mayAdd`. Here one is missing each time, first
    // the file and then the permission, so the list stays empty.
    await syncLlamaCppModelsWithDatabase({ mayAdd: true })
    desktop.files = ['a']
    await syncLlamaCppModelsWithDatabase()
    expect(await providers()).toEqual([])
    // Two runs at once must not both find the list empty and add a provider each.
    await Promise.all([syncLlamaCppModelsWithDatabase({ mayAdd: true }), syncLlamaCppModelsWithDatabase({ mayAdd: true })])
    expect(await providers()).toMatchObject([{ name: 'LLaMA.cpp', extras: { inferenceEndpoint: 'http://127.0.0.1:11454' }, models: [{ id: 'a' }] }])
  })

  it('is not doubled in a locked workspace, where nobody can read whose it is', async () => {
    await addLanguageModelProviders([provider('http://127.0.0.1:11454', 'a')])
    // The lock record has to be saved before the remembered state is forgotten, so that the next
    // look at it finds the lock.
    await saveSettingValueByKey(PASSPHRASE_META_KEY, JSON.stringify((await createLockRecord('secret', 1000)).meta))
    forgetWorkspaceLockState()
    desktop.files = ['b']
    // Neither `mayAdd` nor the new file 'b' leads to a change: the stored provider still lists
    // only 'a'.
    expect(await syncLlamaCppModelsWithDatabase({ mayAdd: true })).toBe(false)
    expect(await providers()).toMatchObject([{ models: [{ id: 'a' }] }])
  })
})

// A refusal arrives as an answer with status 409, a lost connection as a rejected promise. Both
// must end as an error that gives the reason.
it.each([
  ['refuses', () => ({ status: 409, message: 'Port 11454 is taken' }), 'Port 11454 is taken'],
  ['fails to answer', () => Promise.reject(new Error('The connection was lost')), 'The connection was lost'],
])('a start that the desktop process %s is no start', async (_, answer, problem) => {
  const server = useLlamaCppServiceStore()
  desktop.answers[CHANNELS.PERFORM_SERVICE_ACTION] = answer
  expect(await server.performServiceAction('start')).toMatchObject({ isErr: true })
  // `work` has to be empty again, or the start would seem to be still under way.
  expect([server.problem, server.work]).toEqual([problem, undefined])
})

it('shows what was asked for last, whatever is answered first', async () => {
  const server = useLlamaCppServiceStore()
  const slow = Promise.withResolvers()
  desktop.answers[CHANNELS.GET_LLAMACPP_INFO] = () => slow.promise
  const first = server.refresh()
  // Without its own answer the channel falls back to the default, so the second request is told
  // 'running' while the first still hangs.
  desktop.answers = {}
  await server.refresh()
  // This late 'stopped' belongs to the older request and must not replace the newer state.
  slow.resolve({ status: 200, data: { ...info, serviceStatus: 'stopped' } })
  await first
  expect(server.isRunning).toBe(true)
})

it('tells the server the context sizes that are saved or fit, and which models are for embeddings', async () => {
  // Without a provider there are no models to tell of, so no request goes out.
  await regenerateModelConfigs()
  expect(requested(CHANNELS.UPDATE_MODEL_CONFIGS)).toEqual([])

  const vectors = { id: 'vectors', label: 'V', purpose: { embedding: true } }
  const own = provider('http://127.0.0.1:11454', 'a', 'b')
  const [ours, theirs] = (await addLanguageModelProviders([{ ...own, models: [...own.models, vectors] }, provider('http://elsewhere:11454', 'b')])).unwrap()
  await saveLanguageModelConfig({ providerId: ours!.id, modelId: 'a', value: { modelParams: { numCtx: 12288 } } })
  // Both providers have a model 'b'. The 512 saved for the server elsewhere must not reach ours.
  await saveLanguageModelConfig({ providerId: theirs!.id, modelId: 'b', value: { modelParams: { numCtx: 512 } } })
  desktop.answers[CHANNELS.READ_GGUF_METADATA] = ({ modelIds }: { modelIds: string[] }) => ({ status: 200, data: Object.fromEntries(modelIds.map(id => [id, { maxContextSize: 40_960, bytesPerToken: 1000, fileSize: 1e9 }])) })
  // What fits depends on the memory, so a fixed machine without a GPU keeps the sizes below the
  // same wherever the test runs.
  useSystemInfoStore().systemInfo = { platform: 'linux', architecture: 'x64', totalMemory: 16 * 1024 ** 3, availableMemory: 0, gpuInfo: { hasGpu: false, gpus: [] } }
  await regenerateModelConfigs()
  // For 'a' the 24576 is twice the saved 12288, with `parallelSequences` at 2. 'b' has no saved
  // size on our server, so its 32768 is worked out from memory and stays below the file's 40960.
  expect(requested(CHANNELS.UPDATE_MODEL_CONFIGS)).toEqual([{ modelCtxSizes: { a: 24576, b: 32768, vectors: 8192 }, embeddingModelIds: ['vectors'] }])

  // A server that lacks a model looks for its file once more.
  const server = await findModelServer({ metadata: { providerId: 'llamacpp', extras: own.extras } })
  expect(await server!.untilSettled(new Error('Too many tokens'))).toBe(false)
  expect(await server!.untilSettled(new Error('model \'a\' not found'))).toBe(true)
  // One request came from the regeneration above, the other from the error about the missing
  // model. 'Too many tokens' is no reason to send the sizes again.
  expect(requested(CHANNELS.UPDATE_MODEL_CONFIGS)).toHaveLength(2)
})

// A reference can be an address, a repository or a path within one. An address names a single
// file, so q4 does not match q8, while a bare repository also matches q8, even if the case
// differs. In a plain folder the owner must still be part of the path, so 'Qwen/q4.gguf' matches
// and 'q4.gguf' does not.
it.each([
  ['https://huggingface.co/Qwen/Qwen3-GGUF/resolve/main/q4.gguf', 'hub/models--Qwen--Qwen3-GGUF/snapshots/1a2b/q4.gguf', true],
  ['https://huggingface.co/Qwen/Qwen3-GGUF/resolve/main/q4.gguf', 'hub/models--Qwen--Qwen3-GGUF/snapshots/1a2b/q8.gguf', false],
  ['https://huggingface.co/Qwen/Qwen3-GGUF/resolve/main/q4.gguf', 'hub/models--other--Qwen3-GGUF/snapshots/1a2b/q4.gguf', false],
  ['Qwen/Qwen3-GGUF', 'hub/models--qwen--qwen3-gguf/snapshots/1a2b/q8.gguf', true],
  ['Qwen/Qwen3-GGUF/q4.gguf', 'Qwen/q4.gguf', true],
  ['Qwen/Qwen3-GGUF/q4.gguf', 'q4.gguf', false],
])('%s names the file %s: %s', (reference, id, expected) => expect(isFileOf(reference, id)).toBe(expected))

// The first name loses its quantization and dashes. The second loses its subfolder and part
// number, and the third only its ending, so '#' and ':' stay.
it.each([
  ['hub/models--Qwen--Qwen3-4B-GGUF/snapshots/1a2b/Qwen3-4B-Q4_K_M.gguf', 'Qwen3 4B'],
  ['hub/models--o--r/snapshots/1a2b/big/Large-Q8_0-00001-of-00003.gguf', 'Large-Q8_0'],
  ['C# coder: v2.gguf', 'C# coder: v2'],
])('the installed file %s is called %s', (id, expected) => expect(installedLabelOf(id)).toBe(expected))

describe('a download', () => {
  // Jobs and remembered requests are keyed by `downloadUrl` here, not by `modelId`.
  const model = { modelId: 'o/r/q4.gguf', downloadUrl: 'https://hub/o/r/resolve/main/q4.gguf', label: 'Q4' }
  const progress = { phase: 'downloading', overallPercentage: 40, overallDownloadedBytes: 4, overallTotalBytes: 10 }
  const event = { modelId: model.modelId, downloadUrl: model.downloadUrl, progress }

  it('ends with the model among those of the chats', async () => {
    const jobs = useInstallJobsStore()
    desktop.answers[CHANNELS.DOWNLOAD_MODEL] = () => {
      // The file appears only with the answer, so the model is found only if the list is read
      // again after the download.
      desktop.files = ['hub/models--o--r/snapshots/1/q4.gguf']
      return { status: 200, data: { modelPath: '/x' } }
    }
    expect(await useLlamaCppModelsStore().installModel(model)).toMatchObject({ isOk: true })
    // The finished job can still be found because the store removes it only after 3000 ms.
    expect(jobs.find(model.downloadUrl)).toMatchObject({ phase: 'done', displayName: 'Q4' })
    expect(useLlamaCppModelsStore().findInstalled(model.downloadUrl)).toHaveLength(1)
    // There was no provider before, so a finished download is allowed to add one.
    expect(await providers()).toMatchObject([{ models: desktop.files.map(id => ({ id })) }])
  })

  // Neither answer has data. With status 200 this means cancelled, so the job is removed and
  // `find` gives undefined; with 500 the job stays and shows the message.
  it.each([
    ['cancelled', { status: 200, message: 'Download cancelled successfully' }, undefined],
    ['cut', { status: 500, message: 'The transfer was aborted' }, { phase: 'error', errorMessage: 'The transfer was aborted' }],
  ])('that was %s leaves its job as expected', async (_, answer, job) => {
    desktop.answers[CHANNELS.DOWNLOAD_MODEL] = () => answer
    await useLlamaCppModelsStore().installModel(model)
    expect(useInstallJobsStore().find(model.downloadUrl)).toEqual(job && expect.objectContaining(job))
  })

  it('that began before the page was loaded is joined, also when its answer was lost', async () => {
    const jobs = useInstallJobsStore()
    const answers = [Promise.withResolvers(), Promise.withResolvers()]
    let asked = 0
    // Each request takes the next promise, so the test decides when and how each one is answered.
    desktop.answers[CHANNELS.DOWNLOAD_MODEL] = () => answers[asked++]!.promise
    useLlamaCppModelsStore().listen()
    // The first event finds no job and requests the download again to join it. The second finds
    // that job and sets its 40 percent, so both together cause one request.
    desktop.tell(CHANNELS.ON_MODEL_DOWNLOAD_PROGRESS, event)
    desktop.tell(CHANNELS.ON_MODEL_DOWNLOAD_PROGRESS, event)
    expect(jobs.jobs).toMatchObject([{ jobId: model.downloadUrl, phase: 'downloading', overallPercent: 40 }])
    answers[0]!.reject(new Error('The connection was lost'))
    await vi.waitFor(() => expect(jobs.jobs).toMatchObject([{ phase: 'error' }]))
    // `update` turns down a job that has ended, so this event joins the download once more. The
    // event itself is not applied, which is why the new job is still 'preparing'.
    desktop.tell(CHANNELS.ON_MODEL_DOWNLOAD_PROGRESS, event)
    expect(jobs.jobs).toMatchObject([{ phase: 'preparing' }])
    // One request for each time it was joined. The label serves the job and is not sent.
    expect(requested(CHANNELS.DOWNLOAD_MODEL)).toEqual(Array.from({ length: 2 }, () => ({ modelId: model.modelId, downloadUrl: model.downloadUrl })))
  })

  // Resuming doubles as a question. Status 200 means that the download was paused, so it is joined
  // and paused again. With 409 and the file in place, a pause is tried to learn whether other
  // files are still coming; as that is refused too, the download has ended.
  it.each([
    ['was paused', 200, [], [CHANNELS.RESUME_MODEL_DOWNLOAD, CHANNELS.DOWNLOAD_MODEL, CHANNELS.PAUSE_MODEL_DOWNLOAD]],
    ['has ended', 409, ['hub/models--o--r/snapshots/1/q4.gguf'], [CHANNELS.RESUME_MODEL_DOWNLOAD, CHANNELS.PAUSE_MODEL_DOWNLOAD]],
  ])('that %s while no page was there is found by the next one', async (_, status, files, asked) => {
    // No event carries the projector, so finding it in the request proves that the remembered
    // request was used.
    const request = { ...model, projector: 'eyes.gguf' }
    useBegunInstallsStore().remember(model.downloadUrl, request)
    desktop.files = files
    desktop.answers[CHANNELS.RESUME_MODEL_DOWNLOAD] = () => ({ status })
    desktop.answers[CHANNELS.PAUSE_MODEL_DOWNLOAD] = () => ({ status })
    desktop.answers[CHANNELS.DOWNLOAD_MODEL] = () => new Promise(() => {})
    await useLlamaCppModelsStore().takeUpBegun()
    expect(desktop.requests.map(([channel]) => channel).filter(channel => /Download|downloadModel/.test(channel))).toEqual(asked)
    expect(requested(CHANNELS.DOWNLOAD_MODEL)).toEqual(status === 200 ? [{ modelId: model.modelId, downloadUrl: model.downloadUrl, projector: 'eyes.gguf' }] : [])
    // The paused download has brought no file and so no provider. The ended one gets its model
    // listed although no page saw it arrive.
    expect((await providers()).flatMap(({ models }) => models?.map(({ id }) => id))).toEqual(files)
  })

  it('that the end of the program has cut can go on, until the user closes it', async () => {
    useBegunInstallsStore().remember(model.downloadUrl, model)
    // An empty session storage marks a new window, where a download that can be neither resumed
    // nor found as a file counts as interrupted.
    sessionStorage.clear()
    for (const channel of [CHANNELS.RESUME_MODEL_DOWNLOAD, CHANNELS.PAUSE_MODEL_DOWNLOAD])
      desktop.answers[channel] = () => ({ status: 409 })
    desktop.answers[CHANNELS.DOWNLOAD_MODEL] = () => new Promise(() => {})
    // A fresh Pinia stands for a page load. Only the remembered requests are carried over by hand,
    // while session storage lasts, so the next page is not a new window.
    async function openPage() {
      const kept = useBegunInstallsStore().requests
      setActivePinia(createPinia())
      useBegunInstallsStore().requests = kept
      await useLlamaCppModelsStore().takeUpBegun()
      return useInstallJobsStore()
    }
    // The first page shows the failure and remembers it with the request. The second shows it
    // again from there, although it is no new window.
    await openPage()
    const jobs = await openPage()
    expect(jobs.jobs).toMatchObject([{ phase: 'error', displayName: 'Q4' }])
    jobs.retry(model.downloadUrl)
    expect(requested(CHANNELS.DOWNLOAD_MODEL)).toHaveLength(1)

    sessionStorage.clear()
    const later = await openPage()
    later.close(model.downloadUrl)
    // Closing removes the job at once, but the request is forgotten only after the cancel has been
    // answered, hence the wait.
    await vi.waitFor(() => expect(useBegunInstallsStore().requests).toEqual({}))
    expect(requested(CHANNELS.CANCEL_MODEL_DOWNLOAD)).toEqual([{ modelId: model.downloadUrl }])
  })

  it('keeps its repository from being removed', async () => {
    desktop.answers[CHANNELS.DOWNLOAD_MODEL] = () => new Promise(() => {})
    void useLlamaCppModelsStore().installModel(model)
    // q8 is another file than the one on its way, but the same repository is enough for a refusal,
    // and the desktop process is not even asked.
    expect(await useLlamaCppModelsStore().uninstallModel('hub/models--o--r/snapshots/1/q8.gguf')).toMatchObject({ error: { message: 'Download already in progress for o/r' } })
    expect(requested(CHANNELS.REMOVE_MODEL)).toEqual([])
  })
})

describe('the setup', () => {
  // Both stores have to listen before the setup starts, since the tests play its course by events.
  const begin = async (modelToPull?: string) => {
    const setup = useLlamaCppSetupStore()
    setup.listen()
    useLlamaCppModelsStore().listen()
    expect(await setup.startLlamaCppSetup({ modelToPull, skipSuccessToast: true })).toMatchObject({ isOk: true })
    return { setup, jobs: useInstallJobsStore() }
  }

  it('is one job with its first model, and a second one is refused', async () => {
    const { setup, jobs } = await begin('o/r/q4.gguf')
    expect(await setup.startLlamaCppSetup()).toMatchObject({ isErr: true })
    // Percentages are rounded, so 60.4 shows as 60.
    desktop.tell(CHANNELS.ON_INSTALLATION_PROGRESS, { progress: 60.4 })
    expect(jobs.jobs).toMatchObject([{ phase: 'settingUpService', overallPercent: 60 }])
    desktop.tell(CHANNELS.ON_INSTALL_COMPLETE, { status: 200 })
    // The setup fetches its first model itself. Its progress therefore goes to the job that is
    // already there, and the page must not request a download of its own.
    desktop.tell(CHANNELS.ON_MODEL_DOWNLOAD_PROGRESS, { modelId: 'o/r/q4.gguf', downloadUrl: 'o/r/q4.gguf', progress: { phase: 'downloading', overallPercentage: 5 } })
    expect(jobs.jobs).toMatchObject([{ phase: 'downloading', overallPercent: 5 }])
    desktop.tell(CHANNELS.ON_SETUP_COMPLETE, { status: 200 })
    await vi.waitFor(() => expect(jobs.jobs).toMatchObject([{ phase: 'done' }]))
    expect(requested(CHANNELS.DOWNLOAD_MODEL)).toEqual([])
  })

  it('says why it failed, and can begin anew', async () => {
    const { setup, jobs } = await begin()
    desktop.tell(CHANNELS.ON_INSTALL_COMPLETE, { status: 409, message: 'Port 11454 is taken' })
    desktop.tell(CHANNELS.ON_SETUP_COMPLETE, { status: 409, message: 'Port 11454 is taken' })
    await vi.waitFor(() => expect(jobs.jobs).toMatchObject([{ phase: 'error', errorMessage: 'Port 11454 is taken' }]))
    expect(useLlamaCppServiceStore().problem).toBe('Port 11454 is taken')
    // Without a model to pull the job is not named after one, so its id is read from the list. The
    // new attempt starts without a percent.
    jobs.retry(jobs.jobs[0]!.jobId)
    expect(setup.installation).toEqual({ isUpdate: false })
  })

  it.each([
    ['until its model comes', 'o/r/q4.gguf', ['LLaMA.cpp: Engine installation complete, model will begin downloading shortly']],
    ['until it has come, when no model follows', undefined, []],
  ])('is told on every page %s, and an update is not', async (_, modelToPull, lastWords) => {
    const toasts = shallowRef<Toast[]>([])
    provideToasts({ toasts, clear: () => toasts.value = [], remove: id => toasts.value = toasts.value.filter(toast => toast.id !== id) })
    const says = () => toasts.value.map(({ title, description }) => `${title}: ${description}`)
    // The watchers of `useSetupToast` need a scope that can be stopped, or they would outlive the
    // test.
    const page = effectScope()
    onTestFinished(() => page.stop())
    page.run(useSetupToast)
    const { setup } = await begin(modelToPull)
    await vi.waitFor(() => expect(says()).toEqual(['Setting up LLaMA.cpp: Preparing engine setup…']))
    desktop.tell(CHANNELS.ON_INSTALLATION_PROGRESS, { progress: 42.4 })
    await vi.waitFor(() => expect(says()).toEqual(['Setting up LLaMA.cpp: Installing engine… 42%']))
    desktop.tell(CHANNELS.ON_INSTALL_COMPLETE, { status: 200 })
    // A model that is still to come has a waiting job of its own, which brings the closing words.
    // Without one only the engine's own job is there, which does not count, so the toast just
    // goes.
    await vi.waitFor(() => expect(says()).toEqual(lastWords))
    desktop.tell(CHANNELS.ON_SETUP_COMPLETE, { status: 200 })
    await vi.waitFor(() => expect(setup.isBegun).toBe(false))
    // The closing words have a life of 5 seconds and could still be in the list.
    toasts.value = []
    setup.forceUpdateLlamaCppService()
    // Watchers have run by the next tick, so a toast for the update would show by now.
    await nextTick()
    expect(says()).toEqual([])
  })

  it('tells of a first model that did not come, wherever its user is', async () => {
    const addToast = vi.spyOn(useAppToast(), 'add')
    const { jobs } = await begin('o/r/q4.gguf')
    desktop.tell(CHANNELS.ON_INSTALL_COMPLETE, { status: 200 })
    desktop.tell(CHANNELS.ON_SETUP_COMPLETE, { status: 500, message: 'The model was not found' })
    await vi.waitFor(() => expect(jobs.jobs).toMatchObject([{ phase: 'error' }]))
    // The message names the model, 'q4' from o/r/q4.gguf, since the user may be far from the page
    // that shows the job.
    expect(addToast).toHaveBeenCalledWith(expect.objectContaining({ detail: 'Failed to install q4: The model was not found' }))
  })

  it('goes on when its first model is called off, and others come beside it', async () => {
    // No version stands for an engine that is not installed yet. The info has to be read again
    // because the setup of each test has already loaded one with a version.
    desktop.answers[CHANNELS.GET_LLAMACPP_INFO] = () => ({ status: 200, data: { ...info, serviceVersion: undefined } })
    desktop.answers[CHANNELS.DOWNLOAD_MODEL] = () => new Promise(() => {})
    await useLlamaCppServiceStore().refresh()
    const { setup, jobs } = await begin('o/r/q4.gguf')
    await jobs.cancel('o/r/q4.gguf')
    // Calling off the model removes its job, while the installation of the engine carries on.
    expect([jobs.jobs, setup.installation]).toEqual([[], { isUpdate: false }])
    void llamaCppEngine.install({ reference: 'o/r/q4.gguf', label: 'Again' })
    desktop.tell(CHANNELS.ON_INSTALL_COMPLETE, { status: 200 })
    // This 499 belongs to the model that was called off. The job begun since then for the same
    // reference must not be ended by it.
    desktop.tell(CHANNELS.ON_SETUP_COMPLETE, { status: 499, message: 'Download cancelled' })
    await vi.waitFor(() => expect(setup.isBegun).toBe(false))
    expect(setup.installation).toBeUndefined()
    expect(jobs.jobs).toMatchObject([{ displayName: 'Again', phase: 'preparing' }])
  })

  it('of a newer server that fails says why and leaves the old one running', async () => {
    const setup = useLlamaCppSetupStore()
    setup.listen()
    setup.forceUpdateLlamaCppService({ variant: 'vulkan' })
    expect(setup.installation).toEqual({ isUpdate: true })
    desktop.tell(CHANNELS.ON_FORCE_UPDATE_COMPLETE, { status: 500, message: 'GitHub takes no more requests' })
    const server = useLlamaCppServiceStore()
    await vi.waitFor(() => expect(server.problem).toBe('GitHub takes no more requests'))
    // The failed update clears `installation` but not the running state, so only `problem` tells
    // of it.
    expect([server.isRunning, setup.installation]).toEqual([true, undefined])
  })
})
