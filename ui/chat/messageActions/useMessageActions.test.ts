/*
 * Tries out what users do to messages, in a chat world that is started anew for each test. Most
 * tests go through the actions of a split and then look at its message tree, at the rows in the
 * database or at the requests that reached a model. Many start from the same branched chat, and
 * those about interrupted work use a slow model and leave a promise open while something else
 * happens. Composables run through inProgram, whose effect scope ends before the world does.
 */
import type { MessageNode } from '../tree/messageNode.ts'
import { eq } from 'drizzle-orm'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createApp, effectScope } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { startChatWorld } from '#test/chatWorld.ts'
import { Result } from '#ui/core/result.ts'
import { deleteConversationTexts } from '#ui/data/conversations/conversationTexts.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { fetchChatSplitMessages } from '#ui/data/conversations/messages.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { readConversationBundle } from '#ui/data/exchange/conversationBundle.ts'
import { schemaConversationTextMessages, schemaConversationTextMessageToolCalls, schemaConversationTextProjects, schemaConversationTexts, schemaLiveContextResults } from '#ui/data/schema/schema.ts'
import { useSplitChatActions } from '../conversationActions/useSplitChatActions.ts'
import { showAgain, useShownMessages } from '../messages/useShownMessages.ts'
import { textToSummarize } from '../send/contextShieldSummary.ts'
import { useSplit } from '../send/split.ts'
import { describeLostShields } from './deletedShields.ts'
import { streamSplitOneOffMessage } from './streamSplitOneOffMessage.ts'
import { useMessageActions } from './useMessageActions.ts'

/**
 * Vitest moves vi.mock above the imports, so what its factory refers to has to be made by
 * vi.hoisted, which runs as early.
 */
const afterReadingRows = vi.hoisted(() => vi.fn())
// Replaces one function and keeps the rest of the module. The hook runs when the rows are read but
// not yet handed over, so a test can make them outdated at just that moment. Unless a test gives
// it something to do, it changes nothing.
vi.mock(import('#ui/data/conversations/chatSplits.ts'), async (importOriginal) => {
  const original = await importOriginal()
  return { ...original, async findConversationTextChatSplitWithMessagesById(id) {
    const found = await original.findConversationTextChatSplitWithMessagesById(id)
    await afterReadingRows()
    return found
  } }
})

let world: Awaited<ReturnType<typeof startChatWorld>>
let scope = effectScope()
beforeEach(async () => {
  world = await startChatWorld()
  scope = effectScope()
})
afterEach(() => {
  // Ends watchers and other effects first, while the world they work on still exists.
  scope.stop()
  return world.stop()
})

const textOf = ({ content }: Pick<MessageNode, 'content'>) => getMessageContentText(content)

/**
 * Composables that inject something, such as the router, need the context of an app. The scope
 * collects their effects, so that afterEach can stop them without a mounted component.
 */
function inProgram<T>(use: () => T): T {
  // The history in memory needs no browser, and the one route matches every path.
  const router = createRouter({ history: createMemoryHistory(), routes: [{ path: '/:all(.*)', component: {} }] })
  return createApp({}).use(router).runWithContext(() => scope.run(use)!)
}

const actionsOf = (splitId: string) => inProgram(() => useMessageActions(splitId))

/** A chat with a prompt, its reply, and under that three branches: a, b with b1 and b2 below it, c. */
async function openBranchedChat() {
  const { split, splitId, session } = await world.openNewChat()
  await split.submitAndSync({ prompt: 'Hello' })
  await world.untilIdle(split)
  // Read only after the reply has ended: the leaf is then the finished reply, under which the
  // branches are hung.
  const fork = split.leafNode!
  const add = async (text: string, parent: MessageNode) => (await split.tree.appendAndSaveMessageNode({ role: 'user', content: [{ type: 'text', text }] }, parent)).unwrap()
  const a = await add('a', fork)
  const b = await add('b', fork)
  const c = await add('c', fork)
  // Comes before b2, so below "b" it has index 0 and b2 has index 1.
  await add('b1', b)
  const b2 = await add('b2', b)
  return { split, splitId, session, actions: actionsOf(splitId), fork, messages: { a, b, c, b2 } }
}

it.each([
  { deleted: ['a'], shown: 'b2', siblings: ['b', 'c'] },
  // The messages below "b" come after "c", as they are younger.
  { deleted: ['b'], shown: 'b2', siblings: ['a', 'c', 'b1', 'b2'] },
  { deleted: ['b2'], shown: 'b1', siblings: ['a', 'b', 'c'] },
  { deleted: ['a', 'b', 'b2'], shown: 'b1', siblings: ['c', 'b1'] },
] as const)('shows the same branch after $deleted is deleted, as far as it is left', async ({ deleted, shown, siblings }) => {
  const { split, actions, fork, messages } = await openBranchedChat()
  // Index 1 is "b" under the reply and b2 under "b", so each case starts with b2 as the last
  // message shown.
  split.tree.setActiveLineagePathIndexForNode(fork.id, 1)
  split.tree.setActiveLineagePathIndexForNode(messages.b.id, 1)
  await actions.applyMiniMapAction('DELETE_MESSAGES', deleted.map(name => messages[name].id))
  // The chosen indexes have to follow the children. Without "a", "b" stands at 0 instead of 1.
  // Without "b", its children move up behind "a" and "c", and b2 stands at 3.
  expect(split.tree.findNodeInTree(fork.id)!.children.map(textOf)).toEqual(siblings)
  expect(textOf(split.leafNode!)).toBe(shown)
})

it('leaves shut out what a context shield hid when its message is deleted, and says where it cannot', async () => {
  const { split, splitId, actions, fork, messages: { a, b, b2 } } = await openBranchedChat()
  const shield = { isEnabled: true, contextSummary: 'They greeted' }
  for (const node of [b, b2]) {
    await split.tree.updateContextShieldPayload(node.id, shield)
    // The node needs the shield as well as the row, because findDeletedShields looks at the nodes
    // of the tree.
    node.contextShieldInfo = { ...shield }
  }
  // Gives the shield at b2 a message below it, as a shield with nothing below is not counted as
  // lost.
  const below = (await split.tree.appendAndSaveMessageNode({ role: 'user', content: [] }, b2)).unwrap()
  const shields = async () => (await fetchChatSplitMessages(splitId)).filter(({ contextShieldInfo }) => contextShieldInfo?.isEnabled).map(({ id }) => id)
  // No message stands below "a", so no shield is lost with it.
  expect(describeLostShields(splitId, [a.id])).toBeUndefined()
  // The children of "b" would move up to the reply, where "a" and "c" begin, too. A shield there
  // would hide messages from these branches, so it cannot be passed on and the user is warned.
  expect(describeLostShields(splitId, [b.id])).toContain('shield')
  // The message below b2 moves up to "b", which has an enabled shield of its own and keeps it.
  await actions.applyMessageAction('DELETE_CURRENT_MESSAGE', b2)
  expect(await shields()).toEqual([b.id])

  // Now "b" is without a shield, and the message that moved up to it has one.
  await split.tree.updateContextShieldPayload(b.id, { isEnabled: false })
  b.contextShieldInfo = null
  below.contextShieldInfo = { ...shield }
  await split.tree.appendAndSaveMessageNode({ role: 'user', content: [] }, below)
  // All children of "b" go, so no other branch begins there and "b" can take over the shield for
  // the message that is left.
  await actions.applyMiniMapAction('DELETE_MESSAGES', b.children.map(({ id }) => id))
  expect(b.contextShieldInfo).toMatchObject(shield)
  expect([await shields(), fork.contextShieldInfo]).toEqual([[b.id], null])
})

it('copies chosen messages into a new split, one below the other, beside their own conversation only', async () => {
  const { session, splitId, actions, messages } = await openBranchedChat()
  // The messages come from two branches, and "c" is both chosen first and older. Still b2 comes
  // first in the copy.
  const chosen = [messages.c.id, messages.b2.id]
  await actions.applyMiniMapAction('CLONE_INTO_SPLIT', chosen)
  const copy = session.availableSplits.find(({ id }) => id !== splitId)!
  const [first, second, ...others] = await fetchChatSplitMessages(copy.id)
  expect([first!, second!].map(({ content, branchParentId }) => [getMessageContentText(content), branchParentId])).toEqual([['b2', null], ['c', first!.id]])
  expect(others).toEqual([])
  // The new split is not in sync with the first, also when the conversation is opened again.
  const { id } = session.activeConversation
  // Reads the conversation from the database again, which shows that the missing sync was stored
  // and not only set in memory.
  await session.reset()
  await session.loadConversation({ conversationTextId: id })
  expect(session.availableSplits.map(split => [split.id, split.renderingProps.isSyncOn])).toEqual([[splitId, true], [copy.id, false]])

  // Does not wait for the copy, so that another conversation is open by the time it is done. The
  // new split must not turn up there.
  const cloning = actions.applyMessageAction('CLONE_ANCESTORS_TO_NEW_SPLIT', messages.c)
  session.startTransientConversation({})
  await cloning
  expect(session.availableSplits).toHaveLength(1)
})

it('copies into a new conversation all that the messages rest on, where it can be found', async () => {
  const { session, split, actions, messages } = await openBranchedChat()
  const db = getWorkspaceDb()
  const [reply] = split.tree.collectLineageMessageNodesInTree(messages.b2.id).filter(({ role }) => role === 'assistant')
  await db.insert(schemaLiveContextResults).values({ id: 'clock', messageId: reply!.id })
  // Uses the id of the message as the tool's name, which tells later whose call was copied. "a" is
  // not above b2, so its call has to stay behind.
  await db.insert(schemaConversationTextMessageToolCalls).values([reply!, messages.a].map(({ id }) => ({ messageId: id, calls: [{ toolName: id }] })))
  await db.update(schemaConversationTextMessages).set({ liveContextResultsIds: ['clock'] }).where(eq(schemaConversationTextMessages.id, reply!.id))
  // No project has this id, so the copy cannot simply take it over.
  session.activeConversation.projectId = 'deleted'
  await actions.applyMessageAction('CLONE_ANCESTORS_TO_NEW_CONVERSATION', messages.b2)
  // With the original gone, the copy is the only conversation left, and whatever is found below
  // belongs to it.
  await deleteConversationTexts([session.activeConversation.id])

  const [conversation] = await db.select().from(schemaConversationTexts)
  const copy = await readConversationBundle(db, conversation!.id)
  expect(copy.messages.map(textOf)).toEqual(['Hello', expect.any(String), 'b', 'b2'])
  expect([copy.liveContextResults.length, copy.toolCalls.map(({ calls }) => calls)]).toEqual([1, [[{ toolName: reply!.id }]]])
  // The copy has to point to a project that exists, and there is exactly one.
  expect(await db.select().from(schemaConversationTextProjects)).toMatchObject([{ id: conversation!.projectId }])
})

it('copies a reply to read without the marks that its model wrote for the program, and a chat without what is hidden', async () => {
  const { split, splitId, actions, fork } = await openBranchedChat()
  const reply = await split.tree.appendAndSaveMessageNode({ role: 'assistant', content: [{ type: 'text', text: 'Two.\nSOURCE_IDS_USED: [att_1]' }] }, fork)
  const writeText = vi.fn()
  vi.stubGlobal('navigator', { clipboard: { writeText } })
  await actions.applyMiniMapAction('COPY_MESSAGES_AS_MARKDOWN', [reply.unwrap().id])
  // Without the flag "m", "$" matches only at the very end, so nothing may follow "Two.", not even
  // the line with the ids.
  expect(writeText).toHaveBeenCalledWith(expect.stringMatching(/\nTwo\.$/))

  await actions.applyMessageAction('HIDE', fork)
  await inProgram(() => useSplitChatActions(splitId)).copyActiveBranch('md')
  // The replies here repeat the prompt after "You said". The pattern fails if that stands anywhere
  // after "Hello", that is, if the hidden reply was copied.
  expect(writeText.mock.lastCall![0]).toMatch(/Hello(?![\s\S]*You said)/)
})

it.each(['HIDE', 'HIDE_MESSAGES'] as const)('keeps an isolated message from the model when it is hidden as well (%s)', async (action) => {
  const { split, splitId } = await world.openNewChat()
  const actions = actionsOf(splitId)
  const say = async (prompt: string) => {
    await split.submitAndSync({ prompt })
    await world.untilIdle(split)
  }
  await say('Secret')
  const reply = split.leafNode!
  await actions.applyMessageAction('ISOLATE_CONTEXT', reply)
  // Hiding comes second on purpose: it must not replace the isolation that was set before.
  await (action === 'HIDE' ? actions.applyMessageAction(action, reply) : actions.applyMiniMapAction(action, [reply.id]))
  expect(useShownMessages(splitId).hiddenEnd.value?.id).toBe(reply.id)
  await say('Next')
  // Index 1 is the request for "Next". Looks for the words of the reply, as only the reply was
  // isolated.
  expect(JSON.stringify(world.chatRequests()[1])).not.toContain('You said: Secret')
  // showAgain picks the action that fits the message's state. Afterwards the message is visible
  // but still isolated, and not back to normal.
  await actions.applyMessageAction(showAgain(reply), reply)
  expect((await fetchChatSplitMessages(splitId))[1]!.visibility).toBe('isolatedContext')
})

it('shows no prompt again by which the program asks a crew\'s member', async () => {
  const { split, splitId } = await world.openNewChat()
  await split.submitAndSync({ prompt: 'Hello' })
  await world.untilIdle(split)
  // Such a prompt is hidden like one that the user has hidden, and only hiddenFromCrewContext
  // tells them apart.
  await split.tree.appendAndSaveMessageNode({ role: 'user', content: [], visibility: 'hidden', extras: { hiddenFromCrewContext: true } }, split.leafNode!)
  const { hasHiddenMessages, showHiddenMessages } = inProgram(() => useSplitChatActions(splitId))
  const { messages, hiddenEnd } = useShownMessages(splitId)
  expect([hasHiddenMessages(), hiddenEnd.value]).toEqual([false, undefined])
  await showHiddenMessages()
  // The two are the prompt "Hello" and its reply.
  expect(messages.value).toHaveLength(2)
})

it('stops a reply that is deleted while it is written', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { split, splitId } = await world.openNewChat('m-slow')
  await split.submitAndSync({ prompt: 'Count' })
  // Waits for the first words, so that the deletion surely meets a reply that is still being
  // written.
  await vi.waitFor(() => expect(textOf(split.leafNode!)).not.toBe(''), { timeout: 10_000 })
  await actionsOf(splitId).applyMessageAction('DELETE_CURRENT_MESSAGE', split.leafNode!)
  await vi.waitFor(() => expect(split.isStreaming).toBe(false), { timeout: 5000 })
  // Only the prompt is left: the reply must not write itself back when it ends.
  expect(await fetchChatSplitMessages(splitId)).toHaveLength(1)
})

it('keeps a reply that ends while other messages are deleted', async () => {
  const { split, splitId } = await world.openNewChat('m-slow')
  await split.submitAndSync({ prompt: 'Count' })
  await world.untilFirstWords(split)
  const reply = split.leafNode!
  const end = () => {
    split.stopStreaming()
    return world.untilIdle(split)
  }
  // If the deletion read the rows again, the reply would end just after that, and the rows would be outdated.
  afterReadingRows.mockImplementationOnce(end)
  // Deletes the prompt above the reply. The reply is not among the deleted messages, so it goes on
  // and moves up.
  await actionsOf(splitId).applyMessageAction('DELETE_CURRENT_MESSAGE', split.tree.findNodeInTree(reply.branchParentId!)!)
  // Ends the reply after the deletion, if the hook has not done so before.
  await end()
  expect(split.leafNode).toMatchObject({ id: reply.id, extras: { isStreaming: false } })
  expect(textOf(split.leafNode!)).not.toBe('')
})

it('takes no prompt while it sums up what a shield hides, until it is done or stopped', async () => {
  const { session, split, splitId } = await world.openNewChat('m-slow')
  await session.saveActiveConversation()
  const leaf = (await split.tree.appendAndSaveMessageNode({ role: 'user', content: [{ type: 'text', text: 'Hello' }] }, split.leafNode!)).unwrap()
  // Not awaited, as the summary has to be under way while the next prompt is sent.
  const summarized = useSplit(splitId).shield.shieldMessage(leaf, true)
  await vi.waitFor(() => expect(world.chatRequests()).toHaveLength(1))
  await split.submitAndSync({ prompt: 'Next' })
  // Still the one request for the summary: the prompt was turned away.
  expect(world.chatRequests()).toHaveLength(1)
  split.stopStreaming()
  expect(await summarized).toBe(false)
  expect(split.isBusy).toBe(false)
  // A stopped summary leaves the shield off. Otherwise messages would be hidden with nothing to
  // stand for them.
  expect(split.tree.findNodeInTree(leaf.id)!.contextShieldInfo).toEqual({ isEnabled: false, isSummarizing: false })

  const { changeShield, shieldMessage } = useSplit(splitId).shield
  // This time the shield is on before the summary begins, and is switched off while it runs.
  // Stopping must not bring back the earlier state.
  await changeShield(leaf, { isEnabled: true })
  const summarizedAgain = shieldMessage(leaf, true)
  await vi.waitFor(() => expect(world.chatRequests()).toHaveLength(2))
  await changeShield(leaf, { isEnabled: false })
  split.stopStreaming()
  expect(await summarizedAgain).toBe(false)
  expect(split.tree.findNodeInTree(leaf.id)!.contextShieldInfo).toMatchObject({ isEnabled: false })
})

it('never says two things in a row to a model that is asked about a prompt', async () => {
  const { split, fork } = await openBranchedChat()
  // The parent of the reply is the prompt "Hello", so two user messages would follow each other.
  await Result.orThrow(streamSplitOneOffMessage(split, { refId: fork.branchParentId!, newMessage: { role: 'user', content: 'Shorter' } }))
  expect(world.chatRequests().at(-1).messages).toEqual([{ role: 'user', content: 'Hello\n\nShorter' }])
})

it('hides nothing where a model has summed up nothing', async () => {
  const { session, split, splitId } = await world.openNewChat('m-empty')
  await session.saveActiveConversation()
  const leaf = (await split.tree.appendAndSaveMessageNode({ role: 'user', content: [{ type: 'text', text: 'Hello' }] }, split.leafNode!)).unwrap()
  // An empty summary counts as a failure, as a shield would hide the messages above and tell the
  // model nothing about them.
  expect(await useSplit(splitId).shield.shieldMessage(leaf, true)).toBe(false)
  expect(split.tree.findNodeInTree(leaf.id)!.contextShieldInfo).toMatchObject({ isEnabled: false })
})

it('keeps the summary that its user has written while a model was still at one', async () => {
  const { split, actions, fork } = await openBranchedChat()
  const summarizing = actions.applyMessageAction('SET_CONTEXT_SHIELD_SUMMARY', fork)
  // The edit has to come while the model is at work, or the test would not show which of the two
  // summaries wins.
  await vi.waitFor(() => expect(split.tree.findNodeInTree(fork.id)!.contextShieldInfo?.isSummarizing).toBe(true))
  expect(split.isBusy).toBe(true)
  await actions.applyMessageAction('EDIT_CONTEXT_SHIELD_SUMMARY', { ...fork, contextSummary: 'My own' })
  // Lets the model's summary end after the edit, when it could still overwrite the user's text.
  await summarizing
  expect(split.tree.findNodeInTree(fork.id)!.contextShieldInfo).toMatchObject({ contextSummary: 'My own', isSummarizing: false })
})

it('sums up what was said, and not how the program has asked a crew', () => {
  // Builds only the fields that these cases need, hence the cast.
  const message = (id: string, role: string, changes: Partial<MessageNode> = {}) => ({ id, role, content: [{ type: 'text', text: id }], children: [], ...changes }) as unknown as MessageNode
  const lineageMessageNodes = [message('Hello', 'user'), message('Respond as "Eve"', 'user', { visibility: 'hidden', extras: { hiddenFromCrewContext: true } }), message('I am Eve', 'assistant')]
  // The prompt to the crew's member is left out, and the message that gets the shield is itself
  // part of the text.
  expect(textToSummarize({ lineageMessageNodes, targetShieldMessageId: 'I am Eve' })).toBe('Hello\n\nI am Eve')
  // A prompt has a shield where the reply that had it was deleted.
  lineageMessageNodes[0]!.contextShieldInfo = { isEnabled: true, contextSummary: 'They greeted' }
  // The summary takes the place of "Hello", so what an earlier shield hides does not get into the
  // new summary word for word.
  expect(textToSummarize({ lineageMessageNodes, targetShieldMessageId: 'I am Eve' })).toBe('They greeted\n\nI am Eve')
})
