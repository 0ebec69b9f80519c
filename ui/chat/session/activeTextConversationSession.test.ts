/*
 * Drives the active conversation session in a test world and compares what is on screen with what
 * the database holds. Many tests open a new chat, change it through the session or one of its
 * splits, then read the stored rows back or load the conversation again. Several start a save, an
 * added split or a conversion without awaiting it, so that a second action lands in between; the
 * pending promise is awaited before the final reads. Writes that hand back no promise are polled
 * with `vi.waitFor`. The world is shared through one variable that is filled before each test and
 * stopped after it.
 */
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { effectScope } from 'vue'
import { startChatWorld } from '#test/chatWorld.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { useDraft } from '#ui/core/typing/drafts.ts'
import * as chatSplits from '#ui/data/conversations/chatSplits.ts'
import { fetchConversationTextChatSplitById, fetchConversationTextWithChatSplits } from '#ui/data/conversations/chatSplits.ts'
import { createNewConversationText, fetchConversationTextById } from '#ui/data/conversations/conversationTexts.ts'
import { moveSplitToNewConversation } from '#ui/data/exchange/copyConversation.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { useSplit } from '../send/split.ts'
import { useLanguageModelInfoStore } from '../split/languageModelInfoStore.ts'
import { promptDraftKey, useStoredPrompt } from '../split/useStoredPrompt.ts'
import { useSplitPrompt } from './splitState.ts'

// The appearance store needs a document.
vi.mock('#ui/kit/appearance/appearanceStore.ts', () => ({ useAppearanceStore: () => ({ switchToNormalMode: () => {} }) }))

/**
 * Filled by `beforeEach`, so it can be read only inside hooks and tests, not while the tests are
 * being registered.
 */
let world: Awaited<ReturnType<typeof startChatWorld>>
beforeEach(async () => world = await startChatWorld())
afterEach(() => world.stop())

/**
 * Reads the stored row instead of the session's copy. A missing row gives undefined, which simply
 * makes a polled expectation try again.
 */
const pathOf = async (splitId: string) => (await fetchConversationTextChatSplitById(splitId)).unwrap()?.extras?.activeLineagePath

it('leaves the branch that is followed alone when something else of a split changes', async () => {
  const { session, split, splitId } = await world.openNewChat()
  await session.saveActiveConversation()
  split.tree.setActiveLineagePathIndexForNode('fork', 1)
  await vi.waitFor(async () => expect(await pathOf(splitId)).toEqual({ fork: 1 }))
  const { id } = session.activeConversation
  // Resetting and loading makes the session take its rows from the database, at a moment when the
  // stored path is still { fork: 1 }.
  await session.reset()
  await session.loadConversation({ conversationTextId: id })

  const again = await world.openSplit(splitId)
  again.tree.setActiveLineagePathIndexForNode('fork', 2)
  await vi.waitFor(async () => expect(await pathOf(splitId)).toEqual({ fork: 2 }))
  // The spread passes on the session's own copy of the extras. Should that copy still say fork 1
  // from the load, the 2 that the tree has stored since must survive both this write and the
  // bookmark below.
  await session.setChatSplitAttributesByKey(splitId, 'extras', { ...session.availableSplits[0]!.extras, syncState: false })
  await session.updateBookmarkedStatusForSplit(splitId, true)
  expect((await fetchConversationTextChatSplitById(splitId)).unwrap()!.extras).toMatchObject({ activeLineagePath: { fork: 2 }, syncState: false, isBookmarked: true })
})

it('saves a conversation with its own splits although another one opens meanwhile', async () => {
  const { session, splitId } = await world.openNewChat()
  const { id } = session.activeConversation
  // Not awaited: the next line replaces the active conversation while the save is under way. The
  // title and the split must still be stored under the id read before, and the new conversation
  // must keep its empty title.
  const saving = session.saveActiveConversation({ titleHint: 'First' })
  session.startTransientConversation({})
  expect(await saving).toBe(true)
  expect((await fetchConversationTextWithChatSplits(id)).unwrap()).toMatchObject({ title: 'First', chatSplits: [{ id: splitId }] })
  expect(session.activeConversation).toMatchObject({ isTransient: true, title: '' })
  expect(session.availableSplits).toMatchObject([{ conversationId: session.activeConversation.id, renderingProps: { isTransient: true } }])
})

it('stores a split that comes while its conversation is being saved', async () => {
  const { session, splitId } = await world.openNewChat()
  const saving = session.saveActiveConversation()
  const added = await session.addNewSplit()
  await saving
  // Read only after both the save and the new split are done. The comparison is exact, so a
  // missing row, a doubled one or another order fails.
  const { chatSplits } = (await fetchConversationTextWithChatSplits(session.activeConversation.id)).unwrap()
  expect(chatSplits.map(({ id }) => id)).toEqual([splitId, added.id])
})

it('lets a new split ask the model that has the conversation already', async () => {
  const { session } = await world.openNewChat('m-tool')
  const { id } = await session.addNewSplit()
  await useSplit(id).sending.initializeChatSplit('test')
  expect(useLanguageModelInfoStore(id).languageModelInfo.modelInfo).toMatchObject({ id: 'm-tool' })
})

it('adds no split to a conversation on its way that may have no other', async () => {
  // `openRoomForTest` returns the function that undoes it, which is handed to `onTestFinished` so
  // that the added kind does not reach later tests.
  onTestFinished(openRoomForTest({ conversationKinds: [{ id: 'solo', storedType: 'solo', flag: 'isCrewSession', order: 9, icon: '', mayAddSplit: () => false }] }))
  const { session } = await world.openNewChat()
  // The callback runs in a microtask, so the old conversation, which may have more splits, is
  // still active when `addNewSplit` is called. Only after waiting for the arrival can it see the
  // kind that refuses; the one split left is the new conversation's own.
  session.arrival = Promise.resolve().then(() => {
    session.startTransientConversation({ isCrewSession: true })
    session.arrival = undefined
  })
  await session.addNewSplit()
  expect(session.availableSplits).toHaveLength(1)
})

it('deletes a split for good also while its row is still being written', async () => {
  const { session, splitId } = await world.openNewChat()
  await session.saveActiveConversation()
  const adding = session.addNewSplit()
  // The new split is looked up right after the call that adds it, so it has to be in the list
  // before its row is written. Awaiting `adding` afterwards gives a late write the chance to bring
  // the row back, which the last check would notice.
  await session.removeSplit(session.availableSplits[1]!.id)
  await adding
  const { chatSplits } = (await fetchConversationTextWithChatSplits(session.activeConversation.id)).unwrap()
  expect(chatSplits.map(({ id }) => id)).toEqual([splitId])
})

it('stores what is chosen for a split while its row is being written', async () => {
  const { session, splitId } = await world.openNewChat()
  // Taken before the spy is set, so that the mock can call the real function without calling
  // itself.
  const { saveConversationTextChatSplit } = chatSplits
  // Both changes fall between the moment the rows are handed over and the moment they are written.
  // One goes through the session's setter, the other is a plain assignment on the split, and both
  // must reach the database.
  vi.spyOn(chatSplits, 'saveConversationTextChatSplit').mockImplementationOnce((rows) => {
    void session.setChatSplitAttributesByKey(splitId, 'systemPrompt', { text: 'Be brief.' })
    session.availableSplits[0]!.agentId = 'agent'
    return saveConversationTextChatSplit(rows)
  })
  await session.saveActiveConversation()
  await vi.waitFor(async () => expect((await fetchConversationTextChatSplitById(splitId)).unwrap()?.systemPrompt).toMatchObject({ text: 'Be brief.' }))
  expect((await fetchConversationTextChatSplitById(splitId)).unwrap()?.agentId).toBe('agent')
})

it('takes along what was written just before a new conversation opened', async () => {
  const { session, splitId } = await world.openNewChat()
  await session.setChatSplitAttributesByKey(splitId, 'attachments', [{ id: 'file', isSelected: true }])
  useSplitPrompt(splitId).value = 'Hello'
  session.startTransientConversation({})
  expect(useSplitPrompt(session.availableSplits[0]!.id).value).toBe('Hello')
  expect(session.availableSplits[0]!.attachments).toEqual([{ id: 'file', isSelected: true }])
})

it('takes along what was written in any chat of a new conversation', async () => {
  const { session, split } = await world.openNewChat()
  split.prompt = 'First'
  // The same text and the same file come twice on purpose. Three chats holding "First", "Second"
  // and "Second" become one split with "First\n\nSecond", and the file is listed once.
  for (const text of ['Second', 'Second']) {
    const { id } = await session.addNewSplit()
    useSplitPrompt(id).value = text
    await session.setChatSplitAttributesByKey(id, 'attachments', [{ id: 'file', isSelected: true }])
  }
  session.startTransientConversation({})
  expect(session.availableSplits.map(({ id, attachments }) => [useSplitPrompt(id).value, attachments])).toEqual([['First\n\nSecond', [{ id: 'file', isSelected: true }]]])
})

it('keeps for no other conversation what was written before a vapor one and sent there', async () => {
  const { session, split, splitId } = await world.openNewChat()
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  // Runs in an effect scope of its own, as it would in a component, so that its watchers end with
  // the test.
  scope.run(() => useStoredPrompt(splitId))
  split.prompt = 'Secret'
  const waiting = useDraft(() => promptDraftKey('new'))
  // The text already waits under the key for new conversations before the vapor one opens. Sending
  // it there must therefore clear this draft and the one for its variables.
  expect(waiting.value).toBe('Secret')
  const values = useDraft(() => 'prompt-variables:new')
  values.value = 'typed for its variables'
  session.startTransientConversation({ isVapor: true })
  const vapor = await world.openSplit(session.availableSplits[0]!.id)
  expect(await vapor.submitAndSync({ prompt: vapor.prompt })).toBe(true)
  await vi.waitFor(() => expect(waiting.value).toBeUndefined())
  session.startTransientConversation({})
  scope.run(() => useStoredPrompt(session.availableSplits[0]!.id))
  expect(values.value).toBeUndefined()
})

it('keeps what was typed and not sent until its conversation opens again', async () => {
  const { session, split, splitId } = await world.openNewChat()
  await session.saveActiveConversation()
  const { id } = session.activeConversation
  split.prompt = 'Half a'
  await session.reset()
  await session.loadConversation({ conversationTextId: id })
  expect((await world.openSplit(splitId)).prompt).toBe('Half a')
})

it('begins a new conversation under an id of its own when the one of the address lies elsewhere', async () => {
  const { session } = await world.openNewChat()
  await session.loadConversation({ conversationTextId: 'elsewhere' })
  // The pattern matches "elsewhere" and the empty string, so neither may be the new id.
  expect(session.activeConversation).toMatchObject({ isTransient: true, id: expect.not.stringMatching(/^(elsewhere)?$/) })
})

it('begins anew with a split that has moved into a conversation of its own', async () => {
  const { session, splitId } = await world.openNewChat()
  await session.saveActiveConversation()
  await session.addNewSplit()
  const moved = (await moveSplitToNewConversation(splitId)).unwrap()
  await session.loadConversation({ conversationTextId: moved.id })
  expect(session.availableSplits.map(({ id }) => id)).toEqual([splitId])
  // The split keeps its id through the move, so whatever is kept under that id must now name the
  // new conversation.
  expect(useSplit(splitId).sending.conversationId).toBe(moved.id)
})

it('always shows a split, and ends the replies of a removed one', async () => {
  const { session, split, splitId } = await world.openNewChat('m-slow')
  await split.submitAndSync({ prompt: 'Count' })
  await vi.waitFor(() => expect(split.isStreaming).toBe(true))
  const { id } = await session.addNewSplit({ initialPrompt: 'Say it again' })
  expect(session.promptHolds.get(id)).toBe('Say it again')
  // With the second split hidden, removing the first would leave nothing to show; the hidden one
  // has to appear again.
  await session.hideSplit(id)
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await session.removeSplit(splitId)
  expect(session.visibleSplits.map(shown => shown.id)).toEqual([id])
  // Ending the slow reply may take longer than the one second that `vi.waitFor` allows by default.
  await vi.waitFor(() => expect(split.isStreaming).toBe(false), { timeout: 5000 })
})

it('says so when the database takes neither a choice nor a deletion, and keeps the chat on screen', async () => {
  const { session, splitId } = await world.openNewChat()
  await session.saveActiveConversation()
  const told = vi.spyOn(useAppToast(), 'add').mockImplementation(() => {})
  // The failure arrives as a resolved value, not as a rejection, so it goes unnoticed unless the
  // session looks at the result.
  const full = Result.err(new Error('database or disk is full'))
  vi.spyOn(chatSplits, 'updateConversationTextChatSplit').mockResolvedValueOnce(full)
  vi.spyOn(chatSplits, 'deleteConversationTextChatSplits').mockResolvedValueOnce(full)
  expect(await session.setChatSplitAttributesByKey(splitId, 'systemPrompt', { text: 'Be brief.' })).toBe(false)
  expect(await session.removeSplit(splitId)).toBe(false)
  expect(session.availableSplits).toMatchObject([{ id: splitId }])
  expect(told.mock.calls.map(([{ summary, detail }]) => [summary, detail])).toEqual([['Could not save this setting', 'database or disk is full'], ['The chat could not be deleted', 'database or disk is full']])
})

it('deletes vapor conversations that were open when the program ended', async () => {
  const { session } = await world.openNewChat()
  for (const id of ['left', 'open'])
    await Result.orThrow(createNewConversationText({ id, title: id, type: 'vapor' }))
  await session.loadConversation({ conversationTextId: 'open' })
  // Loading "open" spares that conversation and removes the other vapor one. The deletion is
  // polled because it may end after the load.
  await vi.waitFor(async () => expect((await fetchConversationTextById('left')).unwrap()).toBeUndefined())
  expect(session.activeConversation).toMatchObject({ id: 'open', isVapor: true })
})

it('keeps a vapor conversation that its user has converted, also when it is left at once', async () => {
  const { session } = await world.openNewChat()
  await session.loadConversation({ conversationTypeMnemonic: 'v' })
  await session.saveActiveConversation({ titleHint: 'Worth keeping' })
  const { id } = session.activeConversation
  const projects = useConversationTextProjectsStore()
  expect(await projects.revealConversationNode(id)).toBe(false)
  // Not awaited, so the reset comes while the conversion is still running. The row must survive
  // with type null, and the projects store, which could not reveal it before, must then find it.
  const converting = session.unVapourizeSession(id)
  await session.reset()
  await converting
  expect((await fetchConversationTextById(id)).unwrap()).toMatchObject({ type: null })
  expect(await projects.revealConversationNode(id)).toBe(true)
})

it('keeps apart what was opened apart from its neighbours, also when the conversation opens again', async () => {
  const { session } = await world.openNewChat()
  // One split is added before the first save and one after it, so the setting is checked on both
  // ways into the database.
  await session.addNewSplit({ isSyncOn: false })
  await session.saveActiveConversation()
  await session.addNewSplit({ isSyncOn: false })
  const { id } = session.activeConversation
  await session.reset()
  await session.loadConversation({ conversationTextId: id })
  expect(session.availableSplits.map(({ renderingProps }) => renderingProps.isSyncOn)).toEqual([true, false, false])
})

it('lets no split follow its neighbours by itself where the kind of the conversation says so', async () => {
  onTestFinished(openRoomForTest({ conversationKinds: [{ id: 'solo', storedType: 'solo', flag: 'isImageStudioSession', mnemonic: 'is', order: 9, icon: '', isSyncOff: true }] }))
  const { session } = await world.openNewChat()
  const areInSync = () => session.availableSplits.map(({ renderingProps }) => renderingProps.isSyncOn)
  await session.loadConversation({ conversationTypeMnemonic: 'is' })
  await session.setChatSplitAttributesByKey(session.availableSplits[0]!.id, 'systemPrompt', { text: 'Be brief.' })
  const attachments = [{ id: 'picture', isSelected: true }]
  // The neighbour's system prompt was set just above, yet the new split starts with null: it takes
  // only the attributes it is given.
  expect(await session.addNewSplit({ initialAttrs: { attachments } })).toMatchObject({ attachments, systemPrompt: null })
  expect(areInSync()).toEqual([false, false])
  await session.saveActiveConversation()
  const { id } = session.activeConversation
  await session.reset()
  await session.loadConversation({ conversationTextId: id })
  expect(areInSync()).toEqual([false, false])
})
