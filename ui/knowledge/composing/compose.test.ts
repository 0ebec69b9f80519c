import type { FolderContentsNode } from '#shared/channels/knowledgeSources.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import { existsSync } from 'node:fs'
import { mkdir, mkdtemp, rename, rm, stat, utimes, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { sql } from 'drizzle-orm'
import { beforeEach, expect, it, vi } from 'vitest'
import { CLOSED_FOLDER } from '#shared/channels/knowledgeSources.ts'
import { startChatWorld } from '#test/chatWorld.ts'
import { openKnowledge } from '#test/desktop/knowledgeClient.ts'
import { describeGaps } from '#ui/context/attachments/describeGaps.ts'
import { UnreadableFile } from '#ui/context/reading/unreadableFile.ts'
import { runningJobs, stopAllJobs } from '#ui/core/background/jobs.ts'
import { Result } from '#ui/core/result.ts'
import { archiveConversationTexts } from '#ui/data/conversations/conversationTexts.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { DEFAULT_ORPHANAGE_FOLDER_ID } from '#ui/data/folders.ts'
import { useWorkspaceLockStore } from '#ui/data/lock/workspaceLockStore.ts'
import { countNotifications } from '#ui/data/notifications/notifications.ts'
import { schemaConversationTextProjects, schemaConversationTexts } from '#ui/data/schema/schema.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { cloneStack } from '../archives/cloneStack.ts'
import { UnusableModel } from '../embedding/unusableModel.ts'
import { composeStateOf } from '../page/composeState.ts'
import { shownStatus } from '../page/itemStatus.ts'
import { useStackActions } from '../page/useStackActions.ts'
import { defaultComposeSettings } from '../records/composeSettings.ts'
import { getKnowledgeStackIndexState, reasonForRebuild } from '../records/indexState.ts'
import { changeKnowledgeStack, fetchKnowledgeStackById, saveComposeProgress, updateKnowledgeStack } from '../records/knowledgeStacks.ts'
import { deleteKnowledgeStacksWithData } from '../records/stackFolders.ts'
import { setStackMark } from '../records/stackMarks.ts'
import { isAtRest, isStoppedByUser, withUsersPause } from '../records/usersPause.ts'
import { writeFolderManifest } from '../sources/folderFiles.ts'
import { removeStackItems, setItemIgnored, setItemLock, setItemWatchMode } from '../store/itemActions.ts'
import { useKnowledgeStackV2Store } from '../store/knowledgeStacksStore.ts'
import { useKnowledgeStackV2ProcessingStore } from '../store/processingStore.ts'
import { collectTexts } from './itemDocument.ts'
import { listProjectMembers } from './projectMembers.ts'
import { runKnowledgeStackCompose } from './runCompose.ts'

const embed = vi.hoisted(() => vi.fn())
vi.mock('../embedding/generateEmbeddings.ts', () => ({ generateEmbeddings: embed }))
/** What the worker finds in a document. */
const readPieces = vi.hoisted(() => vi.fn())
vi.mock('#ui/context/reading/streamFileContents.ts', () => ({ async* streamAttachmentFileContents() { yield { contentStream: readPieces() } } }))
const readWebpage = vi.hoisted(() => vi.fn())
vi.mock('#ui/webdata/reading/readWebpage.ts', () => ({ readWebpage }))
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
  await Result.orThrow(store.saveKnowledgeStack({ ...store.currentForm!, ...items, composeSettings: { embeddingModel: { id: 'e', providerId: 'p' }, chunkSize: 40, chunkOverlapping: 0, chunkSizesToIgnore: 0 } }))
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
  const crew = 'Ann and Bob, who all know the ferry well'
  await writeFile(join(folder, 'crew.md'), crew)
  await writeFile(join(folder, 'photo.png'), 'no text')
  const stack = await makeStack({ notes: [note('pier', 'The pier is wide enough for every ferry.')], folders: [{ ...pending, id: 'f', name: 'sources', path: folder }] })
  const first = await stack.compose()
  expect(first).toMatchObject({ status: 'completed', vectorInfo: { dimensions: 2, totalFiles: 3, embeddingModel: 'e' }, notes: [{ processingStatus: 'completed' }], folders: [{ processingStatus: 'completed' }] })
  expect(await stack.documents()).toEqual({ 'times.txt': 2, 'crew.md': 1, 'pier': 2 })

  await writeFile(join(folder, 'crew.md'), `${crew}, as does Cleo, and the weather.`)
  await rm(join(folder, 'times.txt'))
  await stack.store.markItemForReprocessing({ knowledgeStackId: stack.id, itemId: 'f', itemType: 'folders' })
  embed.mockClear()
  await stack.compose()
  expect(await stack.documents()).toEqual({ 'crew.md': 2, 'pier': 2 })
  expect(embed.mock.calls.flatMap(([texts]) => texts)).toEqual([', as does Cleo, and the weather.'])

  const search = () => desktop.store('search', { knowledgeStackId: stack.id, workspaceSlug: 'default', searchType: 'keyword', queryText: 'weather', matchCount: 5 })
  expect(await search()).toHaveLength(1)
  await setItemIgnored(stack.id, ['f'], 'folders', true)
  expect(await search()).toEqual([])

  await removeStackItems(stack.id, 'folders', ['f'])
  expect(await stack.documents()).toEqual({ pier: 2 })
})

it('finds words that a web page writes in parts', async () => {
  await writeFile(join(folder, 'lab.html'), '<p>')
  readPieces.mockReturnValueOnce([{ content: 'HbA<sub>1c</sub>, 10<sup>3</sup>' }])
  const stack = await makeStack({ files: [{ ...pending, id: 'lab', name: 'lab.html', path: join(folder, 'lab.html') }] })
  await stack.compose()
  const [hit] = await desktop.store('search', { knowledgeStackId: stack.id, workspaceSlug: 'default', searchType: 'keyword', queryText: 'HbA1c', matchCount: 5 })
  expect(hit!.chunkText).toBe('HbA1c, 10<sup>3</sup>')
})

it('passes over what cannot be read and says why', async () => {
  const stack = await makeStack({ files: [{ ...pending, id: 'gone', name: 'gone.txt', path: join(folder, 'gone.txt') }], notes: [note('pier', 'The pier is wide enough for every ferry.')] })
  expect(await stack.compose()).toMatchObject({ status: 'completedWithErrors', files: [{ processingStatus: 'error', error: { message: expect.stringContaining('dynamic mode failed') } }], notes: [{ processingStatus: 'completed' }] })
})

it.each([
  ['waits for the user after a stop in the list of jobs', () => runningJobs.value[0]!.cancel(), true],
  ['goes on by itself after the page had to go', stopAllJobs, false],
] as const)('%s', async (_, stop, isPaused) => {
  const stack = await makeStack({ notes: [note('pier', 'The pier is wide.'), note('crew', 'Ann and Bob.')] })
  embed.mockImplementation(async (texts: string[]) => {
    void stop()
    return texts.map(() => [1, 0])
  })
  const stopped = await stack.compose()
  expect(stopped.status).toBe('paused')
  expect(isStoppedByUser(stopped)).toBe(isPaused)
})

it('goes on with the model on this device while the workspace is locked', async () => {
  const stack = await makeStack({ notes: [note('pier', 'The pier is wide.')] })
  await Result.orThrow(stack.store.persistComposeSettings({ knowledgeStackId: stack.id, composeSettings: defaultComposeSettings }))
  vi.spyOn(useWorkspaceLockStore(), 'isWorkspaceLocked', 'get').mockReturnValue(true)
  expect(await stack.compose()).toMatchObject({ status: 'completed' })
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

it('tells how far a paused source has come until it is composed again', () => {
  const processing = useKnowledgeStackV2ProcessingStore()
  const ofStack = { knowledgeStackId: 's' }
  processing.updateItemStatus({ ...ofStack, itemId: 'docs', status: 'processing', current: 25, total: 300 })
  processing.pauseProcessing(ofStack)
  processing.clearItemsByKnowledgeStackId('s')
  expect([processing.getItemStatus('docs'), processing.pausedAt.get('docs')]).toEqual([undefined, expect.objectContaining({ current: 25, total: 300 })])
  processing.resetItemsForProcessing({ ...ofStack, itemIds: ['docs'] })
  expect(processing.pausedAt.has('docs')).toBe(false)
})

it('goes on also when the user changes their mind while it is still being paused', async () => {
  const stack = await makeStack({ notes: [note('pier', 'The pier is wide enough for every ferry.')] })
  const resumed = Promise.withResolvers<KnowledgeStackRow | undefined>()
  embed.mockImplementationOnce(async (texts: string[]) => {
    void stack.store.pauseKnowledgeStackV2Compose(stack.id)
    resumed.resolve(useStackActions().compose(stack.id))
    return texts.map(() => [1, 0])
  })
  expect(await stack.compose()).toMatchObject({ status: 'paused' })
  expect(await resumed.promise).toMatchObject({ status: 'completed' })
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

it('cuts a file that is too long for the model as a whole', async () => {
  const stack = await makeStack({ notes: [note('pier', 'word '.repeat(300)), note('crew', 'Ann and Bob')] })
  await stack.store.persistComposeSettings({ knowledgeStackId: stack.id, composeSettings: { embeddingModel: { id: 'e', providerId: 'p' }, chunkingMethod: 'file', chunkSize: 1000, chunkOverlapping: 0 } })
  embed.mockImplementation(async (texts: string[]) => {
    if (texts.some(text => text.length > 1000))
      throw new Error('The input is too long for the model')
    return texts.map(() => [1, 0])
  })
  expect(await stack.compose()).toMatchObject({ status: 'completed' })
  expect(await stack.documents()).toEqual({ pier: 2, crew: 1 })
})

it('reads again what has changed unnoticed when the user composes', async () => {
  const path = join(folder, 'times.txt')
  const below = join(folder, 'below')
  await mkdir(below)
  await writeFile(path, 'The ferry leaves at nine.')
  await writeFile(join(below, 'crew.txt'), 'Ann and Bob know the ferry.')
  const stack = await makeStack({ files: [{ ...pending, id: 'times', name: 'times.txt', path, loadMode: 'dynamic' }], folders: [{ ...pending, id: 'f', name: 'below', path: below, watchMode: 'manual' }] })
  await stack.compose()
  const composeByHand = async () => (await stack.store.composeKnowledgeStackV2({ id: stack.id, comparesSources: true })).unwrap()
  embed.mockClear()
  const state = composeStateOf(await composeByHand())
  expect(embed).not.toHaveBeenCalled()
  expect(state).toMatchObject({ phase: 'ready', mayBeStale: true })
  await writeFile(path, 'Now the ferry leaves at ten.')
  await writeFile(join(below, 'crew.txt'), 'Cleo knows the ferry, too.')
  expect(await composeByHand()).toMatchObject({ status: 'completed' })
  expect(embed.mock.calls.flatMap(([texts]) => texts).toSorted()).toEqual(['Cleo knows the ferry, too.', 'Now the ferry leaves at ten.'])
  await updateKnowledgeStack(stack.id, { files: [], folders: [{ id: 'f', processingStatus: 'completed', name: 'below', path: below, watchMode: 'watchCompose' }] })
  const following = (await fetchKnowledgeStackById(stack.id))!
  // Nobody watches the sources of a stack that has arrived from elsewhere, so its page offers to look at them.
  expect([following, { ...following, extras: withUsersPause(following.extras, { isAtRest: true }) }].map(row => composeStateOf(row).mayBeStale)).toEqual([false, true])
  // One file of the folder cannot be read.
  await updateKnowledgeStack(stack.id, { folders: [{ id: 'f', processingStatus: 'error', name: 'below', path: below, watchMode: 'manual' }] })
  expect(composeStateOf((await fetchKnowledgeStackById(stack.id))!)).toMatchObject({ phase: 'failed', mayBeStale: true })
})

it('reads a web page again that has changed, and goes on finding its old text while the site is away', async () => {
  const say = (content: string) => readWebpage.mockResolvedValue({ data: { title: 'Times', content } })
  say('The ferry leaves at nine.')
  const stack = await makeStack({ webLinks: [{ ...pending, id: 'times', title: '', url: 'https://ferry.example' }] })
  const lookForChanges = async () => (await stack.store.composeKnowledgeStackV2({ id: stack.id, comparesSources: true })).unwrap()
  const find = async () => (await desktop.store('search', { knowledgeStackId: stack.id, workspaceSlug: 'default', searchType: 'keyword', queryText: 'ferry', matchCount: 5 })).map(({ chunkText }) => chunkText)
  expect(composeStateOf(await stack.compose())).toMatchObject({ phase: 'ready', mayBeStale: true })
  say('The ferry leaves at ten.')
  await lookForChanges()
  expect(await find()).toEqual(['The ferry leaves at ten.'])

  readWebpage.mockRejectedValue(new Error('away'))
  const { awayItems } = useKnowledgeStackV2ProcessingStore()
  expect(await lookForChanges()).toMatchObject({ status: 'completed' })
  expect(awayItems.has('times')).toBe(true)
  await stack.store.markItemForReprocessing({ knowledgeStackId: stack.id, itemId: 'times', itemType: 'webLinks' })
  expect(await stack.compose()).toMatchObject({ webLinks: [{ processingStatus: 'error' }] })
  expect(await find()).toEqual(['The ferry leaves at ten.'])
  await stack.store.forceComposeKnowledgeStackV2({ id: stack.id })
  expect(await stack.compose()).toMatchObject({ webLinks: [{ processingStatus: 'completed' }] })
  expect(awayItems.has('times')).toBe(false)

  say('The ferry leaves at five.')
  await lookForChanges()
  expect(await find()).toEqual(['The ferry leaves at five.'])
})

it('sends no private keys, but all else that stands in their files', async () => {
  const key = '-----BEGIN OPENSSH PRIVATE KEY-----\nb3BlbnNzaC1rZXk\n-----END OPENSSH PRIVATE KEY-----'
  await writeFile(join(folder, 'key.txt'), key)
  await writeFile(join(folder, 'office.conf'), `remote ferry.example\n${key}\nverb 3`)
  const stack = await makeStack({ folders: [{ ...pending, id: 'f', name: 'sources', path: folder }] })
  expect(await stack.compose()).toMatchObject({ status: 'completed' })
  expect(embed.mock.calls.flatMap(([texts]) => texts)).toEqual(['remote ferry.example\n\nverb 3'])
})

it('keeps what it has of a subfolder that was closed, names it, and takes in the others', async () => {
  const closed = join(folder, 'closed')
  await mkdir(closed)
  await writeFile(join(closed, 'crew.txt'), 'Ann and Bob know the ferry.')
  const stack = await makeStack({ folders: [{ ...pending, id: 'f', name: 'sources', path: folder }] })
  await stack.compose()
  await writeFile(join(folder, 'times.txt'), 'The ferry leaves at nine.')
  // The tests may run as a user to whom every folder is open.
  const ask = desktop.call as (channel: string, ...values: unknown[]) => Promise<unknown>
  const close = (nodes: FolderContentsNode[]) => nodes.map(node => node.path === closed ? { name: node.name, path: closed, ignored: false, mimeType: CLOSED_FOLDER, mtimeMs: 0 } : node)
  vi.stubGlobal('desktopApi', { ...globalThis.desktopApi, async sendAndReceive(channel: string, ...values: unknown[]) {
    const answer = await ask(channel, ...values)
    return channel === 'knowledgeStackV2:getFolderContents' ? close(answer as FolderContentsNode[]) : answer
  } })
  for (let run = 0; run < 2; run++) {
    expect((await stack.store.composeKnowledgeStackV2({ id: stack.id, comparesSources: true })).unwrap()).toMatchObject({ folders: [{ error: { context: { failedFiles: [{ path: closed }] } } }] })
    expect(await stack.documents()).toEqual({ 'crew.txt': 1, 'times.txt': 1 })
  }
})

it('reads the scans of a folder again only when they change, and names them each time', async () => {
  await writeFile(join(folder, 'deed.pdf'), '%PDF')
  readPieces.mockReset().mockReturnValue([{ content: '\n', pageNumber: 1, totalPages: 1 }])
  const stack = await makeStack({ folders: [{ ...pending, id: 'f', name: 'sources', path: folder }] })
  for (const [name, reads] of [['times.txt', 1], ['crew.txt', 1], ['deed.pdf', 2]] as const) {
    await writeFile(join(folder, name), 'The ferry leaves at nine.')
    await stack.store.markItemForReprocessing({ knowledgeStackId: stack.id, itemId: 'f', itemType: 'folders' })
    expect(await stack.compose()).toMatchObject({ folders: [{ error: { context: { failedFiles: [{ name: 'deed.pdf', message: 'The file holds no text.' }] } } }] })
    expect(readPieces).toHaveBeenCalledTimes(reads)
  }
})

it('passes over what holds no text in a folder, but not over documents that cannot be read', async () => {
  for (const name of ['times.txt', 'letters.ttf', 'tickets.sqlite', 'backup'])
    await writeFile(join(folder, name), name === 'times.txt' ? 'The ferry leaves at nine.' : Uint8Array.of(83, 0, 1, 255))
  readPieces.mockImplementation(() => {
    throw new UnreadableFile('unknownFormat')
  })
  const stack = await makeStack({ folders: [{ ...pending, id: 'f', name: 'sources', path: folder }] })
  expect(await stack.compose()).toMatchObject({ status: 'completed' })
  await writeFile(join(folder, 'deed.pdf'), 'no PDF')
  await stack.store.markItemForReprocessing({ knowledgeStackId: stack.id, itemId: 'f', itemType: 'folders' })
  expect(await stack.compose()).toMatchObject({ status: 'completedWithErrors', folders: [{ error: { context: { failedFiles: [{ name: 'deed.pdf' }] } } }] })
})

it('keeps what was finished when the program ends in the middle', async () => {
  const notes = [note('one', 'Note one tells of the ferry and its crew.')]
  const stack = await makeStack({ notes })
  const { vectorInfo } = await stack.compose()
  const cutOff = async () => {
    await updateKnowledgeStack(stack.id, { status: 'processing', notes, vectorInfo: { ...vectorInfo!, totalChunks: 0 } })
    await saveComposeProgress(stack.id, 'notes', [{ itemId: 'one', processingStatus: 'completed' }])
  }
  embed.mockClear()
  // A broken run is found by the next start of the program, and also by the next run.
  for (const goOn of [stack.store.load, stack.compose]) {
    await cutOff()
    await goOn()
    expect(await fetchKnowledgeStackById(stack.id)).toMatchObject({ status: 'paused', notes: [{ processingStatus: 'completed' }], vectorInfo })
  }
  expect(embed).not.toHaveBeenCalled()
})

it('composes no changed file twice when the program was killed before the run had ended', async () => {
  const path = join(folder, 'times.txt')
  await writeFile(path, 'The ferry leaves at nine.')
  const stack = await makeStack({ files: [{ ...pending, id: 'times', name: 'times.txt', path, loadMode: 'dynamic' }] })
  const { files } = await stack.compose()
  const composeByHand = () => stack.store.composeKnowledgeStackV2({ id: stack.id, comparesSources: true })
  await writeFile(path, 'Now the ferry leaves at ten.')
  await composeByHand()
  await updateKnowledgeStack(stack.id, { status: 'processing', files: [{ ...files![0]!, ...pending }] })
  await saveComposeProgress(stack.id, 'files', [{ itemId: 'times', processingStatus: 'completed' }])
  embed.mockClear()
  await stack.store.load()
  await composeByHand()
  expect(embed).not.toHaveBeenCalled()
})

it('composes all sources of a clone that has nothing of what was composed', async () => {
  await writeFile(join(folder, 'times.txt'), 'The ferry leaves at nine.')
  const stack = await makeStack({ notes: [note('pier', 'The pier is wide.')], folders: [{ ...pending, id: 'f', name: 'sources', path: folder }] })
  await stack.compose()
  await setItemLock(stack.id, ['pier'], 'notes', 'lockedPermanent')
  await setItemWatchMode(stack.id, ['f'], 'folders', 'ignore')
  const { id } = (await cloneStack(stack.id, { title: 'Copy', withChunks: false })).unwrap()
  expect((await stack.store.composeKnowledgeStackV2ById(id)).unwrap()).toMatchObject({ vectorInfo: { totalFiles: 2 }, notes: [{ processingStatus: 'lockedPermanent' }], folders: [{ processingStatus: 'completed' }] })
  // The rest of the stack can be searched, though nothing will compose it again.
  expect(getKnowledgeStackIndexState((await removeStackItems(id, 'notes', (await fetchKnowledgeStackById(id))!.notes!.map(({ id }) => id))).unwrap())).toBe('ready')
})

it('lets the clone of an arrived stack rest like that one', async () => {
  const stack = await makeStack({ notes: [note('pier', 'The pier is wide.')] })
  await stack.compose()
  await changeKnowledgeStack(stack.id, ({ extras }) => ({ extras: withUsersPause(extras, { isAtRest: true }) }))
  expect(isAtRest((await cloneStack(stack.id, { title: 'Copy', withChunks: true })).unwrap())).toBe(true)
})

it('does not read the finished files of a folder again when the program was killed before it had noted them', async () => {
  const path = join(folder, 'times.txt')
  await writeFile(path, 'The ferry leaves at nine every morning but Sunday.')
  const stack = await makeStack({ folders: [{ ...pending, id: 'f', name: 'sources', path: folder }] })
  const place = { workspaceSlug: 'default', knowledgeStackId: stack.id, folderId: 'f' }
  const noteNothing = (begunAt: string) => writeFolderManifest(place, { folderPath: folder, begunAt, completed: {} })
  await stack.compose()
  const [finished] = await desktop.store('getKnowledgeStackDocuments', { knowledgeStackId: stack.id, workspaceSlug: 'default' })
  embed.mockClear()
  // The file gets other words of the same length and time, which only a new reading finds.
  const { mtimeMs } = await stat(path)
  await writeFile(path, 'The ferry leaves at five every morning but Sunday.')
  await utimes(path, new Date(), new Date(Math.floor(mtimeMs)))
  for (const [msLater, isReadAgain] of [[999, false], [1000, true]] as const) {
    await noteNothing(new Date(finished!.createdAt.getTime() + msLater).toISOString())
    await stack.store.markItemForReprocessing({ knowledgeStackId: stack.id, itemId: 'f', itemType: 'folders' })
    await stack.compose()
    expect(embed.mock.calls.length > 0).toBe(isReadAgain)
  }
  expect(await stack.documents()).toEqual({ 'times.txt': 2 })
})

it.each([
  ['refuses its key', Object.assign(new Error('Incorrect API key provided'), { statusCode: 401 })],
  ['is gone', new UnusableModel('Not there')],
  ['is unknown to its server', Object.assign(new Error('model: e'), { statusCode: 404 })],
  ['only chats', new Error('this model does not support embeddings')],
])('pauses, and goes on finding what it found before, while the model %s', async (_, failure) => {
  const stack = await makeStack({ notes: [note('pier', 'The pier is wide enough for every ferry.')] })
  await stack.compose()
  embed.mockRejectedValue(failure)
  await stack.store.forceComposeKnowledgeStackV2({ id: stack.id })
  expect(await stack.compose()).toMatchObject({ status: 'paused', notes: [{ processingStatus: 'error' }] })
  expect(await stack.documents()).toEqual({ pier: 2 })
})

it('goes on finding renamed files of a folder, though the model is away and they have the same size and time', async () => {
  for (const name of ['nine', 'five']) {
    await writeFile(join(folder, `${name}.txt`), `The ferry leaves at ${name} every morning but Sunday.`)
    await utimes(join(folder, `${name}.txt`), 1.7e9, 1.7e9)
  }
  const stack = await makeStack({ folders: [{ ...pending, id: 'f', name: 'sources', path: folder }] })
  await stack.compose()
  for (const [name, newName] of [['nine', 'a-nine'], ['five', 'b-five']])
    await rename(join(folder, `${name}.txt`), join(folder, `${newName}.txt`))
  await stack.store.markItemForReprocessing({ knowledgeStackId: stack.id, itemId: 'f', itemType: 'folders' })
  embed.mockRejectedValue(new Error('away'))
  await stack.compose()
  for (const queryText of ['nine', 'five'])
    expect(await desktop.store('search', { knowledgeStackId: stack.id, workspaceSlug: 'default', searchType: 'keyword', queryText, matchCount: 5 })).toHaveLength(1)
})

it('keeps the chunks of a long text until all of its new ones are there', async () => {
  const stack = await makeStack({ notes: [note('pier', 'The pier is wide enough for every ferry.')] })
  const { composeSettings, notes } = await stack.compose()
  await stack.store.persistComposeSettings({ knowledgeStackId: stack.id, composeSettings: { ...composeSettings, advanced: { chunkInsertBatchSize: 1 } } })
  await updateKnowledgeStack(stack.id, { notes: [{ ...notes![0]!, ...pending, content: 'It was made longer for the new ferry. '.repeat(5) }] })
  embed.mockResolvedValueOnce([[1, 0]]).mockRejectedValueOnce(new Error('The service is overloaded'))
  expect(await stack.compose()).toMatchObject({ notes: [{ processingStatus: 'error' }] })
  expect(await stack.documents()).toEqual({ pier: 2 })
  expect(await stack.compose()).toMatchObject({ notes: [{ processingStatus: 'completed' }] })
  expect(await stack.documents()).toEqual({ pier: 6 })
})

it('stops before it has tried everything when the model gives vectors of another length', async () => {
  const stack = await makeStack({ notes: ['one', 'two', 'three'].map(id => note(id, `Note ${id} tells of the ferry.`)) })
  embed.mockImplementation(async (texts: string[]) => texts.map(text => text.includes('one') ? [1, 0] : [1, 0, 0]))
  const paused = await stack.compose()
  expect(paused).toMatchObject({ status: 'paused', notes: [{ processingStatus: 'completed' }, { processingStatus: 'error' }, { processingStatus: 'paused' }] })
  expect(reasonForRebuild(paused)).toBe('otherVectors')
  embed.mockImplementation(async (texts: string[]) => texts.map(() => [1, 0, 0]))
  expect(await stack.compose()).toMatchObject({ status: 'completed', vectorInfo: { dimensions: 3, totalFiles: 3 } })
})

it('reads everything again when the index was lost', async () => {
  const stack = await makeStack({ notes: ['one', 'two'].map(id => note(id, `Note ${id} tells of the ferry.`)) })
  await stack.compose()
  await desktop.store('deleteDatabase', { knowledgeStackId: stack.id, workspaceSlug: 'default' })
  await stack.store.markItemForReprocessing({ knowledgeStackId: stack.id, itemId: 'two', itemType: 'notes' })
  await stack.compose()
  expect(await stack.documents()).toEqual({ one: 1, two: 1 })
})

it.each([
  ['a lost index', { extras: { ks2: {}, hasProtectedContent: true, embeddingIndexNeedsRebuild: true } }, 'came without its sources'],
  ['another model', { extras: { ks2: {}, hasProtectedContent: true }, vectorInfo: { source: 'sqlite-vec', path: '', embeddingModel: 'first' } }, 'Keep its original embedding model'],
])('says why an imported stack with %s stays as it is', async (_, changes, reason) => {
  const stack = await makeStack({ notes: [{ ...note('pier', 'The pier is wide.'), processingStatus: 'lockedPermanent' }] })
  await updateKnowledgeStack(stack.id, changes)
  await expect(stack.compose()).rejects.toThrow(reason)
})

it('goes on showing all stacks while they cannot be read, and notes that', async () => {
  const { id, store } = await makeStack({})
  await getWorkspaceDb().run(sql`ALTER TABLE knowledgeStacks RENAME TO away`)
  await store.load()
  expect([[...store.knowledgeStacksById.keys()], store.selectedKnowledgeStackId]).toEqual([[id], id])
  await expect.poll(() => countNotifications({ search: 'could not be loaded' })).toBe(1)
})

it('reads the statuses of other versions', async () => {
  const { id } = await makeStack({})
  const notes = [{ id: 'half', processingStatus: 'completedWithErrors' }, { id: 'odd', processingStatus: 'constructor' }, { id: 'known', processingStatus: 'paused' }, { id: 'none' }, null]
  await updateKnowledgeStack(id, { notes: notes as never })
  expect((await fetchKnowledgeStackById(id))?.notes).toEqual([{ id: 'half', processingStatus: 'error' }, { id: 'odd', processingStatus: 'pending' }, ...notes.slice(2)])
})

it('leaves what the user does with the sources meanwhile as it is', async () => {
  const stack = await makeStack({ notes: ['marked', 'ignored', 'kept', 'removed'].map(id => note(id, `Note ${id} tells of the ferry.`)) })
  embed.mockImplementation(async (texts: string[]) => {
    if (texts.join('').includes('ignored'))
      await setItemIgnored(stack.id, ['ignored'], 'notes', true)
    if (texts.join('').includes('kept')) {
      await removeStackItems(stack.id, 'notes', ['removed'])
      await stack.store.markItemForReprocessing({ knowledgeStackId: stack.id, itemId: 'marked', itemType: 'notes' })
    }
    return texts.map(() => [1, 0])
  })
  const { notes } = await stack.compose()
  expect(notes?.map(({ id, processingStatus }) => [id, processingStatus])).toEqual([['marked', 'needsReprocessing'], ['ignored', 'completed'], ['kept', 'completed']])
  expect(Object.keys(await stack.documents())).toEqual(['ignored', 'kept', 'marked'])
  const found = await desktop.store('search', { knowledgeStackId: stack.id, workspaceSlug: 'default', searchType: 'keyword', queryText: 'ferry', matchCount: 5 })
  expect(found).toHaveLength(2)
})

it('leaves nothing of a stack that is deleted while it is composed', async () => {
  const stack = await makeStack({ notes: ['one', 'two'].map(id => note(id, `Note ${id} tells of the ferry.`)) })
  const isAsked = Promise.withResolvers<void>()
  const answer = Promise.withResolvers<void>()
  embed.mockImplementation(async (texts: string[]) => {
    isAsked.resolve()
    await answer.promise
    return texts.map(() => [1, 0])
  })
  const composed = stack.store.composeKnowledgeStackV2ById(stack.id)
  await isAsked.promise
  const deleted = stack.store.deleteKnowledgeStacks([stack.id])
  answer.resolve()
  expect((await deleted).unwrap()).toEqual([stack.id])
  expect((await composed).unwrap()).toMatchObject({ status: 'aborted' })
  await expect(desktop.store('getChunkCountForItemId', { knowledgeStackId: stack.id, workspaceSlug: 'default', itemId: 'one' })).rejects.toThrow('Vector dimensions are required')
})

it('keeps the old index until the new model has answered', async () => {
  const stack = await makeStack({ notes: [note('pier', 'The pier is wide enough for every ferry.')] })
  const { composeSettings } = await stack.compose()
  const choose = (id: string) => stack.store.persistComposeSettings({ knowledgeStackId: stack.id, composeSettings: { ...composeSettings, embeddingModel: { id, providerId: 'p' } } })
  await choose('other')
  embed.mockRejectedValueOnce(new Error('Incorrect API key provided'))
  await expect(stack.compose()).rejects.toThrow('Incorrect API key')
  expect(await stack.documents()).toEqual({ pier: 2 })
  await choose('e')
  expect(composeStateOf((await fetchKnowledgeStackById(stack.id))!).phase).toBe('ready')

  await choose('other')
  embed.mockImplementation(async (texts: string[]) => texts.map(() => [1, 0, 0])).mockImplementationOnce(async () => {
    await setStackMark(stack.id, 'pinnedAt', true)
    return [[1, 0, 0]]
  })
  expect(await stack.compose()).toMatchObject({ status: 'completed', vectorInfo: { embeddingModel: 'other', dimensions: 3, totalFiles: 1 }, extras: { ks2: { pinnedAt: expect.any(String) } } })
})

it('finds the vectors of a model again with another provider, once theirs is gone', async () => {
  const stack = await makeStack({ notes: [note('pier', 'The pier is wide.')] })
  const { composeSettings } = await stack.compose()
  const choose = async (providerId: string) => reasonForRebuild((await stack.store.persistComposeSettings({ knowledgeStackId: stack.id, composeSettings: { ...composeSettings, embeddingModel: { id: 'e', providerId } } })).unwrap())
  const known = useLanguageModelsRegistryStore().savedLanguageModelsProviders[0]!.id
  expect(await choose(known)).toBeUndefined()
  // The known provider is still there, and another one may give a different model the same name.
  expect(await choose('other')).toBe('otherModel')
})

it('keeps what it found in a folder that is empty all at once, as the place of a disk that is away', async () => {
  await writeFile(join(folder, 'times.txt'), 'The ferry leaves at nine every morning but Sunday.')
  const stack = await makeStack({ folders: [{ ...pending, id: 'f', name: 'sources', path: folder }] })
  await stack.compose()
  await rm(join(folder, 'times.txt'))
  await stack.store.markItemForReprocessing({ knowledgeStackId: stack.id, itemId: 'f', itemType: 'folders' })
  expect(await stack.compose()).toMatchObject({ folders: [{ processingStatus: 'error', error: { message: 'The folder is empty' } }] })
  expect(await stack.documents()).toEqual({ 'times.txt': 2 })
})

it.each([
  ['a scan', 'deed.pdf', [1, 2].map(pageNumber => ({ content: '\n', pageNumber, totalPages: 2 }))],
  ['an archive of pictures', 'photos.zip', ['a.png', 'b.png'].map(filePath => ({ content: `File: ${filePath}\n`, filePath }))],
])('says that %s holds no text, at every try, and forgets what stood there before', async (_, name, pieces) => {
  const path = join(folder, name)
  await writeFile(path, 'PK')
  readPieces.mockReturnValue(pieces)
  const stack = await makeStack({ files: [{ ...pending, id: 'deed', name, path }], notes: [note('pier', 'The pier is wide enough for every ferry.')] })
  for (let run = 0; run < 2; run++)
    expect(await stack.compose()).toMatchObject({ status: 'completedWithErrors', files: [{ processingStatus: 'error', error: { message: 'The file holds no text.' } }] })
  expect(await stack.documents()).toEqual({ pier: 2 })
})

it('tells of an archive in a folder that none of its files can be read, but not when they need no text', async () => {
  await writeFile(join(folder, 'all.bundle'), 'PK')
  const named = { content: 'File: b.zip\n', filePath: 'b.zip' }
  readPieces.mockReturnValueOnce([named, { ...named, content: '', isUnreadable: true }]).mockReturnValueOnce([named])
  const stack = await makeStack({ folders: [{ ...pending, id: 'f', name: 'sources', path: folder }] })
  expect(await stack.compose()).toMatchObject({ folders: [{ processingStatus: 'error', error: { context: { failedFiles: [{ name: 'all.bundle', message: 'None of the files in it can be read.' }] } } }] })
  expect(await stack.compose()).toMatchObject({ folders: [{ processingStatus: 'completed' }] })
})

it('notes what search will not find of a file that is composed, also in a folder, until the file is mended', async () => {
  const path = join(folder, 'deed.pdf')
  await writeFile(path, '%PDF')
  const pages = ['The ferry leaves at nine.', '\n', '\n'].map((content, index) => ({ content, pageNumber: index + 1, totalPages: 3 }))
  readPieces.mockReturnValue([...pages, { content: '', filePath: 'a.pages', isUnreadable: true }])
  const stack = await makeStack({ files: [{ ...pending, id: 'deed', name: 'deed.pdf', path }], folders: [{ ...pending, id: 'f', name: 'sources', path: folder }], notes: [note('pier', 'The pier is wide.')] })
  const gaps = { pages: 2, files: 1 }
  const composed = await stack.compose()
  expect(composed).toMatchObject({ status: 'completed', files: [{ processingStatus: 'completed', gaps }], folders: [{ processingStatus: 'completed', gaps }] })
  expect([composed.files![0]!.gaps, composed.folders![0]!.gaps].map(found => describeGaps(found))).toEqual(['Some pages hold no text: 2 · Some files could not be read: 1', 'Some pages hold no text: 2 · Some files could not be read: 1 (deed.pdf)'])
  expect(composed.notes![0]).not.toHaveProperty('gaps')

  readPieces.mockReturnValue(pages.slice(0, 1))
  await stack.store.markItemForReprocessing({ knowledgeStackId: stack.id, itemId: 'deed', itemType: 'files' })
  const mended = await stack.compose()
  expect(mended.files![0]).not.toHaveProperty('gaps')
  expect(mended.folders).toMatchObject([{ gaps }])
})

it('goes on with a PDF where it had failed, and still knows the pages without a text before', async () => {
  const path = join(folder, 'deed.pdf')
  await writeFile(path, '%PDF')
  const pages = ['The ferry leaves at nine.', '\n', 'The pier is wide.'].map((content, index) => ({ content, pageNumber: index + 1, totalPages: 3 }))
  readPieces.mockReturnValueOnce(pages).mockReturnValueOnce(pages.slice(2))
  const stack = await makeStack({ files: [{ ...pending, id: 'deed', name: 'deed.pdf', path }] })
  embed.mockResolvedValueOnce([[1, 0]]).mockRejectedValueOnce(new Error('refused'))
  expect(await stack.compose()).toMatchObject({ files: [{ processingStatus: 'error', checkpointPage: 2 }] })
  expect(await stack.compose()).toMatchObject({ files: [{ processingStatus: 'completed', gaps: { pages: 1, files: 0 } }], composeStats: { wordCount: 9, breakdown: { files: { totalChunks: 2 } } } })
  expect(await stack.documents()).toEqual({ 'deed.pdf': 2 })
})

it('keeps all pages of a PDF that has changed until the model has answered', async () => {
  const path = join(folder, 'deed.pdf')
  await writeFile(path, '%PDF')
  const read = (...texts: string[]) => readPieces.mockReturnValueOnce(texts.map((content, index) => ({ content, pageNumber: index + 1, totalPages: texts.length })))
  read('The ferry leaves at nine.', 'The pier is wide.', 'The crew is small.')
  const stack = await makeStack({ files: [{ ...pending, id: 'deed', name: 'deed.pdf', path }] })
  await stack.compose()
  await stack.store.markItemForReprocessing({ knowledgeStackId: stack.id, itemId: 'deed', itemType: 'files' })
  read('The ferry leaves at nine.', 'The pier is narrow.')
  embed.mockRejectedValueOnce(new Error('refused'))
  expect(await stack.compose()).toMatchObject({ files: [{ processingStatus: 'error' }] })
  expect(await stack.documents()).toEqual({ 'deed.pdf': 3 })
  read('The ferry leaves at nine.', 'The pier is narrow.')
  await stack.compose()
  expect(await stack.documents()).toEqual({ 'deed.pdf': 2 })
})

it('tells how far the long PDFs of a folder have come, and takes nothing back when one of them fails', async () => {
  for (const name of ['deed.pdf', 'log.pdf'])
    await writeFile(join(folder, name), '%PDF')
  const pages = [1, 2, 3, 4].map(pageNumber => ({ content: `The ferry leaves at ${pageNumber}.`, pageNumber, totalPages: 4 }))
  const [half, failure] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  readPieces.mockImplementationOnce(async function* () {
    yield* pages.slice(0, 2)
    half.resolve()
    await failure.promise
    yield* pages.slice(2)
  }).mockImplementationOnce(async function* () {
    yield pages[0]
    await half.promise
    setTimeout(failure.resolve)
    throw new Error('damaged')
  })
  const { id } = await makeStack({ folders: [{ ...pending, id: 'f', name: 'sources', path: folder }] })
  const told: number[] = []
  await runKnowledgeStackCompose({
    knowledgeStackId: id,
    abortSignal: new AbortController().signal,
    getInterruptStatus: () => undefined,
    onProgress: ({ status, progress }) => status === 'processing' && told.push(progress),
    onBusy: () => {},
    hasItem: () => true,
  })
  // Nothing more is to be done for the one that has failed.
  expect([...new Set(told)]).toEqual([0, 12.5, 25, 37.5, 87.5])
})

it('takes in the conversations of a project and of those below it, but not of others that are called alike', async () => {
  const projects = [{ id: 'mine', name: 'Notes' }, { id: 'below', name: 'Notes', projectParentId: 'mine' }, { id: 'other', name: 'Notes' }, { id: 'below-other', name: 'Notes', projectParentId: 'other' }]
  await getWorkspaceDb().insert(schemaConversationTextProjects).values(projects)
  await getWorkspaceDb().insert(schemaConversationTexts).values(projects.map(({ id }) => ({ id: `talk-${id}`, title: id, projectId: id })))
  await getWorkspaceDb().insert(schemaConversationTexts).values({ id: 'forgotten', title: 'forgotten when it is left', projectId: 'mine', type: 'vapor' })
  const members = await listProjectMembers({ ...pending, id: 'p', projectId: 'mine', name: 'Notes' })
  expect(members?.map(({ name }) => name).toSorted()).toEqual(['below', 'mine'])
})

it('keeps the conversations of a project that are archived, also with another model, and takes in no others', async () => {
  await getWorkspaceDb().insert(schemaConversationTextProjects).values({ id: 'talks', name: 'Talks' })
  const archivedAt = '2026-01-01 00:00:00'
  await getWorkspaceDb().insert(schemaConversationTexts).values([{ id: 'kept', title: 'Kept', projectId: 'talks' }, { id: 'old', title: 'Old', projectId: 'talks', archivedAt }])
  const stack = await makeStack({ conversationProjects: [{ ...pending, id: 'p', projectId: 'talks', name: 'Talks' }] })
  const { composeSettings } = await stack.compose()
  await archiveConversationTexts(['kept'], archivedAt)
  const compareSources = async () => (await stack.store.composeKnowledgeStackV2({ id: stack.id, comparesSources: true })).unwrap()
  expect(await compareSources()).toMatchObject({ vectorInfo: { totalFiles: 1 } })
  await stack.store.persistComposeSettings({ knowledgeStackId: stack.id, composeSettings: { ...composeSettings, embeddingModel: { id: 'other', providerId: 'p' } } })
  expect(await compareSources()).toMatchObject({ vectorInfo: { embeddingModel: 'other', totalFiles: 1 } })
})

it('calls no source composed in which there was nothing, and takes in what a folder gets later', async () => {
  await getWorkspaceDb().insert(schemaConversationTextProjects).values({ id: 'talks', name: 'Talks' })
  await getWorkspaceDb().insert(schemaConversationTexts).values({ id: 'old', title: 'Old', projectId: 'talks', archivedAt: '2026-01-01T00:00:00.000Z' })
  const stack = await makeStack({ folders: [{ ...pending, id: 'f', name: 'sources', path: folder }], conversationProjects: [{ ...pending, id: 'p', projectId: 'talks', name: 'Talks' }] })
  const shown = ({ folders, conversationProjects }: KnowledgeStackRow) => [...folders!, ...conversationProjects!].map(item => shownStatus(item))
  const empty = await stack.compose()
  expect([composeStateOf(empty).phase, ...shown(empty)]).toEqual(['nothingFound', 'empty', 'empty'])
  await writeFile(join(folder, 'times.txt'), 'The ferry leaves at nine.')
  expect(shown((await stack.store.composeKnowledgeStackV2({ id: stack.id, comparesSources: true })).unwrap())).toEqual(['completed', 'empty'])
})

it('finds the texts of a folder by their place in a store that does not name it, but none of one that is called alike', () => {
  const hasText = collectTexts([{ itemId: 'a', totalChunks: 1, documentMetadata: { filePath: 'C:\\notes\\a.txt' } }] as never)
  expect(['C:\\', 'C:\\notes', 'C:\\note'].map(path => hasText({ ...pending, id: 'f', path }))).toEqual([true, true, false])
})

it('leaves archived stacks when their folder is deleted, which does not show them', async () => {
  const { store } = await makeStack({})
  const { id: folderId } = (await store.saveFolder({ name: 'Old' })).unwrap()
  const [archived, shown] = await Promise.all(['Archived', 'Shown'].map(async title => (await store.createQuickKnowledgeStack({ title, folderId })).unwrap()))
  await setStackMark(archived!.id, 'archivedAt', true)
  await Result.orThrow(store.deleteFolder(folderId))
  expect(await fetchKnowledgeStackById(archived!.id)).toMatchObject({ folderId: DEFAULT_ORPHANAGE_FOLDER_ID })
  expect(await fetchKnowledgeStackById(shown!.id)).toBeNull()
})

it('finds the shortest texts, and makes no chunk for every letter when all of a chunk is shared', async () => {
  const stack = await makeStack({ notes: [note('', 'Code 4711'), note('pier', 'The pier is wide enough for every ferry. '.repeat(10))] })
  await stack.store.persistComposeSettings({ knowledgeStackId: stack.id, composeSettings: { embeddingModel: { id: 'e', providerId: 'p' }, chunkSize: 100, chunkOverlapping: 100, chunkSizesToIgnore: 20 } })
  await stack.compose()
  expect(await stack.documents()).toEqual({ '': 1, 'pier': 8 })
})

it('keeps each chunk to one sheet, page or packed file, which it names', async () => {
  const sheets = ['Blood', 'Urine'].map(sheetName => ({ content: `Sheet: ${sheetName}\niron\t12`, sheetName, filePath: 'labs/ann.xlsx' }))
  const page = { pageNumber: 3, printedPage: '41', filePath: 'letter.pdf' }
  readPieces.mockReturnValue([...sheets, { ...page, content: 'She may travel.' }, { content: 'File: notes.txt\n', filePath: 'notes.txt' }, { content: 'All is well with her.', filePath: 'notes.txt' }])
  await writeFile(join(folder, 'a.zip'), 'PK')
  const stack = await makeStack({ files: [{ ...pending, id: 'zip', name: 'a.zip', path: join(folder, 'a.zip') }] })
  await stack.compose()
  const chunks = await desktop.store('getChunksWithOverlapInfo', { knowledgeStackId: stack.id, workspaceSlug: 'default', itemId: 'zip' })
  expect(chunks.map(({ chunkText, metadata }) => [chunkText.trim(), metadata])).toEqual([
    ['Sheet: Blood\niron\t12', { sheetName: 'Blood', filePath: 'labs/ann.xlsx' }],
    ['Sheet: Urine\niron\t12', { sheetName: 'Urine', filePath: 'labs/ann.xlsx' }],
    ['She may travel.', page],
    ['File: notes.txt\nAll is well with her.', { filePath: 'notes.txt' }],
  ])
})

it('sends nothing more of a source that was removed meanwhile', async () => {
  for (const name of ['a', 'b', 'c', 'd', 'e', 'f', 'g', 'h', 'i', 'j', 'k', 'l'])
    await writeFile(join(folder, `${name}.txt`), 'The ferry leaves at nine.')
  const stack = await makeStack({ folders: [{ ...pending, id: 'f', name: 'sources', path: folder }], notes: [note('pier', 'The pier is wide.')] })
  let isRemoved = false
  embed.mockImplementation(async (texts: string[]) => {
    if (!isRemoved) {
      isRemoved = true
      stack.store.applyUpdatedStack((await removeStackItems(stack.id, 'folders', ['f'])).unwrap())
    }
    return texts.map(() => [1, 0])
  })
  await stack.compose()
  // Only the files that were on their way at that moment are sent, and the note.
  expect(embed.mock.calls.length).toBeLessThan(12)
  expect(await stack.documents()).toEqual({ pier: 1 })
})

it('keeps locked sources locked with another model, and refuses it while one of them cannot be read', async () => {
  const path = join(folder, 'deed.txt')
  await writeFile(path, 'The pier belongs to Ann.')
  const stack = await makeStack({ files: [{ ...pending, id: 'deed', name: 'deed.txt', path }] })
  const { composeSettings } = await stack.compose()
  await setItemLock(stack.id, ['deed'], 'files', 'lockedPermanent')
  const choose = (id: string) => stack.store.persistComposeSettings({ knowledgeStackId: stack.id, composeSettings: { ...composeSettings, embeddingModel: { id, providerId: 'p' } } })
  await choose('other')
  expect(await stack.compose()).toMatchObject({ status: 'completed', vectorInfo: { embeddingModel: 'other' }, files: [{ processingStatus: 'lockedPermanent' }] })
  await rm(path)
  await choose('third')
  await expect(stack.compose()).rejects.toThrow('would lose "deed.txt"')
  expect(await stack.documents()).toEqual({ 'deed.txt': 1 })
})

it.each([
  ['locked', { processingStatus: 'lockedPermanent' }],
  ['set to ignore its changes', { watchMode: 'ignore' }],
] as const)('keeps all of a folder that is %s with another model, and refuses it when a file of it is gone', async (_, change) => {
  for (const name of ['times.txt', 'crew.txt'])
    await writeFile(join(folder, name), 'The ferry leaves at nine.')
  const stack = await makeStack({ folders: [{ ...pending, id: 'f', name: 'sources', path: folder }] })
  const { composeSettings, folders } = await stack.compose()
  await updateKnowledgeStack(stack.id, { folders: [{ ...folders![0]!, ...change }] })
  const choose = (id: string) => stack.store.persistComposeSettings({ knowledgeStackId: stack.id, composeSettings: { ...composeSettings, embeddingModel: { id, providerId: 'p' } } })
  await choose('other')
  expect(await stack.compose()).toMatchObject({ vectorInfo: { embeddingModel: 'other', totalFiles: 2 }, folders: [{ processingStatus: 'completed', ...change }] })
  await rm(join(folder, 'crew.txt'))
  await choose('third')
  await expect(stack.compose()).rejects.toThrow('crew.txt')
  expect(await stack.documents()).toEqual({ 'times.txt': 1, 'crew.txt': 1 })
})

it.each([
  ['Müller hörte zu.', 'latin1'],
  ['\uFEFFMüller hörte zu.', 'utf16le'],
] as const)('reads "%s" in %s as it was written', async (text, encoding) => {
  const path = join(folder, 'old.txt')
  await writeFile(path, text, encoding)
  const stack = await makeStack({ files: [{ ...pending, id: 'old', name: 'old.txt', path }] })
  await stack.compose()
  expect(await desktop.store('search', { knowledgeStackId: stack.id, workspaceSlug: 'default', searchType: 'keyword', queryText: 'Müller hörte', matchCount: 5 })).toHaveLength(1)
})

it('leaves no copy of a web page or file behind when the stack is deleted', async () => {
  const stack = await makeStack({ notes: [note('pier', 'The pier is wide.')] })
  const copyOf = async (fileId: string) => (await desktop.call('knowledgeStackV2:writeCachedFile', { knowledgeStackId: stack.id, workspaceSlug: 'default', fileId, fileName: 'page.md', content: 'ferry' }) as { storagePath: string }).storagePath
  // No source names the copy "lost", as when the program ended too early.
  const copies = [await copyOf('page'), await copyOf('file'), await copyOf('lost')]
  await updateKnowledgeStack(stack.id, {
    webLinks: [{ ...pending, id: 'page', url: 'https://ferry.example', storagePath: copies[0] }],
    files: [{ ...pending, id: 'file', name: 'a.md', storagePath: copies[1] }],
  } as never)
  expect(copies.filter(existsSync)).toEqual(copies)
  await deleteKnowledgeStacksWithData([stack.id])
  expect(copies.filter(existsSync)).toEqual([])
})
