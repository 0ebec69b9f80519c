/*
 * Runs the background watch against a real knowledge store with temporary files, a test database
 * and a faked embedding call. The usual path is to compose a stack, change a source on disk or in
 * the database, and then either start the watch, which has to find the change by comparing, or
 * feed it a desktop event by hand. Results are read from the store, the stored chunks, the
 * notifications and the calls of the embedding mock. Because the watch works on timers, expected
 * changes are polled for, while the absence of a change is checked after a fixed wait that
 * outlasts the shortened delays.
 */
import type { FileFailure } from '../records/processingErrors.ts'
import { mkdtemp, rename, rm, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { startChatWorld } from '#test/chatWorld.ts'
import { openKnowledge } from '#test/desktop/knowledgeClient.ts'
import { Result } from '#ui/core/result.ts'
import { saveConversationTextChatSplit } from '#ui/data/conversations/chatSplits.ts'
import { announceConversation, createNewConversationText, deleteConversationTexts } from '#ui/data/conversations/conversationTexts.ts'
import { deleteConversationTextMessages, saveNewConversationTextMessages } from '#ui/data/conversations/messages.ts'
import { activateWorkspaceDatabaseClient, getActiveWorkspaceDbHandle, getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { fetchNotifications } from '#ui/data/notifications/notifications.ts'
import { schemaConversationTextProjects, schemaConversationTexts } from '#ui/data/schema/schema.ts'
import { changeKnowledgeStack } from '../records/knowledgeStacks.ts'
import { setStackMark } from '../records/stackMarks.ts'
import { isStoppedByUser, withUsersPause } from '../records/usersPause.ts'
import { setItemLock, setItemWatchMode, unlockItem } from '../store/itemActions.ts'
import { useKnowledgeStackV2Store } from '../store/knowledgeStacksStore.ts'
import { useKnowledgeStackV2ProcessingStore } from '../store/processingStore.ts'
import { startBackgroundWatch } from './backgroundWatch.ts'

/**
 * Hoisted, because the mock factories below are moved above the imports and could not reach an
 * ordinary constant.
 */
const embed = vi.hoisted(() => vi.fn())
/**
 * Shared by the mocked schedule and the tests that shift a noted time, so that a shift of one DAY
 * matches the daily delay exactly.
 */
const DAY = vi.hoisted(() => 24 * 60 * 60_000)
vi.mock('../embedding/generateEmbeddings.ts', () => ({ generateEmbeddings: embed }))
// requireDesktopApi looks up the global at each call, so a test can replace desktopApi later and
// the program code gets the replacement.
vi.mock('#ui/core/desktop.ts', async original => ({ ...await original<object>(), isRunningAsApp: true, requireDesktopApi: () => globalThis.desktopApi }))
// The fixed waits in the tests are chosen against these numbers. A folder event is composed about
// 20 + 50 ms after it came, and at most 200 + 50 ms when events keep coming. Raise a delay here
// and the tests that expect nothing to happen may pass without having waited long enough.
vi.mock('./composeSchedule.ts', async original => ({ ...await original<object>(), WATCH_COMPOSE_DELAYS: { immediate: 50, hourly: 500, daily: DAY, manual: null }, FILE_RETURN_DELAY: 100, FIRST_LOOK_MS: 300, FOLDER_LOOK: { delay: 20, maxWait: 200 } }))

/**
 * Holds one listener for each channel, as a second registration replaces the first. Tests call
 * these directly in place of the desktop's file watcher, so no change on disk reaches the watch by
 * itself.
 */
const listeners = new Map<string, (event: unknown, payload: unknown) => void>()

beforeEach(async () => {
  const world = await startChatWorld()
  const desktop = openKnowledge()
  vi.stubGlobal('desktopApi', { sendAndReceive: desktop.call, isDirectory: async () => true, send: () => {}, on: (channel: string, listener: () => void) => listeners.set(channel, listener), off: (channel: string) => listeners.delete(channel) })
  // The reset also drops rejections and one-time answers left by the test before. Each text gets
  // the same vector, one for each text given, so nothing here may depend on how similar texts are.
  embed.mockReset().mockImplementation(async (texts: string[]) => texts.map(() => [1, 0]))
  // Vitest runs a function returned from beforeEach as the cleanup after the test.
  return async () => {
    vi.unstubAllGlobals()
    await world.stop()
  }
})

async function composeStack(items: object) {
  const store = useKnowledgeStackV2Store()
  const { id } = (await store.createQuickKnowledgeStack({ title: 'Ferry' })).unwrap()
  await store.selectKnowledgeStack(id)
  // The items come last, so a test that passes its own composeSettings replaces the whole object
  // and has to name the embedding model again.
  await Result.orThrow(store.saveKnowledgeStack({ ...store.currentForm!, composeSettings: { embeddingModel: { id: 'e', providerId: 'p' } }, ...items }))
  // Finished before anything is watched, so that the state noted here is what later changes are
  // compared with.
  await Result.orThrow(store.composeKnowledgeStackV2ById(id))
  // Reads the store anew at each call, which lets expect.poll follow the count.
  return { id, store, fileCount: () => store.knowledgeStacksById.get(id)?.vectorInfo?.totalFiles }
}

/**
 * Resolves once each followed stack had its first look or used up the 300 ms for it, so a look may
 * still be going on afterwards. The watch is ended with the test.
 */
const watchAll = async () => onTestFinished(await startBackgroundWatch())

it('composes a folder again when something in it changes, also while the program did not run or composed it', async () => {
  const folder = await mkdtemp(join(homedir(), 'watched-'))
  const write = (name: string) => writeFile(join(folder, name), `The ferry leaves at nine in the morning, says ${name}.`)
  await write('a.txt')
  const { id, store, fileCount } = await composeStack({ folders: [{ id: 'f', processingStatus: 'pending', name: 'watched', path: folder, watchMode: 'watchCompose' }] })
  expect(fileCount()).toBe(1)
  // Written before the watch starts and without an event, so only the comparison at the start can
  // find it.
  await write('b.txt')
  await watchAll()
  await expect.poll(fileCount).toBe(2)
  expect((await fetchNotifications({ limit: 1, offset: 0 }))[0]?.message).toContain('New: 1. Changed: 0. Gone: 0.')

  // As after a switch to another workspace that has failed.
  activateWorkspaceDatabaseClient(getActiveWorkspaceDbHandle().client)
  // The watch uses only the two ids of this event. The same call therefore serves for any change
  // in the folder, whatever path and type it names.
  const tellChange = () => listeners.get('knowledgeStackV2:folderChanged')!(undefined, { knowledgeStackId: id, folderId: 'f', filePath: 'c.txt', changeType: 'added' })
  await write('c.txt')
  // Runs in the middle of the compose for c.txt, so that d.txt appears and is announced while the
  // stack is busy.
  embed.mockImplementationOnce(async () => {
    await write('d.txt')
    tellChange()
    return [[1, 0]]
  })
  tellChange()
  // These are a, b, c and d. If a change told during a compose were dropped, the count would stay
  // at 3.
  await expect.poll(fileCount).toBe(4)
  // The folder may only be moved once no run is reading it.
  await store.whenComposed(id)

  // The folder's disk is away, and comes back.
  const isAway = () => useKnowledgeStackV2ProcessingStore().awayItems.has('f')
  await rename(folder, `${folder}-away`)
  tellChange()
  await expect.poll(isAway).toBe(true)
  // A missing folder must not count as a folder whose files were deleted, or all four would have
  // to be embedded again when the disk returns.
  expect(fileCount()).toBe(4)
  await rename(`${folder}-away`, folder)
  tellChange()
  await expect.poll(isAway).toBe(false)
})

it.each(['watchReprocess', 'watchCompose'])('tells of a new file beside one that cannot be read, in the mode %s', async (watchMode) => {
  const folder = await mkdtemp(join(homedir(), 'unreadable-'))
  const write = (name: string) => writeFile(join(folder, name), `The ferry leaves at nine in the morning, says ${name}.`)
  // Each file's text ends with its own name, which is how the mock recognises bad.txt. It refuses
  // the whole call if any text in it has that word.
  embed.mockImplementation(async (texts: string[]) => {
    if (texts.join().includes('bad'))
      throw new Error('refused')
    return texts.map(() => [1, 0])
  })
  await write('bad.txt')
  // The compose still answers with success although bad.txt fails, otherwise composeStack would
  // throw. The failure is noted on the folder item instead.
  const { id, store } = await composeStack({ folders: [{ id: 'f', processingStatus: 'pending', name: 'unreadable', path: folder, watchMode }] })
  // Earlier versions did not note how a file was when it failed.
  const [item] = store.knowledgeStacksById.get(id)!.folders!
  // Takes the source out of each noted failure and keeps the rest.
  const failedFiles = (item!.error!.context!.failedFiles as FileFailure[]).map(({ source, ...failure }) => failure)
  store.applyUpdatedStack((await changeKnowledgeStack(id, () => ({ folders: [{ ...item!, error: { ...item!.error!, context: { failedFiles } } }] })))!)
  // Forgets the calls of the first compose but keeps the refusing implementation, so the count
  // below starts with the watch.
  embed.mockClear()
  await watchAll()
  // The failed file is tried again without a notification. That run would also take in what is written before it begins, and tell nobody.
  if (watchMode === 'watchCompose')
    await expect.poll(() => embed.mock.calls.length).toBeGreaterThan(0)
  await store.whenComposed(id)
  // The counts stand on the second line of a message. Messages of one line give undefined here and
  // are filtered out.
  const news = async () => (await fetchNotifications({ limit: 9, offset: 0 })).map(({ message }) => message.split('\n')[1]).filter(Boolean)
  expect(await news()).toEqual([])
  // The second round starts with the folder in error again. It must tell of one new file once
  // more, so after two rounds there are two equal lines and not one that says "New: 2".
  for (const count of [1, 2]) {
    await write(`${count}.txt`)
    listeners.get('knowledgeStackV2:folderChanged')!(undefined, { knowledgeStackId: id, folderId: 'f', filePath: '', changeType: 'added' })
    const status = () => store.knowledgeStacksById.get(id)!.folders![0]!.processingStatus
    await expect.poll(news).toEqual(Array.from({ length: count }).fill('New: 1. Changed: 0. Gone: 0.'))
    // In this mode the watch only marks the folder, so the test has to compose it. In watchCompose
    // that happens by itself.
    if (watchMode === 'watchReprocess') {
      expect(status()).toBe('needsReprocessing')
      await store.composeKnowledgeStackV2ById(id)
    }
    // The new file is taken in, but bad.txt is still refused, which brings the folder back to
    // error.
    await expect.poll(status).toBe('error')
    await store.whenComposed(id)
  }
})

it('no longer finds what was said in a conversation that was deleted', async () => {
  const conversation = (await createNewConversationText({ title: 'Where the ferry leaves from in winter' })).unwrap()
  // Two sources share one conversation, so that one deletion meets both an open source and a
  // locked one.
  const sources = ['gone', 'locked'].map(id => ({ id, processingStatus: 'pending', conversationId: conversation.id, title: 'Ferry' }))
  const { id, store } = await composeStack({ conversations: sources })
  store.applyUpdatedStack((await setItemLock(id, ['locked'], 'conversations', 'lockedPermanent')).unwrap())
  const documents = () => desktopApi!.sendAndReceive('knowledgeStackV2SqliteVec:getKnowledgeStackDocuments', { knowledgeStackId: id, workspaceSlug: 'default' })
  expect(await documents()).toHaveLength(2)
  await watchAll()
  await deleteConversationTexts([conversation.id])
  // Read at once and not polled: the watch hands forgetConversations itself to onDeleted, and the
  // text has to be gone by the time the deletion resolves.
  expect(await documents()).toMatchObject([{ itemId: 'locked' }])
  // The source that lost its text shows an error, while the locked one keeps both its text and its
  // status.
  expect(store.knowledgeStacksById.get(id)?.conversations).toMatchObject([{ processingStatus: 'error' }, { processingStatus: 'lockedPermanent' }])
})

it.each([
  ['conversations', 'watchCompose'],
  ['conversationProjects', 'watchCompose'],
  ['conversations', 'manual'],
  ['conversationProjects', 'manual'],
  ['conversations', 'ignore'],
] as const)('no longer finds a message that was deleted from %s in the mode %s', async (list, watchMode) => {
  const projectId = 'harbour'
  await getWorkspaceDb().insert(schemaConversationTextProjects).values({ id: projectId, name: 'Harbour' })
  const { id: conversationId } = (await createNewConversationText({ title: 'Ferry', projectId })).unwrap()
  const [split] = (await saveConversationTextChatSplit([{ conversationId }])).unwrap()
  const write = async (text: string) => (await saveNewConversationTextMessages([{ chatSplitId: split!.id, role: 'user', content: [{ type: 'text', text }] }])).unwrap().id
  await write('When does the ferry leave?')
  const secret = await write('My password is swordfish.')
  // One item carries the fields of both lists, conversationId with title and projectId with name,
  // so the same object serves for each row of the table.
  const { id, store } = await composeStack({ [list]: [{ id: 'c', processingStatus: 'pending', conversationId, projectId, title: 'Ferry', name: 'Ferry' }], composeSettings: { embeddingModel: { id: 'e', providerId: 'p' }, chunkingMethod: 'sentence', chunkSizesToIgnore: 0 } })
  store.applyUpdatedStack((await setItemWatchMode(id, ['c'], list, watchMode)).unwrap())
  await watchAll()
  // A keyword search, because the mock gives all texts the same vector.
  const find = (queryText: string) => desktopApi!.sendAndReceive('knowledgeStackV2SqliteVec:search', { knowledgeStackId: id, workspaceSlug: 'default', searchType: 'keyword', queryText, matchCount: 5 })
  // Shows that the word could be found before, without which the empty result below would prove
  // nothing.
  expect(await find('swordfish')).toHaveLength(1)
  // Has no condition, so it renames each conversation in the database. Here there is one, and its
  // title now differs from the one it was composed with.
  await getWorkspaceDb().update(schemaConversationTexts).set({ title: 'Renamed' })
  // With these, the conversation has no fewer messages than when it was composed.
  await write('It leaves at nine.')
  await write('Thank you.')
  // Two messages were composed, two came later and one goes, which leaves three. A check that
  // looks only for a smaller number than before would miss the deletion.
  await deleteConversationTextMessages([secret])
  // Polled, since the watch starts forgetMessages without waiting for it.
  await expect.poll(() => find('swordfish')).toEqual([])
  // The first message also has this word, so this fails if the whole conversation is dropped along
  // with the one message.
  expect(await find('leave')).not.toEqual([])
  // Without composing, the source is only marked, or left as it is in the mode ignore. In
  // watchCompose the later messages must become searchable too. That takes longer than the one
  // second expect.poll waits by default, because the delay of 1000 ms for conversations is not
  // shortened by the mock.
  if (watchMode !== 'watchCompose')
    await expect.poll(() => store.knowledgeStacksById.get(id)![list]).toMatchObject([{ processingStatus: watchMode === 'ignore' ? 'completed' : 'needsReprocessing' }])
  else
    await expect.poll(() => find('nine'), { timeout: 5000 }).not.toEqual([])
  await store.whenComposed(id)
})

it('keeps what was said around a deleted message, also where a heading was cut', async () => {
  const { id: conversationId } = (await createNewConversationText({ title: 'Ferry' })).unwrap()
  const write = async (text: string) => {
    // Each message gets a split of its own, so a split heading stands between each two messages,
    // where a chunk can be cut.
    const [split] = (await saveConversationTextChatSplit([{ conversationId }])).unwrap()
    return (await saveNewConversationTextMessages([{ chatSplitId: split!.id, role: 'user', content: [{ type: 'text', text }] }])).unwrap().id
  }
  await write('harbour')
  await write('island '.repeat(7))
  const secret = await write('My password is swordfish.')
  const { id, store } = await composeStack({ conversations: [{ id: 'c', processingStatus: 'pending', conversationId, title: 'Ferry' }], composeSettings: { embeddingModel: { id: 'e', providerId: 'p' }, chunkSize: 59, chunkOverlapping: 0, chunkSizesToIgnore: 0 } })
  const readChunks = async () => (await desktopApi!.sendAndReceive('knowledgeStackV2SqliteVec:getChunksWithOverlapInfo', { knowledgeStackId: id, workspaceSlug: 'default', itemId: 'c' })).map(({ chunkText }) => chunkText)
  const before = await readChunks()
  // Makes sure that the chunk size really cuts the first chunk inside a heading. If the headings
  // or the splitting change, this fails first and shows that chunkSize has to be chosen anew.
  expect(before[0]).toMatch(/## Split $/)
  await watchAll()
  await deleteConversationTextMessages([secret])
  await expect.poll(() => store.knowledgeStacksById.get(id)!.conversations).toMatchObject([{ processingStatus: 'needsReprocessing' }])
  // The source has no watchMode and is only marked, so these are the old chunks and not freshly
  // composed ones. Exactly those with the deleted text may be missing, and the neighbours must be
  // unchanged to the letter.
  expect(await readChunks()).toEqual(before.filter(text => !text.includes('swordfish')))
})

it('tells once for each stack what has changed while the program did not run, and tries again what failed without a network', async () => {
  const folder = await mkdtemp(join(homedir(), 'offline-'))
  const files = ['a', 'b', 'c'].map(name => ({ id: name, processingStatus: 'pending', name: `${name}.txt`, path: join(folder, `${name}.txt`), loadMode: 'sync' }))
  const writeAll = (time: string) => Promise.all(files.map(({ name, path }) => writeFile(path, `The ferry leaves at ${time}, says ${name}.`)))
  await writeAll('nine')
  const { id, store } = await composeStack({ files })
  await writeAll('half past ten')
  // Fails as a request without a network does, so the changes are found but cannot be embedded.
  embed.mockRejectedValue(new Error('fetch failed'))
  await watchAll()
  const status = () => store.knowledgeStacksById.get(id)!.status
  await expect.poll(status).toBe('completedWithErrors')
  const messages = (await fetchNotifications({ limit: 9, offset: 0 })).map(({ message }) => message).filter(message => message.includes('changed'))
  // One message for three changed files: the notes of the first look are collected for the stack
  // and told together.
  expect(messages).toEqual(['3 sources of "Ferry" have changed. It is composed again by itself: at once.\nNew: 0. Changed: 3. Gone: 0.'])
  // Has to work again before the online event, or the retry would fail in the same way. Nothing
  // but that event starts the retry here.
  embed.mockImplementation(async (texts: string[]) => texts.map(() => [1, 0]))
  window.dispatchEvent(new Event('online'))
  await expect.poll(status).toBe('completed')
  await store.whenComposed(id)
})

it('catches up with other stacks while a drive does not answer', async () => {
  const folder = await mkdtemp(join(homedir(), 'drives-'))
  // Composes a stack with one file, then changes the file and answers a reader for its noted size.
  // The first text has 25 characters and the second 34, so the size tells which of them the stack
  // has taken in.
  const followFile = async (name: string) => {
    const path = join(folder, name)
    await writeFile(path, 'The ferry leaves at nine.')
    const stack = await composeStack({ files: [{ id: name, processingStatus: 'pending', name, path, loadMode: 'sync' }] })
    await writeFile(path, 'The ferry leaves at half past ten.')
    return () => stack.store.knowledgeStacksById.get(stack.id)!.files![0]!.size
  }
  // Kept from before the stub. If the stub called the global desktopApi, it would call itself.
  const ask = desktopApi!.sendAndReceive as (...args: unknown[]) => Promise<unknown>
  // The newest stack comes first.
  const near = await followFile('near.txt')
  // Made last and therefore looked at first, so that the drive without an answer stands in the way
  // of the other stack.
  const far = await followFile('far.txt')
  // A request whose second argument ends in far.txt never settles, neither with a result nor with
  // an error.
  vi.stubGlobal('desktopApi', { ...desktopApi, sendAndReceive: (...args: unknown[]) => String(args[1]).endsWith('far.txt') ? new Promise(() => {}) : ask(...args) })
  // Can only return because each first look is raced against FIRST_LOOK_MS.
  await watchAll()
  await expect.poll(near).toBe(34)
  expect(far()).toBe(25)
})

it('keeps a followed file that its program writes anew, and lets one go that was deleted', async () => {
  const folder = await mkdtemp(join(homedir(), 'followed-'))
  const path = join(folder, 'times.txt')
  await writeFile(path, 'The ferry leaves at nine in the morning.')
  const { id, store } = await composeStack({ files: [{ id: 'times', processingStatus: 'pending', name: 'times.txt', path, loadMode: 'sync' }] })
  await watchAll()
  const tellDeletion = () => listeners.get('knowledgeStackV2:fileChanged')!(undefined, { knowledgeStackId: id, fileId: 'times', changeType: 'deleted' })
  await rm(path)
  // Not awaited, so the file is written anew while the watch is still dealing with its deletion,
  // as with programs that save by deleting and writing.
  tellDeletion()
  await writeFile(path, 'Since today the ferry leaves at ten in the morning, says the captain.')
  const textOfStack = async () => (await desktopApi!.sendAndReceive('knowledgeStackV2SqliteVec:getChunksWithOverlapInfo', { knowledgeStackId: id, workspaceSlug: 'default', itemId: 'times' }))[0]?.chunkText
  // Looks for the new text and not just for the source, so a file that was kept but not read again
  // would fail.
  await expect.poll(textOfStack).toContain('at ten')
  // This time nothing is written back, so the source has to leave the stack.
  await rm(path)
  tellDeletion()
  await expect.poll(() => store.knowledgeStacksById.get(id)?.files).toEqual([])
})

/**
 * Wraps the changed row in a Result, so that this can stand in the table beside setStackMark and
 * be unwrapped in the same way.
 */
const toRest = (id: string) => Result.from(async () => (await changeKnowledgeStack(id, ({ extras }) => ({ extras: withUsersPause(extras, { isAtRest: true }) })))!)

it.each([
  ['archived', (id: string) => setStackMark(id, 'archivedAt', true), (id: string) => setStackMark(id, 'archivedAt', false)],
  ['arrived', toRest, (id: string) => useKnowledgeStackV2Store().composeKnowledgeStackV2ById(id)],
])('looks at no source of %s stacks, and catches up when they are wanted', async (_, rest, wake) => {
  const folder = await mkdtemp(join(homedir(), 'resting-'))
  const write = (name: string) => writeFile(join(folder, name), `The ferry leaves at nine in the morning, says ${name}.`)
  await write('a.txt')
  const { id, store, fileCount } = await composeStack({ folders: [{ id: 'f', processingStatus: 'pending', name: 'resting', path: folder, watchMode: 'watchCompose' }] })
  store.applyUpdatedStack((await rest(id)).unwrap())
  // Set only after the compose and the change to rest, so the requests of the watch alone are
  // counted.
  const requests = vi.spyOn(globalThis.desktopApi!, 'sendAndReceive')
  await watchAll()
  await write('b.txt')
  embed.mockClear()
  listeners.get('knowledgeStackV2:folderChanged')!(undefined, { knowledgeStackId: id, folderId: 'f', filePath: 'b.txt', changeType: 'added' })
  // Longer than the 200 ms a folder look can be held back plus the 50 ms until a compose, so a run
  // that should not happen would have begun by now.
  await new Promise(resolve => setTimeout(resolve, 300))
  expect(embed).not.toHaveBeenCalled()
  // The colon belongs to the prefix: requests to the vector store on "knowledgeStackV2SqliteVec:"
  // are not counted.
  expect(requests.mock.calls.filter(([channel]) => channel.startsWith('knowledgeStackV2:'))).toEqual([])
  const woken = (await wake(id)).unwrap()
  // Marking answers with the changed row, which the store has yet to take over. Composing answers
  // with something else, and the store is updated by the run itself.
  if ('extras' in woken)
    store.applyUpdatedStack(woken)
  await expect.poll(fileCount).toBe(2)
  await store.whenComposed(id)
})

it('tries again what has paused by itself, and leaves alone what the user has paused or aborted', async () => {
  const folder = await mkdtemp(join(homedir(), 'paused-'))
  // The folder is still empty, so the note gives the first compose something to embed.
  const { id, store, fileCount } = await composeStack({ folders: [{ id: 'f', processingStatus: 'pending', name: 'paused', path: folder, watchMode: 'watchCompose' }], notes: [{ id: 'n', type: 'note', processingStatus: 'pending', title: 'Ferry', content: 'It leaves at nine.' }] })
  await watchAll()
  let count = 0
  const add = async (name: string) => {
    // The running number makes each text different. Without it, d.txt would be written in the
    // second round with the content it already has.
    await writeFile(join(folder, name), `The ferry leaves at nine in the morning, says ${name} for the ${++count}. time.`)
    listeners.get('knowledgeStackV2:folderChanged')!(undefined, { knowledgeStackId: id, folderId: 'f', filePath: name, changeType: 'added' })
  }
  const status = () => store.knowledgeStacksById.get(id)!.status
  // A refused key pauses the stack, unlike a text that fails, which leaves an error on its source.
  embed.mockRejectedValue(Object.assign(new Error('Incorrect API key provided'), { statusCode: 401 }))
  await add('a.txt')
  await expect.poll(status).toBe('paused')
  embed.mockImplementation(async (texts: string[]) => texts.map(() => [1, 0]))
  await add('b.txt')
  // The note, a.txt and b.txt. The file that came in while the key was refused has been made up
  // for without the user doing anything.
  await expect.poll(fileCount).toBe(3)

  for (const stop of [store.pauseKnowledgeStackV2Compose, store.abortKnowledgeStackV2Compose]) {
    embed.mockImplementation(async (texts: string[]) => {
      // Called from within the embedding, so that pausing or aborting meets a run that is under
      // way.
      void stop(id)
      return texts.map(() => [1, 0])
    })
    await add('c.txt')
    await expect.poll(() => isStoppedByUser(store.knowledgeStacksById.get(id)!)).toBe(true)
    embed.mockClear()
    await add('d.txt')
    // Has to outlast the folder look and the delay before a compose, at most 250 ms together.
    await new Promise(resolve => setTimeout(resolve, 400))
    expect(embed).not.toHaveBeenCalled()
    // Must no longer call stop, or the compose by hand below would be ended as well.
    embed.mockImplementation(async (texts: string[]) => texts.map(() => [1, 0]))
    await store.composeKnowledgeStackV2ById(id)
    // Makes c.txt a new file again for the round with the other way of stopping.
    await rm(join(folder, 'c.txt'))
  }
})

it('leaves a project with a wrong key alone while one writes in other conversations', async () => {
  await getWorkspaceDb().insert(schemaConversationTextProjects).values({ id: 'harbour', name: 'Harbour' })
  // More conversations than a run reads at once.
  await getWorkspaceDb().insert(schemaConversationTexts).values(Array.from({ length: 12 }, (_, index) => ({ id: `talk-${index}`, title: `Ferry ${index}`, projectId: 'harbour' })))
  embed.mockRejectedValue(Object.assign(new Error('Incorrect API key provided'), { statusCode: 401 }))
  const { id, store } = await composeStack({ conversationProjects: [{ id: 'p', processingStatus: 'pending', projectId: 'harbour', name: 'Harbour', watchMode: 'watchCompose' }] })
  await watchAll()
  // The first look does try again what has failed. That attempt has to start and end before the
  // calls and notifications are counted.
  await new Promise(resolve => setTimeout(resolve, 200))
  await store.whenComposed(id)
  embed.mockClear()
  const countNotes = async () => (await fetchNotifications({ limit: 99, offset: 0 })).length
  const before = await countNotes()
  // Names a conversation outside the project. The watch still looks at all followed conversations
  // and projects, since a project gets no event of its own.
  announceConversation({ id: 'other' })
  // Covers the 1000 ms in which conversation events are gathered and the 50 ms before a compose.
  await new Promise(resolve => setTimeout(resolve, 1300))
  await store.whenComposed(id)
  // No request and no further notification: looks that come from conversation events do not retry
  // what has failed.
  expect([embed.mock.calls.length, await countNotes()]).toEqual([0, before])
})

it('composes once a day also for those who quit the program every evening', async () => {
  const folder = await mkdtemp(join(homedir(), 'daily-'))
  const write = (name: string) => writeFile(join(folder, name), `The ferry leaves at nine in the morning, says ${name}.`)
  await write('a.txt')
  const { id, store, fileCount } = await composeStack({
    folders: [{ id: 'f', processingStatus: 'pending', name: 'daily', path: folder, watchMode: 'watchCompose' }],
    composeSettings: { embeddingModel: { id: 'e', providerId: 'p' }, advanced: { watchComposeSchedule: 'daily' } },
  })
  await write('b.txt')
  await store.markItemForReprocessing({ knowledgeStackId: id, itemId: 'f', itemType: 'folders' })
  // Stands for one evening's use of the program, started and quit long before the day is over.
  const stopWatching = await startBackgroundWatch()
  await new Promise(resolve => setTimeout(resolve, 300))
  stopWatching()
  expect(fileCount()).toBe(1)
  // Moves the noted time back by a whole day instead of waiting. The wait has to count from this
  // time, because a timer that began anew at each start would never run out for these users.
  await changeKnowledgeStack(id, ({ extras }) => ({ extras: { ...extras, composeStatsInvalidatedAt: new Date(Date.now() - DAY).toISOString() } }))
  // The row was changed in the database behind the store's back, so the store has to read it
  // again.
  await store.load()
  await watchAll()
  await expect.poll(fileCount).toBe(2)
  await store.whenComposed(id)
})

it('does not wait for a time that a wrong clock has noted', async () => {
  const folder = await mkdtemp(join(homedir(), 'clock-'))
  const write = (name: string) => writeFile(join(folder, name), `The ferry leaves at nine in the morning, says ${name}.`)
  await write('a.txt')
  const { id, store, fileCount } = await composeStack({ folders: [{ id: 'f', processingStatus: 'pending', name: 'clock', path: folder, watchMode: 'watchCompose' }] })
  await write('b.txt')
  await store.markItemForReprocessing({ knowledgeStackId: id, itemId: 'f', itemType: 'folders' })
  // Lies a day ahead. Counting the delay from here would put off an immediate compose until
  // tomorrow.
  await changeKnowledgeStack(id, ({ extras }) => ({ extras: { ...extras, composeStatsInvalidatedAt: new Date(Date.now() + DAY).toISOString() } }))
  await store.load()
  await watchAll()
  await expect.poll(fileCount).toBe(2)
  await store.whenComposed(id)
})

it('keeps to another schedule at once, and catches up with a source that was locked', async () => {
  const folder = await mkdtemp(join(homedir(), 'schedule-'))
  const path = join(folder, 'times.txt')
  const write = (time: string) => writeFile(path, `The ferry leaves at ${time} in the morning.`)
  await write('nine')
  const { id, store } = await composeStack({ files: [{ id: 'times', processingStatus: 'pending', name: 'times.txt', path, loadMode: 'sync' }] })
  await watchAll()
  const choose = async (watchComposeSchedule: string) => (await store.persistComposeSettings({ knowledgeStackId: id, composeSettings: { embeddingModel: { id: 'e', providerId: 'p' }, advanced: { watchComposeSchedule } } })).unwrap()
  const status = () => store.knowledgeStacksById.get(id)!.files![0]!.processingStatus
  await choose('hourly')
  await write('half past ten')
  listeners.get('knowledgeStackV2:fileChanged')!(undefined, { knowledgeStackId: id, fileId: 'times', changeType: 'changed' })
  // Marked but not yet composed, as the hourly delay of 500 ms has only begun.
  await expect.poll(status).toBe('needsReprocessing')
  await choose('manual')
  // Longer than those 500 ms, so the timer set under the hourly schedule would have fired if the
  // change to manual had not ended it.
  await new Promise(resolve => setTimeout(resolve, 700))
  expect(status()).toBe('needsReprocessing')
  // No new event is sent. The change of schedule alone has to queue what was waiting.
  await choose('immediate')
  await expect.poll(status).toBe('completed')
  await store.whenComposed(id)

  store.applyUpdatedStack((await setItemLock(id, ['times'], 'files', 'lockedTemporary')).unwrap())
  // Changed while locked, and no event tells of it. Unlocking makes the source followed again, and
  // the watch then compares sources that were not followed before.
  await write('a quarter to eleven')
  store.applyUpdatedStack((await unlockItem(id, ['times'], 'files')).unwrap())
  await expect.poll(() => embed.mock.lastCall?.[0]).toEqual(['The ferry leaves at a quarter to eleven in the morning.'])
  await store.whenComposed(id)
})
