import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, it, vi } from 'vitest'
import { startChatWorld } from '#test/chatWorld.ts'
import { openKnowledge } from '#test/desktop/knowledgeClient.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { fetchKnowledgeStackById } from '../records/knowledgeStacks.ts'
import { removeStackItems } from '../store/itemActions.ts'
import { useKnowledgeStackV2Store } from '../store/knowledgeStacksStore.ts'

const embed = vi.hoisted(() => vi.fn())
vi.mock('../embedding/generateEmbeddings.ts', () => ({ generateEmbeddings: embed }))
vi.mock('#ui/core/desktop.ts', async original => ({ ...await original<object>(), isRunningAsApp: true, requireDesktopApi: () => globalThis.desktopApi }))

let desktop: ReturnType<typeof openKnowledge>
let folder: string

beforeEach(async () => {
  const world = await startChatWorld()
  desktop = openKnowledge()
  vi.stubGlobal('desktopApi', { sendAndReceive: desktop.call, send: () => {}, on: () => {}, off: () => {} })
  embed.mockReset().mockImplementation(async (texts: string[]) => texts.map(() => [1, 0]))
  folder = await mkdtemp(join(homedir(), 'sources-'))
  return async () => {
    vi.unstubAllGlobals()
    await world.stop()
    await rm(folder, { recursive: true, force: true })
  }
})

const pending = { processingStatus: 'pending' as const }
const note = (id: string, content: string) => ({ ...pending, id, type: 'note' as const, title: id, content })

async function makeStack(items: object) {
  const store = useKnowledgeStackV2Store()
  const { id } = (await store.createQuickKnowledgeStack({ title: 'Ferry' })).unwrap()
  await store.selectKnowledgeStack(id)
  ;(await store.saveKnowledgeStack({ ...store.currentForm!, ...items, composeSettings: { embeddingModel: { id: 'e', providerId: 'p' }, chunkSize: 40, chunkOverlapping: 0, chunkSizesToIgnore: 0 } })).unwrap()
  const workspaceSlug = useWorkspacesStore().activeWorkspace!.slug
  return {
    id,
    store,
    documents: async () => Object.fromEntries((await desktop.store('getKnowledgeStackDocuments', { knowledgeStackId: id, workspaceSlug })).map(({ documentMetadata, totalChunks }) => [documentMetadata.fileName ?? documentMetadata.noteTitle, totalChunks])),
    compose: async () => (await store.composeKnowledgeStackV2ById(id)).unwrap(),
  }
}

it('composes files, a folder and notes, and afterwards only what has changed', async () => {
  await writeFile(join(folder, 'times.txt'), 'The ferry leaves at nine every morning but Sunday.')
  await writeFile(join(folder, 'crew.md'), 'Ann and Bob, who know the ferry well.')
  await writeFile(join(folder, 'photo.png'), 'no text')
  const stack = await makeStack({ notes: [note('pier', 'The pier is wide enough for every ferry.')], folders: [{ ...pending, id: 'f', name: 'sources', path: folder }] })
  const first = await stack.compose()
  expect(first).toMatchObject({ status: 'completed', vectorInfo: { dimensions: 2, totalFiles: 3, embeddingModel: 'e' }, notes: [{ processingStatus: 'completed' }], folders: [{ processingStatus: 'completed' }] })
  expect(await stack.documents()).toEqual({ 'times.txt': 2, 'crew.md': 1, 'pier': 2 })

  await writeFile(join(folder, 'crew.md'), 'Ann, Bob and Cleo, who all know the ferry very well indeed, and the weather.')
  await rm(join(folder, 'times.txt'))
  await stack.store.markItemForReprocessing({ knowledgeStackId: stack.id, itemId: 'f', itemType: 'folders' })
  embed.mockClear()
  await stack.compose()
  expect(await stack.documents()).toEqual({ 'crew.md': 2, 'pier': 2 })
  expect(embed.mock.calls.flatMap(([texts]) => texts).join('')).not.toContain('pier')

  await removeStackItems(stack.id, 'folders', ['f'])
  expect(await stack.documents()).toEqual({ pier: 2 })
})

it('passes over what cannot be read and says why', async () => {
  const stack = await makeStack({ files: [{ ...pending, id: 'gone', name: 'gone.txt', path: join(folder, 'gone.txt') }], notes: [note('pier', 'The pier is wide enough for every ferry.')] })
  expect(await stack.compose()).toMatchObject({ status: 'completedWithErrors', files: [{ processingStatus: 'error', error: { message: expect.stringContaining('dynamic mode failed') } }], notes: [{ processingStatus: 'completed' }] })
})

it('pauses where it stands and goes on from there', async () => {
  const stack = await makeStack({ notes: ['one', 'two', 'three'].map(id => note(id, `Note ${id} tells of the ferry and its crew.`)) })
  embed.mockImplementation(async (texts: string[]) => {
    if (texts.join('').includes('two'))
      stack.store.pauseKnowledgeStackV2Compose(stack.id)
    return texts.map(() => [1, 0])
  })
  expect(await stack.compose()).toMatchObject({ status: 'paused', notes: [{ processingStatus: 'completed' }, { processingStatus: 'paused' }, { processingStatus: 'paused' }] })
  expect(await stack.documents()).toEqual({ one: 2 })
  embed.mockReset().mockImplementation(async (texts: string[]) => texts.map(() => [1, 0]))
  expect(await stack.compose()).toMatchObject({ status: 'completed' })
  expect(embed.mock.calls.flatMap(([texts]) => texts).join('')).not.toContain('Note one')
})

it('cuts smaller chunks for a model that finds them too long', async () => {
  const stack = await makeStack({ notes: [note('pier', 'word '.repeat(300))] })
  await stack.store.persistComposeSettings({ knowledgeStackId: stack.id, composeSettings: { embeddingModel: { id: 'e', providerId: 'p' }, chunkSize: 1000, chunkOverlapping: 0, chunkSizesToIgnore: 0 } })
  embed.mockImplementation(async (texts: string[]) => {
    if (texts.some(text => text.length > 500))
      throw new Error('This model\'s maximum context length is 128 tokens')
    return texts.map(() => [1, 0])
  })
  expect(await stack.compose()).toMatchObject({ status: 'completed' })
  expect(await stack.documents()).toEqual({ pier: 4 })
})

it('keeps what was finished when the program ends in the middle', async () => {
  const stack = await makeStack({ notes: [note('one', 'Note one tells of the ferry and its crew.')] })
  const { saveComposeProgress, updateKnowledgeStack } = await import('../records/knowledgeStacks.ts')
  await updateKnowledgeStack(stack.id, { status: 'processing' })
  await saveComposeProgress(stack.id, 'notes', [{ itemId: 'one', processingStatus: 'completed' }])
  await stack.store.load()
  expect(await fetchKnowledgeStackById(stack.id)).toMatchObject({ status: 'paused', notes: [{ processingStatus: 'completed' }] })
})
