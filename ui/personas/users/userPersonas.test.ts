/*
 * Checks user personas from the store through to the requests that a chat sends. Most of the tests
 * add Mara as the default persona, open a new chat in a simulated chat world, and compare the
 * persona held by the open split with the one stored in its database row. The last tests need no
 * chat: they turn model answers and typed drafts into memories. The order of steps matters
 * throughout, because a split takes over the default at the moment it is opened.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { startChatWorld } from '#test/chatWorld.ts'
import { useSplit } from '#ui/chat/send/split.ts'
import { cleanupSplitState } from '#ui/chat/session/splitState.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { fetchConversationTextChatSplitById } from '#ui/data/conversations/chatSplits.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { chooseUserPersona, findSplitUserPersona, findUserPersona, restoreUserPersona, toggleDefaultUserPersona } from './chat/splitUserPersona.ts'
import { readMemoryAnswer } from './memories/extractMemory.ts'
import { toMemory, toMemoryDraft } from './memories/memoryRecords.ts'
import { useUserPersonasStore } from './userPersonasStore.ts'

let world: Awaited<ReturnType<typeof startChatWorld>>
let closeRoom: () => void
// The world has to run before the room opens. The room is given the two hooks that these tests
// depend on: one restores the persona when a split opens, the other answers who the user is.
beforeEach(async () => {
  world = await startChatWorld()
  closeRoom = openRoomForTest({ openSplit: [restoreUserPersona], answers: { findUserPersona } })
})
// Undoes the setup in reverse order. The promise is returned so that the next test waits until the
// world has stopped.
afterEach(() => {
  closeRoom()
  return world.stop()
})

/**
 * Mara becomes the default before a chat is opened, so chats opened afterwards begin as her.
 */
async function addMara() {
  const store = useUserPersonasStore()
  const mara = (await store.addUserPersona({ name: 'Mara', description: 'Writes release notes', avatarImageDataUrl: null, avatarIconName: null, memories: [] })).unwrap()
  await store.setDefaultUserPersona(mara.id)
  return { store, id: mara.id, versionId: mara.activeVersionId! }
}

it('begins a new chat as the default one, tells models of the memories, and lets go of who was deleted', async () => {
  const { store, id, versionId } = await addMara()
  await store.addMemory(id, { id: 'm', type: 'note', title: 'On call', summary: 'Every third week', detail: 'The rota turns on Tuesdays.' })
  const { session, splitId, split } = await world.openNewChat()
  await split.submitAndSync({ prompt: 'Hello' })
  await world.untilIdle(split)
  // The request carries the title and summary of a memory but not its detail. The detail travels
  // beside it in the extras, under the id of the memory, here `m`.
  const request = JSON.stringify(world.chatRequests()[0])
  expect(request).toContain('<USER_NAME>Mara</USER_NAME>')
  expect(request).toContain('summary=Every third week')
  expect(request).not.toContain('Tuesdays')
  expect((await split.collect('And?')).unwrap().extras.userPersonaDetailsById).toEqual({ m: 'The rota turns on Tuesdays.' })

  // Reads the row from the database and not the state of the open split, since the two may differ.
  // A split without a persona gives null.
  const storedIn = async (chatSplitId: string) => (await fetchConversationTextChatSplitById(chatSplitId)).unwrap()?.userPersonaInfo ?? null
  await store.updateVersion(versionId, { name: 'Mara B.', description: null, avatarImageDataUrl: null, avatarIconName: null, memories: [] })
  // The open split shows the new name at once, while its stored row still has the name from the
  // time it was written.
  expect([findSplitUserPersona(splitId)?.name, (await storedIn(splitId))?.name]).toEqual(['Mara B.', 'Mara'])
  const { id: added } = await session.addNewSplit()
  expect(await storedIn(added)).toMatchObject({ id })

  await store.deleteUserPersonas([id])
  // The splits are cleared by a handler of the deletion, which may still be at work when the
  // deletion itself has returned. Hence the waiting.
  await vi.waitFor(async () => expect([await storedIn(splitId), await storedIn(added)]).toEqual([null, null]))
  expect([findSplitUserPersona(splitId), store.defaultUserPersonaId]).toEqual([undefined, null])
  expect((await split.collect('And?')).unwrap().extras.userPersonaContext).toBeUndefined()

  // An old prompt is edited as who the user is now.
  const { id: conversationTextId } = session.activeConversation
  // The session and the state of the split are dropped first, so that the conversation is really
  // read from the database again and not found in memory.
  await session.reset()
  cleanupSplitState({ chatSplitId: splitId })
  await session.loadConversation({ conversationTextId })
  const reopened = await world.openSplit(splitId)
  const { id: originalMessageId } = reopened.tree.messageTree!.children[0]!
  await useSplit(splitId).branches.saveUserMessageAsBranch({ originalMessageId, editedContent: [{ type: 'text', text: 'Hi' }] })
  // The first request was sent as Mara, the second comes from the edited prompt. It must not name
  // her, although the original message was written under her name.
  expect(world.chatRequests()).toHaveLength(2)
  expect(JSON.stringify(world.chatRequests()[1])).not.toContain('Mara')
})

it('lets the choice of nobody hold in a split that is added', async () => {
  const { id } = await addMara()
  const { session, splitId } = await world.openNewChat()
  expect(findSplitUserPersona(splitId)?.id).toBe(id)
  // Undefined stands for nobody. The added split must take over this choice and not fall back to
  // the default, which is still Mara.
  await chooseUserPersona(splitId, undefined)
  const { id: added } = await session.addNewSplit()
  await world.openSplit(added)
  expect(findSplitUserPersona(added)).toBeUndefined()
})

it('lets an open new chat follow the default, but for who was chosen by hand', async () => {
  const { store, id } = await addMara()
  await store.setDefaultUserPersona(null)
  const { session, splitId } = await world.openNewChat()
  // Switches the default on or off and answers whom the open split has afterwards.
  async function toggle(): Promise<string | undefined> {
    await toggleDefaultUserPersona(id)
    return findSplitUserPersona(splitId)?.id
  }
  // There is no default at first, so the first and third call set Mara and the second and fourth
  // remove her again. The split follows each time.
  expect([await toggle(), await toggle(), await toggle(), await toggle()]).toEqual([id, undefined, id, undefined])
  await toggle()
  const { id: added } = await session.addNewSplit()
  await world.openSplit(added)
  // A split added while Mara is the default begins as her, and it too loses her when the default
  // is switched off.
  expect([findSplitUserPersona(added)?.id, await toggle(), findSplitUserPersona(added)]).toEqual([id, undefined, undefined])
  await chooseUserPersona(splitId, store.findLoaded(id))
  // After a choice by hand the split keeps Mara through both calls, also through the one that
  // removes the default.
  expect([await toggle(), await toggle()]).toEqual([id, id])
})

it('names the tool for memories only where one has more to say', async () => {
  const { store, id } = await addMara()
  const { splitId } = await world.openNewChat()
  // Asks anew on each call, because the answer depends on the memories at that moment. Memory `a`
  // has a title and no detail, so there is nothing to look up; `b` brings a detail, and with it
  // the tool.
  const toolName = async () => (await findUserPersona(splitId))!.context.retrievalToolName
  await store.addMemory(id, { id: 'a', type: 'note', title: 'On call' })
  expect(await toolName()).toBeUndefined()
  await store.addMemory(id, { id: 'b', type: 'note', title: 'Rota', detail: 'It turns on Tuesdays.' })
  expect(await toolName()).toBeDefined()
})

it('takes a failed reading for no deletion', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { store, id } = await addMara()
  const { splitId } = await world.openNewChat()
  // Without its table the list can no longer be read. The search for an unknown id then forces
  // such a reading, which must leave the loaded list and the default as they were.
  await getWorkspaceDb().run('ALTER TABLE userPersonas RENAME TO lost')
  expect((await store.findUserPersonaById('unknown'))).toBeUndefined()
  await restoreUserPersona(splitId)
  expect([findSplitUserPersona(splitId)?.id, store.defaultUserPersonaId]).toEqual([id, id])
})

// Each row has a name, the answer of a model and the memory expected from it. Text around the JSON
// is skipped, titles are trimmed, numbers become text, and an answer that breaks off keeps what
// had arrived. A type that is not known gives no memory.
it.each([
  ['a note', 'Here it is: {"type":"note","title":" Tea ","summary":"No milk","pairs":[]}', { type: 'note', title: 'Tea', summary: 'No milk', detail: null }],
  ['pairs, without the empty ones', '{"type":"structured","title":"Sizes","pairs":[{"key":"Shoe","value":42},{"key":" ","value":""}]}', { type: 'structured', title: 'Sizes', pairs: [{ key: 'Shoe', value: '42' }] }],
  ['an answer that was cut off', '{"type":"note","title":"Tea","detail":"Green, and nev', { title: 'Tea', detail: 'Green, and nev' }],
  ['another kind of answer', '{"type":"poem","title":"Tea"}', undefined],
])('makes a memory of %s', (_, reply, expected) => {
  const draft = readMemoryAnswer(reply)
  const memory = draft && toMemory(draft)
  expected ? expect(memory).toMatchObject(expected) : expect(memory).toBeUndefined()
})

it('names a memory without a title after its first words, and forgets an empty one', () => {
  // The blank space around the summary does not get into the title.
  expect(toMemory(toMemoryDraft({ summary: ' Speaks Welsh \n' }))?.title).toBe('Speaks Welsh')
  expect(toMemory(toMemoryDraft({ type: 'structured' }))).toBeUndefined()
  // No summary repeats the pair: models would still be told of it after the pair was deleted.
  expect(toMemory(toMemoryDraft({ id: 'm', type: 'structured', title: 'Sizes', label: 'Shoe', value: '42' }))).toEqual({ id: 'm', type: 'structured', title: 'Sizes', summary: null, detail: null, pairs: [{ id: 'm', key: 'Shoe', value: '42' }] })
  // What was typed over a memory is known by its draft.
  const sizes = { id: 'm', type: 'structured' as const, title: 'Sizes' }
  // Two drafts of the same memory must be equal, so a draft may contain nothing that differs from
  // call to call, such as a fresh id.
  expect(toMemoryDraft(sizes)).toEqual(toMemoryDraft(sizes))
})
