/*
 * Drives attachments through a running chat world: files and pages are added to the store of a
 * split, prompts are sent, and the checks look at the requests, database rows and stored files
 * that result. Other tests call single steps directly, such as packing the prompt parts or
 * collecting folders for the tools. The tests share one map of stored files, which is emptied
 * before each of them, and the room of this context, which is open while a test runs. Tests that
 * need web pages open a further room with a reader of their own.
 */
import type { MiddlewareContext } from '#ui/chat/request/requestContext.ts'
import type { ReplyMedia } from '#ui/chat/send/sendAdditions.ts'
import type { WebReader } from '#ui/data/attachments/webReaders.ts'
import type { AttachmentRow } from '#ui/data/schema/schema.ts'
import { useEventBus } from '@vueuse/core'
import { eq } from 'drizzle-orm'
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { effectScope } from 'vue'
import { startChatWorld } from '#test/chatWorld.ts'
import { storedFiles, workspaceFiles } from '#test/testWorkspaceFiles.ts'
import { useSplitPrompt } from '#ui/chat/session/splitState.ts'
import { useChatSplitOptions } from '#ui/chat/split/chatSplitOptions.ts'
import { useStoredPrompt } from '#ui/chat/split/useStoredPrompt.ts'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { useDraft } from '#ui/core/typing/drafts.ts'
import { storeFileWithRow } from '#ui/data/attachments/arrivingFiles.ts'
import { saveAttachmentsStudioFolder } from '#ui/data/attachments/attachmentFolders.ts'
import { fetchAllAttachments, saveAttachments } from '#ui/data/attachments/attachments.ts'
import { deleteAttachments } from '#ui/data/attachments/deleteAttachments.ts'
import { fetchConversationTextChatSplitById } from '#ui/data/conversations/chatSplits.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { schemaAttachments, schemaConversationTextProjects } from '#ui/data/schema/schema.ts'
import { dataHolders } from './library/dataHolders.ts'
import { startLibrary } from './library/startLibrary.ts'
import { readAttachmentText } from './reading/readAttachmentText.ts'
import { buildAttachmentPromptParts } from './request/buildAttachmentPromptParts.ts'
import { collectDynamicAttachments } from './request/collectDynamicAttachments.ts'
import { context } from './room.ts'
import { useSentAttachments } from './selector/sentAttachments.ts'
import { attachmentsOfReply } from './sending/attachmentsOfReply.ts'
import { useSplitAttachmentsStore } from './store/splitAttachmentsStore.ts'

vi.mock('#ui/data/files/workspaceFiles.ts', async () => (await import('#test/testWorkspaceFiles.ts')).workspaceFiles)
// Conversion goes straight to convertFile here. The import stands inside the factory because
// vitest lifts vi.mock above the imports of the file, so nothing imported at the top may be relied
// on in it.
vi.mock('./reading/readBesidePage.ts', async () => ({ convertBesidePage: (await import('./reading/convertFile.ts')).convertFile }))

const PNG = Uint8Array.from([0x89, 0x50, 0x4E, 0x47, 0x0D, 0x0A, 0x1A, 0x0A])
const PATH = 'workspaces/default/attachments'
/**
 * The answer of a web reader for an address. The address serves as the title too, so a test can
 * recognise an attachment by finding the address as its name.
 */
const page = (url: string) => ({ code: 200, status: 200, data: { title: url, description: '', url, content: 'Text', links: {} } })
const file = (name: string, content: string, type = 'text/plain') => new File([content], name, { type })

/**
 * Puts a file and its row in place without the reading that an added file goes through. Fields of
 * the row win over the defaults, but the path of the file comes from the id, so a row with a
 * fileId of its own would not lead to this file. Without content the file holds its id: store({
 * id: 'lost' }) writes the text "lost" to lost.txt.
 */
async function store(row: Partial<AttachmentRow> & { id: string }, content: string | Uint8Array = row.id): Promise<void> {
  storedFiles.set(`${PATH}/${row.id}.txt`, new File([content as BlobPart], `${row.id}.txt`))
  await Result.orThrow(saveAttachments([{ type: 'document', name: row.id, fileId: `${row.id}.txt`, ...row }]))
}

let world: Awaited<ReturnType<typeof startChatWorld>>
let closeRoom: () => void
beforeEach(async () => {
  // The map outlives a single test, and several tests compare its whole list of paths, so
  // leftovers would make them fail.
  storedFiles.clear()
  // The pictures in these tests are a few bytes that no decoder could draw, so decoding is
  // replaced by a call that succeeds. The result offers nothing but close.
  vi.stubGlobal('createImageBitmap', async () => ({ close() {} }))
  world = await startChatWorld()
  closeRoom = openRoomForTest(context)
  // Several tests provoke failures on purpose. Their messages are kept out of the test output.
  vi.spyOn(console, 'error').mockImplementation(() => {})
})
afterEach(async () => {
  // The room was opened in the running world, so it closes before that world stops.
  closeRoom()
  await world.stop()
})

it('offers what a model has made as a download when it cannot be stored: nothing gives it again', async () => {
  // Fails for one write only; later writes go through again.
  vi.spyOn(workspaceFiles, 'writeWorkspaceFile').mockRejectedValueOnce(new Error('The disk is full'))
  const link = { download: '', click: vi.fn() }
  // The whole document is replaced by an object that knows only createElement and hands out this
  // one link, whatever element is asked for. A download therefore shows up as a click on it, with
  // the file name in its download field.
  vi.stubGlobal('document', { createElement: () => link })
  expect(await attachmentsOfReply({ files: [new File([PNG], 'cat.png', { type: 'image/png' })], readIds: [], citedIds: [] } as unknown as ReplyMedia)).toEqual([])
  // Takes back all stubs, the createImageBitmap of the setup included. The next beforeEach sets
  // that one again.
  vi.unstubAllGlobals()
  expect(link.click).toHaveBeenCalledOnce()
  expect(link.download).toBe('cat.png')
})

describe('attachments of a split', () => {
  it('go along with the prompt that was sent while they were still read, and with no other', async () => {
    const { split, splitId } = await world.openNewChat()
    const { attachmentsStore } = useSplitAttachmentsStore(splitId)
    // Not awaited, so that the prompt below goes out while the files are still arriving.
    void attachmentsStore.addAttachmentFiles([file('a.txt', 'Parrots eat seeds'), file('b.exe', 'MZ\0')])
    expect(attachmentsStore.arriving).toMatchObject([{ name: 'a.txt', state: 'reading' }, { name: 'b.exe' }])
    await split.submitAndSync({ prompt: '' })
    await world.untilIdle(split)
    expect(JSON.stringify(world.chatRequests()[0])).toContain('Parrots eat seeds')
    // The document stays in the split after sending but is no longer selected, which is why the
    // second prompt goes without it. The list has exactly one entry, so b.exe did not become a
    // document.
    expect(attachmentsStore.attachments.documents).toMatchObject([{ name: 'a.txt', isSelected: false, extras: { source: 'upload' } }])
    expect(attachmentsStore.arriving).toEqual([])

    await split.submitAndSync({ prompt: 'And now?' })
    await world.untilIdle(split)
    // Only the last message is compared. The earlier prompt is still part of the conversation and
    // keeps its file.
    expect(world.chatRequests()[1]!.messages.at(-1).content).toBe('And now?')
  })

  it('stay with the prompts that they went with until the user leaves them out there', async () => {
    const { split, splitId } = await world.openNewChat()
    const { attachmentsStore } = useSplitAttachmentsStore(splitId)
    await attachmentsStore.addAttachmentFiles([file('a.txt', 'Parrots eat seeds')])
    const { id } = attachmentsStore.all[0]!
    const { isSent, offerToLeaveOut } = useSentAttachments(splitId)
    // Sends a prompt and tells whether the text of the file stands in any user message of the
    // latest request, so earlier prompts that are sent along count too.
    const hasFile = async (prompt: string) => {
      await split.submitAndSync({ prompt })
      await world.untilIdle(split)
      // The replies repeat what they were asked.
      return JSON.stringify(world.chatRequests().at(-1)!.messages.filter(({ role }: { role: string }) => role === 'user')).includes('Parrots eat seeds')
    }
    expect(isSent(id)).toBe(false)
    await hasFile('Hi')
    // Detaching takes the file from the split, not from the prompt that it went with. The next
    // request therefore still holds its text, and isSent stays true.
    await attachmentsStore.detachAttachments([id])
    expect([await hasFile('And now?'), isSent(id)]).toEqual([true, true])

    const toast = vi.spyOn(useAppToast(), 'add').mockClear()
    offerToLeaveOut([id])
    // The offer changes nothing by itself; the file is left out only once the action of the toast
    // runs. The test runs that action as a click would.
    toast.mock.lastCall![0].action!.run()
    await vi.waitFor(() => expect(isSent(id)).toBe(false))
    expect(await hasFile('And then?')).toBe(false)

    // Leaving out concerns the prompts that carried the file before. Added anew, it goes along
    // again.
    await attachmentsStore.addAttachmentFiles([file('a.txt', 'Parrots eat seeds')])
    expect([await hasFile('Once more'), isSent(attachmentsStore.all[0]!.id)]).toEqual([true, true])
    // The shield on the latest message cuts off what stands above it, so the file of the earlier
    // prompt counts as sent no longer. In the check below isSent is read before the next prompt
    // goes out, as the array is evaluated from left to right.
    split.leafNode!.contextShieldInfo = { isEnabled: true }
    expect([isSent(attachmentsStore.all[0]!.id), await hasFile('And after that?')]).toEqual([false, false])
  })

  it('keep what the user does with them, and let go of what is deleted', async () => {
    const { splitId } = await world.openNewChat()
    const { attachmentsStore } = useSplitAttachmentsStore(splitId)
    await attachmentsStore.addAttachmentFiles([file('a.txt', 'a'), file('b.txt', 'b'), new File([PNG], 'c.png')])
    const idOf = (name: string) => attachmentsStore.all.find(row => row.name === name)!.id
    // Taken before the two toggles, which bring a.txt back to selected but leave this revision
    // outdated. Clearing with the old revision spares a.txt, because the user has touched it
    // since; the selection alone could not show that, as it is the same as before. The other two
    // files have no expected revision and are deselected.
    const revision = attachmentsStore.getAttachmentSelectionRevision({ id: idOf('a.txt') })
    await attachmentsStore.toggleAttachmentSelection(idOf('a.txt'))
    await attachmentsStore.toggleAttachmentSelection(idOf('a.txt'))
    await attachmentsStore.clearAttachmentsSelection({ expectedSelectionRevisions: { [idOf('a.txt')]: revision } })
    const selected = () => attachmentsStore.all.filter(({ isSelected }) => isSelected).map(({ name }) => name)
    expect(selected()).toEqual(['a.txt'])

    // The given rows replace what the split holds of the named kinds only. With b.txt as the one
    // document, a.txt goes, while the picture c.png stays although it is not among the rows.
    await attachmentsStore.updateAttachments([attachmentsStore.all.find(({ name }) => name === 'b.txt')!], ['document'])
    expect(attachmentsStore.all.map(({ name }) => name)).toEqual(['c.png', 'b.txt'])
    // All rows of the library are deleted, a.txt included: it had left the split but not the
    // library.
    await deleteAttachments((await fetchAllAttachments()).unwrap(), 'default')
    expect(attachmentsStore.selectableAttachments).toEqual([])
    // The file that marks the workspace stays.
    expect([...storedFiles.keys()].filter(path => !path.endsWith('.workspace.json'))).toEqual([])
  })

  it('leave no file behind when the program ended before they were stored', async () => {
    await store({ id: 'named' })
    // Both names get an entry among the arriving files and a file in the attachments folder, as
    // when the program ends in the middle of storing. Only named.txt has a row, from the call
    // above, and that decides which file the start of the library keeps. The entries among the
    // arriving files go in both cases.
    for (const name of ['named.txt', 'lost.txt']) {
      storedFiles.set(`workspaces/default/arriving/${name}`, file(name, ''))
      storedFiles.set(`${PATH}/${name}`, file(name, 'text'))
    }
    await startLibrary()
    expect([...storedFiles.keys()].filter(path => !path.endsWith('.workspace.json'))).toEqual([`${PATH}/named.txt`])
  })

  it('keep their file when only the answer was lost that they are stored', async () => {
    // Saves the row and then rejects, as when the database did its work but the answer never came.
    // It hides the helper of the same name. The file must stay in this case, or the row would name
    // a file that is gone; b.txt below gets no row, so its file is removed.
    const store = () => saveAttachments([{ type: 'document', name: 'a', fileId: 'a.txt' }]).then(() => Promise.reject(new Error('lost')))
    await expect(storeFileWithRow('default', 'a.txt', 'text', store)).rejects.toThrow('lost')
    await expect(storeFileWithRow('default', 'b.txt', 'text', () => Promise.reject(new Error('full')))).rejects.toThrow('full')
    expect([...storedFiles.keys()].filter(path => !path.endsWith('.workspace.json'))).toEqual([`${PATH}/a.txt`])
  })

  it('leave no trace where they were named, once they are deleted', async () => {
    const { split, splitId, session } = await world.openNewChat()
    const { attachmentsStore } = useSplitAttachmentsStore(splitId)
    await attachmentsStore.addAttachmentFiles([file('a.txt', 'a')])
    await split.submitAndSync({ prompt: 'Hi' })
    await world.untilIdle(split)
    const [row] = (await fetchAllAttachments()).unwrap()
    // Written straight to the table, so that the attachment is named in a project as well as in
    // the split and the sent prompt.
    await getWorkspaceDb().update(schemaConversationTextProjects).set({ attachments: [{ id: row!.id, isSelected: true }] }).where(eq(schemaConversationTextProjects.id, session.activeConversation.projectId!))
    // Gives one number for each holder, in the order of dataHolders: how many places there name
    // the attachment.
    const countHolders = async () => (await Promise.all(dataHolders.map(holder => holder.find(row!.id)))).map(({ length }) => length)
    expect(await countHolders()).toEqual([1, 1, 1])
    await startLibrary()
    await deleteAttachments([row!], 'default')
    // Polled, because the holders may still be being cleared when deleteAttachments returns.
    await vi.waitFor(async () => expect(await countHolders()).toEqual([0, 0, 0]))
  })

  it('do not come back where they were detached, also while the conversation is open', async () => {
    const { split, splitId, session } = await world.openNewChat()
    const { attachmentsStore } = useSplitAttachmentsStore(splitId)
    await attachmentsStore.addAttachmentFiles([file('a.txt', 'a'), file('b.txt', 'b')])
    await split.submitAndSync({ prompt: 'Hi' })
    await world.untilIdle(split)
    const [a, b] = ['a.txt', 'b.txt'].map(name => attachmentsStore.all.find(row => row.name === name)!.id) as [string, string]
    await getWorkspaceDb().update(schemaConversationTextProjects).set({ attachments: [{ id: a, isSelected: true }] }).where(eq(schemaConversationTextProjects.id, session.activeConversation.projectId!))
    // The table was changed past the store, so the projects are loaded anew and the event is sent
    // by hand to bring the open split up to date.
    await useConversationTextProjectsStore().forceLoadProjects()
    useEventBus(BUS_MESSAGES.CONVERSATION_PROJECT_UPDATED).emit({})
    const ofProject = () => useChatSplitOptions(splitId).currentProjectAttachments
    await vi.waitFor(() => expect(ofProject()).toHaveLength(1))
    // Detaches a.txt from every holder, through the association that its find returns. The
    // conversation stays open meanwhile, so the lists that it keeps in memory have to follow.
    for (const { id: holder, find, remove } of dataHolders) {
      const [association] = await find(a)
      await Result.orThrow(remove({ ...association!, holder }, a))
    }
    // Makes the open split save its list. If that list still held a.txt, this save would write the
    // detached file back. Sending had deselected b.txt, so the toggle selects it, and the row
    // below reads true.
    await attachmentsStore.toggleAttachmentSelection(b)
    expect((await fetchConversationTextChatSplitById(splitId)).unwrap()?.attachments).toEqual([{ id: b, isSelected: true }])
    // The leaf is the reply, so its parent is the prompt that carried both files. It must have
    // lost a.txt in the tree in memory too.
    expect(split.tree.findNodeInTree(split.leafNode!.branchParentId!)?.attachments?.map(({ id }) => id)).toEqual([b])
    await vi.waitFor(() => expect(ofProject()).toEqual([]))
  })

  it('go with the prompt that waits for them, and to the neighbours, when the conversation is left meanwhile', async () => {
    const isRead = Promise.withResolvers<void>()
    onTestFinished(openRoomForTest({ webReaders: [{ id: 'test', order: 1, kinds: ['webpage'], isReady: () => true, readPage: url => isRead.promise.then(() => page(url)) }] }))
    const { split, splitId, session } = await world.openNewChat()
    const neighbour = (await session.addNewSplit()).id
    void useSplitAttachmentsStore(splitId).attachmentsStore.attachLinks(['https://a.org/parrots', 'https://a.org/hawks'])
    // Not awaited: sending waits for the pages, which are released only after the conversation has
    // been left. Waiting here would block the test.
    const sent = split.submitAndSync({ prompt: 'Who eats what?' })
    // Once the conversation is no longer transient, sending is under way. Only then is it left for
    // a new one.
    await vi.waitFor(() => expect(session.activeConversation.isTransient).toBe(false))
    session.startTransientConversation({})
    isRead.resolve()
    await sent
    await world.untilIdle(split)
    expect(JSON.stringify(world.chatRequests()[0])).toContain('https://a.org/parrots')
    // Asks the database, since neither split belongs to the active conversation any more.
    const selected = async (id: string) => (await fetchConversationTextChatSplitById(id)).unwrap()?.attachments?.map(({ isSelected }) => isSelected)
    // The split that sent has used both pages, so they are deselected there. The neighbour has
    // sent nothing, and both wait in it selected.
    expect([await selected(splitId), await selected(neighbour)]).toEqual([[false, false], [true, true]])
  })

  it('wait for the next new conversation when theirs is left before they are read', async () => {
    const { session, splitId } = await world.openNewChat()
    await session.saveActiveConversation()
    const { id } = session.activeConversation
    // Starts a new conversation, adds a file to its first split and leaves before the file is
    // read. The store is taken before leaving, so the file belongs to the conversation that is
    // left. The result has the form in which a split keeps its attachments, so it can be compared
    // with them directly.
    const attach = async (name: string, leave: () => unknown) => {
      session.startTransientConversation({})
      const added = useSplitAttachmentsStore(session.availableSplits[0]!.id).attachmentsStore.addAttachmentFiles([file(name, name)])
      await leave()
      return (await added).unwrap().map(({ id }) => ({ id, isSelected: true }))
    }
    const kept = await attach('a.txt', () => session.loadConversation({ conversationTextId: id }))
    // The file also waits while the user writes in the other conversation.
    const composer = effectScope()
    // Runs in a scope of its own, so that stop ends it before the rest of the test. Typing in the
    // loaded conversation must neither use up the waiting file nor drop it from the draft.
    composer.run(() => useStoredPrompt(splitId))
    useSplitPrompt(splitId).value = 'Hello'
    expect(JSON.parse(useDraft(() => 'files:new').value!)).toEqual(kept)
    composer.stop()
    expect((await fetchConversationTextChatSplitById(splitId)).unwrap()?.attachments).toBeNull()
    // Two new conversations start here, one inside attach and one on leaving. The second receives
    // b.txt and nothing else: a.txt waited for the next new conversation, and that was the first
    // of the two.
    const taken = await attach('b.txt', () => session.startTransientConversation({}))
    expect(session.availableSplits[0]!.attachments).toEqual(taken)
    // The files of a removed split go to no other one.
    const neighbour = await session.addNewSplit({ isSyncOn: false })
    const added = useSplitAttachmentsStore(neighbour.id).attachmentsStore.addAttachmentFiles([file('c.txt', 'c')])
    // The split goes while its file is still being read. When the file is ready, the remaining
    // split must keep exactly the list that it had.
    await session.removeSplit(neighbour.id)
    await added
    expect(session.availableSplits[0]!.attachments).toEqual(taken)
  })

  it('keep their order, whichever is ready first, in a neighbour too', async () => {
    const [slow, quick] = ['https://a.org/slow', 'https://a.org/quick']
    const isRead = Promise.withResolvers<void>()
    onTestFinished(openRoomForTest({ webReaders: [{ id: 'test', order: 1, kinds: ['webpage'], isReady: () => true, readPage: url => (url === slow ? isRead.promise : Promise.resolve()).then(() => page(url)) }] }))
    const { splitId, session } = await world.openNewChat()
    const stores = [splitId, (await session.addNewSplit()).id].map(id => useSplitAttachmentsStore(id).attachmentsStore)
    // Attached through the first split alone. The neighbour must show the same pages in the same
    // order.
    void stores[0]!.attachLinks([slow, quick])
    const names = () => stores.map(({ all }) => all.map(({ name }) => name))
    await vi.waitFor(() => expect(names()).toEqual([[quick], [quick]]))
    isRead.resolve()
    // The slow page comes in last but moves to the front, because it was named first.
    await vi.waitFor(() => expect(names()).toEqual([[slow, quick], [slow, quick]]))
    // Files that are added together are sorted by name, with numbers compared as numbers: given as
    // (2), (10) and none, they come out as none, (2), (10). Compared as plain text, (10) would
    // stand before (2). The two pages at the front are skipped in the check.
    await stores[0]!.addAttachmentFiles(['Scan (2).txt', 'Scan (10).txt', 'Scan.txt'].map(name => file(name, name)))
    expect(names()[0]!.slice(2)).toEqual(['Scan.txt', 'Scan (2).txt', 'Scan (10).txt'])
  })
})

it('packs each kind in its own way, and pictures that were stored as documents as pictures', async () => {
  await store({ id: 'text', name: 'Budget.xlsx' }, 'Sheet: Sheet1\n=1+2')
  // The row calls this a document of type image/webp, yet it is expected among the pictures as
  // image/png. The content decides, not what the row says.
  await store({ id: 'old', metadata: { type: 'image/webp' } }, PNG)
  // A video stored as a document shows up in no part, and the warning about unreadable files does
  // not name it either.
  await store({ id: 'film', metadata: { type: 'video/mp4' } })
  await store({ id: 'page', type: 'webpage' }, 'Key Metadata:')
  await store({ id: 'talk', type: 'youTubeLink' }, 'Title: Talk')
  await store({ id: 'lost' })
  // Leaves a row whose file is gone. The attachment is left out of the parts and named in the
  // warning.
  storedFiles.delete(`${PATH}/lost.txt`)
  // An empty file is treated differently from a missing one: it keeps its place in the file part,
  // with nothing between the tags, and is named in the warning as well.
  await store({ id: 'emptied' }, '')
  const all = ['text', 'old', 'film', 'page', 'talk', 'lost', 'emptied'].map(id => ({ id, isSelected: true }))
  const toast = vi.spyOn(useAppToast(), 'add').mockClear()
  expect(await buildAttachmentPromptParts(all, PATH)).toEqual({
    filePart: '<FILES>\n<FILE_NAME>\nBudget.xlsx\n</FILE_NAME>\n<FILE_CONTENT>\nSheet: Sheet1\n=1+2\n</FILE_CONTENT>\n\n<FILE_NAME>\nemptied\n</FILE_NAME>\n<FILE_CONTENT>\n\n</FILE_CONTENT>\n</FILES>',
    webpagePart: expect.stringContaining('Key Metadata:'),
    youTubeLinkPart: expect.stringContaining('Title: Talk'),
    imageParts: [{ type: 'image', image: PNG.toBase64(), mediaType: 'image/png' }],
    pictureNames: ['old'],
  })
  expect(await buildAttachmentPromptParts([{ id: 'text', isSelected: false }], PATH)).toEqual({})
  // Earlier attachments go along with every prompt, but the warning comes once.
  await buildAttachmentPromptParts(all, PATH)
  await vi.waitFor(() => expect(toast.mock.calls).toMatchObject([[{ severity: 'warn', summary: 'The model did not get lost, emptied: the files cannot be read.' }]]))
})

it('reads contacts to their end, however large their photos are', async () => {
  // The photo takes 5000 characters, five times the limit given below. The note behind it must
  // still be read, so the data of the photo may not use up the limit.
  await store({ id: 'phone' }, `BEGIN:VCARD\nPHOTO;ENCODING=BASE64:${'A'.repeat(5000)}\nNOTE:Ann`)
  expect(await readAttachmentText({ attachmentsPath: PATH, fileId: 'phone.txt', maxChars: 1000 })).toMatch(/NOTE:Ann$/)
})

it('sends a GIF as its first picture, as large as the other pictures of the request allow', async () => {
  const drawn: object[] = []
  // Takes the place of the worker that draws pictures. It records each request without the picture
  // and answers with a PNG. The answer is delayed by setTimeout, as a real worker never answers
  // before postMessage has returned.
  vi.stubGlobal('Worker', class extends EventTarget {
    terminate() {}
    postMessage({ picture, ...request }: { picture: Blob }) {
      drawn.push(request)
      setTimeout(() => this.dispatchEvent(new MessageEvent('message', { data: new Blob([PNG], { type: 'image/png' }) })))
    }
  })
  await store({ id: 'moving', type: 'image' }, 'GIF89a')
  const photos = Array.from({ length: 8 }, (_, index) => ({ id: `photo${index}`, isSelected: true }))
  // The files hold only their ids; it is the size in the metadata, 4,000,000 bytes for each photo,
  // that makes them large.
  await Promise.all(photos.map(({ id }) => store({ id, type: 'image', metadata: { size: 4_000_000 } })))
  const attached = [{ id: 'moving', isSelected: true }]
  // Packs the same GIF alone, beside eight photos and alone again. Only two drawings are recorded
  // for the three rounds, so the third uses the picture of the first.
  for (const together of [attached, [...photos, ...attached], attached])
    expect(await buildAttachmentPromptParts(attached, PATH, undefined, { together })).toMatchObject({ imageParts: [{ image: PNG.toBase64(), mediaType: 'image/png' }] })
  // Beside the eight photos the GIF may take 937,500 bytes, a quarter of the 3,750,000 that it
  // gets alone.
  expect(drawn).toMatchObject([{ isPhoto: false, mostBytes: 3_750_000 }, { isPhoto: false, mostBytes: 937_500 }])
})

describe('folders that the model looks into', () => {
  const read: string[][] = []
  // Builds only those parts of a middleware context that these tests need. The cast hides what is
  // absent, so a field that the collecting code newly reads is undefined here until it is added.
  // The given attachmentsContext is spread last and can override the path and the mode.
  const request = (attachmentsContext: object, canCallTools = true, lineageMessageNodes: object[] = []) => ({
    lineageMessageNodes,
    messages: [],
    extraContext: { attachmentsContext: { attachmentsPath: PATH, mode: 'dynamic', ...attachmentsContext }, splitLanguageModelInfoMetadata: { languageModel: { metadata: { purpose: { tools: canCallTools } } } } },
    modelUsageSourceMetadata: { chatSplitId: 'chat' },
    signal: new AbortController().signal,
    report: ({ attachments }: { attachments?: { readIds?: string[] } }) => void read.push(attachments?.readIds ?? []),
  }) as unknown as MiddlewareContext

  it('are described in the request, with tools that read them', async () => {
    const folder = (await saveAttachmentsStudioFolder({ name: 'Birds', folderParentId: null })).unwrap().id
    const below = (await saveAttachmentsStudioFolder({ name: 'Owls', folderParentId: folder })).unwrap().id
    await store({ id: 'long', folderId: below }, 'x'.repeat(50_000))
    await store({ id: 'picture', type: 'image', folderId: folder, metadata: { type: 'image/png' } }, '\x89PNG')
    await store({ id: 'outside' })
    // The message that carries this file stands above the shield, and the file lies in no chosen
    // folder. So the model must not reach it, and reading it below answers that it is not found.
    const aboveShield = [{ role: 'user', attachments: [{ id: 'outside', isSelected: true }] }, { role: 'assistant', contextShieldInfo: { isEnabled: true } }, { role: 'user' }]
    // Only Birds is chosen, but Owls inside it counts too, which makes two attachments: the long
    // text and the picture. The unknown folder id is passed over without an error.
    const { messages, extraContext } = await collectDynamicAttachments(request({ dynamicSelection: { includeAllAttachments: false, folderIds: [folder, 'gone'] } }, true, aboveShield))
    expect(messages).toMatchObject([{ role: 'system', content: expect.stringMatching(/totalAttachments: 2\n[\s\S]*"path": "Birds",[\s\S]*"path": "Birds \/ Owls"/) }])
    const call = (name: string, input: object) => extraContext.toolsContext!.tools![`__VORN_attachments_${name}`]!.execute!(input as never, {} as never)
    // Without maxChars a reading ends after 20,000 of the 50,000 characters and says that it was
    // cut. With a limit of 60,000 the whole text fits, and truncated is false.
    expect(await call('read', { attachmentId: 'long' })).toMatchObject({ text: 'x'.repeat(20_000), truncated: true })
    expect(await call('read', { attachmentId: 'long', maxChars: 60_000 })).toMatchObject({ text: 'x'.repeat(50_000), truncated: false })
    expect(await call('read', { attachmentId: 'outside' })).toEqual({ error: 'Attachment not found', attachmentId: 'outside' })
    // The answer of the tool holds no data of the picture. Its id is reported instead, and it is
    // the only one that is: the readings of the text and the failed reading add nothing to the
    // list checked below.
    expect(await call('read', { attachmentId: 'picture' })).toMatchObject({ contentType: 'image', dataUrl: null })
    expect(await call('folder_list', { folderId: below })).toMatchObject({ folder: { name: 'Owls' }, attachments: [{ id: 'long', longDescription: null }] })
    expect(read).toEqual([['picture']])
  })

  it('hold in the default one what lies in none, as after an import', async () => {
    await store({ id: 'imported', folderId: null })
    const { extraContext } = await collectDynamicAttachments(request({ dynamicSelection: { includeAllAttachments: true, folderIds: [] } }))
    const { folders } = await extraContext.toolsContext!.tools!.__VORN_attachments_folders_list!.execute!({}, {} as never) as { folders: { id: string }[] }
    // The row still has no folder of its own. The first folder of the list, Misc, shows and counts
    // it all the same, so the model can find it.
    expect(await extraContext.toolsContext!.tools!.__VORN_attachments_folder_list!.execute!({ folderId: folders[0]!.id }, {} as never)).toMatchObject({ folder: { name: 'Misc', attachmentCount: 1 }, attachments: [{ id: 'imported' }] })
  })

  it('give way to the selected attachments where the model cannot call tools', async () => {
    const dynamicSelection = { includeAllAttachments: true, folderIds: [] }
    await store({ id: 'a' })
    const toast = vi.spyOn(useAppToast(), 'add').mockClear()
    // Sent twice, to show that the same warning does not come again with the next prompt.
    const send = () => collectDynamicAttachments(request({ attachments: [{ id: 'a', isSelected: true }], dynamicSelection }, false))
    await send()
    const { extraContext } = await send()
    expect(toast.mock.calls).toMatchObject([[{ severity: 'warn', detail: expect.stringContaining('cannot call tools') }]])
    // The request falls back to the selected attachments: the mode becomes push and the choice of
    // folders is gone.
    expect(extraContext.attachmentsContext).toEqual({ attachments: [{ id: 'a', isSelected: true }], attachmentsPath: PATH, mode: 'push' })
    // With nothing selected there is nothing to fall back on, so the request fails instead of
    // going out silently without the attachments.
    await expect(collectDynamicAttachments(request({ dynamicSelection }, false))).rejects.toThrow('cannot call tools')
  })
})

describe('pages and videos', () => {
  it('come into the library once, and each that cannot be read says why', async () => {
    const asked: string[] = []
    onTestFinished(openRoomForTest({ webReaders: [{
      id: 'test',
      order: 1,
      kinds: ['webpage', 'youTubeLink'],
      isReady: () => true,
      // Records the pages only; videos go through readVideo and do not count in asked. Every page
      // that can be read reports the same final address, as if the links had been redirected
      // there.
      async readPage(address) {
        asked.push(address)
        if (address.endsWith('closed'))
          throw new Error('The page refuses')
        return page('https://a.org/final')
      },
      readVideo: async id => ({ status: 200, id, title: 'Talk', transcript: [] }),
    }] }))
    const { splitId } = await world.openNewChat()
    const { attachmentsStore } = useSplitAttachmentsStore(splitId)
    // Four links lead to three results: the first two end at the same page and become one
    // attachment, the third fails and stays among the arriving with its reason, and the last is a
    // video.
    await attachmentsStore.attachLinks(['https://a.org/one', 'https://a.org/two', 'https://a.org/closed', 'https://youtu.be/abcdefghijk'])
    expect(attachmentsStore.attachments.webpages).toMatchObject([{ name: 'https://a.org/final', isSelected: true }])
    expect(attachmentsStore.attachments.youTubeLinks).toMatchObject([{ name: 'Talk' }])
    expect(attachmentsStore.arriving).toMatchObject([{ name: 'https://a.org/closed', state: 'failed', error: 'The page refuses' }])
    // The www, the slash at the end and the fragment make no difference: the page is recognised as
    // the stored one and not read again. So asked stays at three, from the links one, two and
    // closed.
    await attachmentsStore.attachLinks(['https://www.a.org/final/#top'])
    expect(asked).toHaveLength(3)
    expect((await fetchAllAttachments()).unwrap()).toHaveLength(2)
    // A page may have changed since it was read, so it is read again.
    await getWorkspaceDb().update(schemaAttachments).set({ createdAt: new Date(Date.now() - 120_000).toISOString() })
    await attachmentsStore.attachLinks(['https://a.org/final', 'https://youtu.be/abcdefghijk'])
    // The page is stored a second time beside its older row, while the video, just as old, gets no
    // second row: two pages and one video.
    expect((await fetchAllAttachments()).unwrap()).toHaveLength(3)
  })

  // The second and third contents are not empty strings: one is a linked picture with a rule below
  // it, the other a non-breaking space beside a picture. A check of the length alone would let
  // both through.
  it.each([
    ['nothing', '', 'markdown'],
    ['pictures alone', '[![](https://a.org/logo.png)](https://a.org)\n\n---', 'markdown'],
    ['empty paragraphs', '<p>&nbsp;</p><img src="a.png">', 'html'],
  ] as const)('are not attached when there is %s to read', async (_, content, contentFormat) => {
    onTestFinished(openRoomForTest({ webReaders: [{ id: 'test', order: 1, kinds: ['webpage'], isReady: () => true, readPage: async url => ({ ...page(url), data: { ...page(url).data, content, contentFormat } }) }] }))
    const { attachmentsStore } = useSplitAttachmentsStore((await world.openNewChat()).splitId)
    await attachmentsStore.attachLinks(['https://a.org/login'])
    expect(attachmentsStore).toMatchObject({ all: [], arriving: [{ state: 'failed', error: 'The page holds no text that can be read. It may want a login.' }] })
  })

  it('say when a video has no transcript, and look for it again', async () => {
    const toast = vi.spyOn(useAppToast(), 'add').mockClear()
    const readVideo = vi.fn<NonNullable<WebReader['readVideo']>>(async id => ({ status: 200, id, title: 'Talk', transcript: [] }))
    onTestFinished(openRoomForTest({ webReaders: [{ id: 'test', order: 1, kinds: ['youTubeLink'], isReady: () => true, readVideo }] }))
    const { attachmentsStore } = useSplitAttachmentsStore((await world.openNewChat()).splitId)
    const attach = () => attachmentsStore.attachLinks(['https://youtu.be/abcdefghijk'])
    await attach()
    expect(toast.mock.lastCall).toMatchObject([{ severity: 'warn', detail: 'Talk: This video has no transcript. The model gets only its title.' }])
    // Holds for one call, so the first round of the loop fails and the second again finds a video
    // without a transcript. Neither may add a second attachment or lose the first.
    readVideo.mockRejectedValueOnce(new Error('offline'))
    for (let count = 0; count < 2; count++)
      await attach()
    expect(attachmentsStore.all).toHaveLength(1)
    readVideo.mockResolvedValue({ status: 200, id: 'abcdefghijk', title: 'Talk', transcript: [{ text: 'Hello', offset: 0, duration: 1 }] })
    await attach()
    await attach()
    // One call for the first attaching, two in the loop and one that brings the transcript. The
    // fifth attaching asks no more, since the transcript is now stored.
    expect(readVideo).toHaveBeenCalledTimes(4)
    expect(attachmentsStore.all).toHaveLength(1)
    // The transcript has come into the file of the one attachment that was there from the start or
    // took its place; the list still has a single entry.
    expect(await storedFiles.get(`${PATH}/${attachmentsStore.all[0]!.fileId}`)!.text()).toContain('Hello')
  })

  it('are pictures where a picture lies behind the address', async () => {
    // The reader returns a file along with the data of the page. The file wins: the attachment is
    // a picture with the name of the file, and the address is kept in its metadata.
    onTestFinished(openRoomForTest({ webReaders: [{ id: 'test', order: 1, kinds: ['webpage'], isReady: () => true, readPage: async url => ({ ...page(url), file: { name: 'owl.png', type: 'image/png', bytes: PNG } }) }] }))
    const { splitId } = await world.openNewChat()
    const { attachmentsStore } = useSplitAttachmentsStore(splitId)
    await attachmentsStore.attachLinks(['https://a.org/owl.png'])
    expect(attachmentsStore.attachments.images).toMatchObject([{ name: 'owl.png', isSelected: true, metadata: { url: 'https://a.org/owl.png' } }])
  })
})
