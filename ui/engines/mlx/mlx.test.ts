/*
 * Tests the engine, provider and stores of MLX together, with the desktop process replaced by a
 * function that answers by channel. The tests steer it through shared variables: they change what
 * it reports, then refresh or call the code and look at the result. A test database and a new
 * Pinia are set up before each test, so providers and store state do not carry over.
 */
import type { IpcStatusResult } from '#shared/channels/statusResult.ts'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { MLX_IPC_CHANNELS as CHANNELS } from '#shared/channels/mlx.ts'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { addLanguageModelProviders, fetchLanguageModelProviders } from '#ui/models/records/languageModelProviders.ts'
import { listMLXModels, mlxEngine } from './mlxEngine.ts'
import { useMLXModelsStore } from './mlxModelsStore.ts'
import { ensureMLXProviderIfMissing } from './mlxProvider.ts'
import { useMLXServiceStore } from './mlxServiceStore.ts'

// A fixed workspace that always counts as current, so that providers can be stored without loading
// real workspaces.
vi.mock('#ui/data/workspaces/workspacesStore.ts', () => ({
  useWorkspacesStore: () => ({ activeWorkspace: { id: 'here' }, ensureLoaded: async () => {}, captureWorkspaceDbContext: () => ({ workspaceId: 'here' }), isWorkspaceDbContextCurrent: () => true }),
}))

/** Stands for the desktop process. */
let info: object
let files: string[]
/**
 * Each call with its channel and payload, in order, to check what was sent.
 */
let requests: [string, unknown][]
let imported: IpcStatusResult

// The order matters: the stubs and the active Pinia must be there before the service store is
// used, and its refresh reads `info`.
beforeEach(async () => {
  info = { isInstalled: true, port: 11445, modelsPath: '/models', serviceStatus: 'running' }
  files = []
  requests = []
  // Channels without a case of their own get `info`, so a refresh sees what a test has put there.
  const answer = async (channel: string, request?: unknown): Promise<IpcStatusResult> => {
    requests.push([channel, request])
    if (channel === CHANNELS.LIST_INSTALLED_MODELS)
      return { status: 200, data: { models: files.map(id => ({ id, name: id, path: id, metadata: { label: id, details: { fileSize: 1 } } })), modelIds: files } }
    return channel === CHANNELS.IMPORT_LOCAL_DIRECTORY ? imported : { status: 200, data: info }
  }
  vi.stubGlobal('localStorage', { getItem: () => null })
  vi.stubGlobal('desktopApi', { isMac: true, get: answer, sendAndReceive: answer, on: () => {}, off: () => {}, send: () => {} })
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
  await useMLXServiceStore().refresh()
})
afterEach(() => vi.unstubAllGlobals())

const providers = async () => (await fetchLanguageModelProviders()).unwrap()

describe('the provider of MLX', () => {
  // The two calls at once must leave a single provider. The one on another machine has the same
  // port but must not be taken for the local one, and after the port changes to 9000 the stored
  // address has to follow.
  it('comes once, and leads to where the server is now', async () => {
    const [elsewhere] = (await addLanguageModelProviders([{ providerId: 'mlxRemote', name: 'Big Mac', extras: { inferenceEndpoint: 'http://10.0.0.2:11445' } }])).unwrap()
    await Promise.all([ensureMLXProviderIfMissing(), ensureMLXProviderIfMissing()])
    info = { ...info, port: 9000 }
    await useMLXServiceStore().refresh()
    await ensureMLXProviderIfMissing()
    expect((await providers()).filter(({ id }) => id !== elsewhere!.id)).toMatchObject([{ providerId: 'mlx', extras: { inferenceEndpoint: 'http://127.0.0.1:9000' } }])
  })
})

// The first model gets its name and the use of tools from the catalogue. Looking up an installed
// model accepts a whole address and ignores case, but 'acme/Granny' does not match
// 'acme/Granny-8bit'.
it('names models as the catalogue does, and others by their repository', async () => {
  files = ['mlx-community/Qwen3-4B-4bit', 'acme/Granny-8bit']
  expect(await listMLXModels()).toMatchObject([{ id: files[0], name: 'Qwen3 4B', purpose: { tools: true } }, { id: files[1], name: 'Granny-8bit', purpose: { text: true, streaming: true } }])
  expect(['https://huggingface.co/MLX-community/qwen3-4b-4bit', 'acme/Granny'].map(mlxEngine.findInstalled)).toEqual([files[0], undefined])
})

// Status 400 is no error here but a success without a value, while 409 is passed on with its
// message.
it.each([
  [{ status: 400, message: 'No config.json' }, { isOk: true, value: undefined }],
  [{ status: 409, message: 'Download already in progress' }, { isErr: true, error: { message: 'Download already in progress' } }],
  [{ status: 200, data: { outcome: 'unchanged' } }, { isOk: true, value: { isNew: false } }],
])('an import that the desktop process answers with %j leads to %j', async (answer, expected) => {
  imported = answer
  expect(await useMLXModelsStore().importFolder('/home/me/Mine & yours')).toMatchObject(expected)
  // The id comes from the last folder of the path, in lower case: "Mine & yours" becomes
  // "mine-yours" under "local/".
  expect(requests.find(([channel]) => channel === CHANNELS.IMPORT_LOCAL_DIRECTORY)![1]).toEqual({ directoryPath: '/home/me/Mine & yours', modelId: 'local/mine-yours' })
})
