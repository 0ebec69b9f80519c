/*
 * Drives whole chat turns through the split, its tree and the workspace database, with a test
 * world in place of the model server. In a typical test a chat is opened, a prompt submitted, the
 * split awaited until idle, and then three places are compared: the tree on the screen, the stored
 * rows and the requests that the world recorded. Submitting may return while the reply is still
 * being written, so a check of the finished reply needs the wait for idle first. The world is
 * built anew for each test, while steps and answers added through the room are taken away when
 * their test ends.
 */
import type { MiddlewareContext } from '../request/requestContext.ts'
import type { MessageNode } from '../tree/messageNode.ts'
import { tool } from 'ai'
import { sql } from 'drizzle-orm'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { watch } from 'vue'
import { z } from 'zod'
import { startChatWorld } from '#test/chatWorld.ts'
import { stopAllJobs } from '#ui/core/background/jobs.ts'
import { useStreamingFlag } from '#ui/core/conversations/streamingFlag.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { useDraft } from '#ui/core/typing/drafts.ts'
import { deleteConversationTexts, updateConversationText } from '#ui/data/conversations/conversationTexts.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { fetchChatSplitMessages, updateConversationTextMessage } from '#ui/data/conversations/messages.ts'
import { saveConversationTextMessageRTD } from '#ui/data/conversations/realTimeDataRows.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { moveSplitToNewConversation } from '#ui/data/exchange/copyConversation.ts'
import { useWorkspaceLockStore } from '#ui/data/lock/workspaceLockStore.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { schemaConversationTexts } from '#ui/data/schema/schema.ts'
import { DEFAULT_VORN_WORKSPACE_ID } from '#ui/data/workspaces/workspacePaths.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { USER_PERSONA_MEMORY_TOOL } from '#ui/models/call/internalToolNames.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { withSystemText, withTools } from '../request/requestSteps.ts'
import { withStickyPrompt } from '../request/stickyPrompt.ts'
import { navigateToMessage } from '../session/chatNavigation.ts'
import { cleanupSplitState } from '../session/splitState.ts'
import { useChatSplitOptions } from '../split/chatSplitOptions.ts'
import { useLanguageModelInfoStore } from '../split/languageModelInfoStore.ts'
import { useSplitChoices } from '../split/splitChoices.ts'
import { useStickyPromptStore } from '../split/stickyPromptStore.ts'
import { useSplitSync } from '../split/useSplitSync.ts'
import { generateConversationTitle, nameUntitledConversation } from './conversationTitle.ts'
import { useEditedBranches } from './editedBranches.ts'
import { editDraftKey } from './editedContent.ts'
import { isFragment } from './replyOutcome.ts'
import { useSplit } from './split.ts'
import { moveStreamingMark } from './streamingSplits.ts'

/**
 * One variable serves all tests, so they can't run concurrently in this file: the next setup
 * replaces the world that the previous test has used.
 */
let world: Awaited<ReturnType<typeof startChatWorld>>
beforeEach(async () => world = await startChatWorld())
afterEach(() => world.stop())

/**
 * Takes anything with a content, so the same helper reads nodes of the tree and rows from the
 * database. Comparing the two is how the tests tell what is shown from what is stored.
 */
const textOf = ({ content }: Pick<MessageNode, 'content'>) => getMessageContentText(content)

// The submit is not awaited, because it can't get through before the unlock further down. The very
// same call then has to finish: nobody submits again, and still the reply answers "Hello".
it('keeps what is asked of a locked workspace until the unlock', async () => {
  const { split } = await world.openNewChat()
  const lock = useWorkspaceLockStore()
  await Result.orThrow(lock.configure('secret'))
  await Result.orThrow(lock.lock())
  void split.submitAndSync({ prompt: 'Hello' })
  // That nothing was sent can't be waited for as an event, so the test gives a request 200 ms to
  // slip out before it looks.
  await new Promise(resolve => setTimeout(resolve, 200))
  expect(world.chatRequests()).toEqual([])
  expect((await lock.unlock('secret')).unwrap()).toBe(true)
  await world.untilIdle(split)
  expect(textOf(split.leafNode!)).toBe('You said: Hello')
})

it('says at a reply that its model got only a part of the conversation', async () => {
  const { splitId, split } = await world.openNewChat('m-small')
  // The prompt is over 20,000 characters long for a model whose context size is reported as 2000.
  // Its telling words stand at both ends, so the answer shows that the cut was made in the middle.
  await split.submitAndSync({ prompt: `Begin ${'x'.repeat(20_000)} Who pays?` })
  await world.untilIdle(split)
  // The echo of the model proves what it was really sent. The s flag lets the dots match line
  // breaks, which the shortened prompt may contain around its notice.
  expect(textOf(split.leafNode!)).toMatch(/^You said: Begin.*content truncated.*Who pays\?$/s)
  expect((await fetchChatSplitMessages(splitId)).at(-1)!.extras).toMatchObject({ shortened: { contextSize: 2000 } })
})

it('saves a new conversation with its first prompt, streams the reply and names the conversation', async () => {
  const { session, splitId, split } = await world.openNewChat()
  // The prompt has seven words, and the title expected at the end holds the first six, "Say hello
  // to all of my".
  const prompt = 'Say hello to all of my friends'
  // The second of two quick presses sends nothing.
  await Promise.all([split.submitAndSync({ prompt }), split.submitAndSync({ prompt })])
  await world.untilIdle(split)
  // The title is asked for apart from the reply, so an idle split does not mean that this request
  // has gone out yet.
  await vi.waitFor(() => expect(world.titleRequests()).toHaveLength(1))

  expect(world.chatRequests()).toHaveLength(1)
  expect(world.chatRequests()[0].messages).toEqual([{ role: 'user', content: prompt }])
  const messages = await fetchChatSplitMessages(splitId)
  // The parent ids form the chain of the conversation: the first prompt hangs on nothing, the
  // reply on the prompt. The array must match in length too, so the double press has left no
  // second pair.
  expect(messages).toMatchObject([
    { role: 'user', branchParentId: null, content: [{ type: 'text', text: prompt }] },
    { role: 'assistant', branchParentId: messages[0]!.id, extras: { isStreaming: false, status: null } },
  ])
  expect(textOf(messages[1]! as never)).not.toBe('')
  expect(split.leafNode!.id).toBe(messages[1]!.id)
  // This row is read before the title has arrived, so only its id and its list of streaming splits
  // are compared below. The title is awaited on the session instead.
  const [conversation] = await getWorkspaceDb().select().from(schemaConversationTexts)
  await vi.waitFor(() => expect(session.activeConversation.title).toBe('Say hello to all of my'))
  expect(conversation).toMatchObject({ id: session.activeConversation.id, extras: { streamingChatSplitIds: [] } })
})

// Prompts and replies both branch as siblings under one parent. The test builds two replies to A
// and a second prompt B beside A, loads the tree again and then goes back to A.
it('keeps branches: a resent reply, an edited prompt, and the choice between them', async () => {
  const { split, splitId } = await world.openNewChat()
  await split.submitAndSync({ prompt: 'A' })
  await world.untilIdle(split)
  const { resendMessage, saveUserMessageAsBranch } = useEditedBranches(split)
  const first = split.tree.messageTree!.children[0]!
  expect(await resendMessage(first)).toBe(true)
  // Resending leaves the prompt as it is and adds a reply beside the former one, so the same
  // prompt now has two children.
  expect(first.children).toHaveLength(2)

  // The marks are set on A before it is edited. They belong to that one message, and the check
  // after the reload expects the branch made from it to have neither.
  await split.tree.updateMessageNode(first.id, { extras: { isBookmarked: true, branchLabel: 'Draft' } })
  const edited = await saveUserMessageAsBranch({ originalMessageId: first.id, editedContent: [{ type: 'text', text: 'B' }] })
  expect(edited.isOk).toBe(true)
  // B takes the place of A instead of following it, so the request holds B alone, without A or its
  // replies.
  expect(world.chatRequests().at(-1).messages).toEqual([{ role: 'user', content: 'B' }])

  // Builds the tree from what is stored, so the order of the branches and the choice between them
  // are shown to outlast the objects in memory.
  await split.initializeChatSplit('reload', true)
  expect(split.tree.messageTree!.children.map(textOf)).toEqual(['A', 'B'])
  const { isBookmarked, branchLabel } = split.tree.messageTree!.children[1]!.extras ?? {}
  expect([isBookmarked, branchLabel]).toEqual([undefined, undefined])
  // The path maps a parent to the index of its chosen child. Index 1 at the root is B, and index 1
  // at A is the resent reply. The choice below A is kept although A itself is not on the active
  // branch.
  expect(split.tree.activeLineagePath).toMatchObject({ [`__VORN__ROOT__${splitId}`]: 1, [first.id]: 1 })
  expect(split.leafNode!.id).toBe(edited.unwrap().assistantMessageId)

  // Only the choice at the root changes. From A the path goes on by the index remembered there, so
  // the next request consists of A, its second reply and C.
  split.tree.setActiveLineagePathIndexForNode(`__VORN__ROOT__${splitId}`, 0)
  await split.submitAndSync({ prompt: 'C' })
  await world.untilIdle(split)
  expect(world.chatRequests().at(-1).messages.map(({ content }: { content: string }) => content)).toEqual(['A', 'You said: A', 'C'])
})

it('goes on from the former reply after a new one that has not said a word', async () => {
  const { split } = await world.openNewChat()
  await split.submitAndSync({ prompt: 'A' })
  await world.untilIdle(split)
  const prompt = split.tree.messageTree!.children[0]!
  // The failure ahead is intended, so its log and its notice are silenced. The tuple type keeps
  // the notice spy reachable as the second entry with its own type.
  const spies = [vi.spyOn(console, 'error').mockImplementation(() => {}), vi.spyOn(useAppToast(), 'add').mockImplementation(() => {})] as const
  onTestFinished(() => spies.forEach(spy => spy.mockRestore()))
  // Only the first call is rejected, and later ones hand the context through unchanged. So the
  // resend fails while gathering its context, and prompt B passes the same step without trouble.
  const collect = vi.fn((context: MiddlewareContext) => Promise.resolve(context)).mockRejectedValueOnce(new Error('The files are gone'))
  onTestFinished(openRoomForTest({ requestSteps: [{ id: 'files', order: 1, collect }] }))
  expect(await useEditedBranches(split).resendMessage(prompt)).toBe(false)
  expect(spies[1].mock.calls).toMatchObject([[{ severity: 'error', detail: 'The files are gone' }]])
  await split.submitAndSync({ prompt: 'B' })
  await world.untilIdle(split)
  // The failed reply stays in the tree as a second child, yet the request for B is built from the
  // first one. An empty failed reply in the history would leave the model without an answer to A.
  expect(prompt.children).toHaveLength(2)
  expect(world.chatRequests().at(-1).messages.map(({ content }: { content: string }) => content)).toEqual(['A', 'You said: A', 'B'])
})

it('stays at the failed reply that one looks at while another one is written', async () => {
  const { split } = await world.openNewChat()
  await split.submitAndSync({ prompt: 'A' })
  await world.untilIdle(split)
  const prompt = split.tree.messageTree!.children[0]!
  const { resendMessage } = useEditedBranches(split)
  await resendMessage(prompt)
  // Turns the first of the two replies into a failure from earlier. Its error must not be taken
  // for the outcome of the request that is about to run.
  await split.tree.updateMessageNode(prompt.children[0]!.id, { content: [], extras: { status: 'error', errorMessage: 'Long ago' } })
  const notices = vi.spyOn(useAppToast(), 'add').mockImplementation(() => {})
  onTestFinished(() => notices.mockRestore())
  onTestFinished(openRoomForTest({ requestSteps: [{ id: 'look', order: 1, async collect(context) {
    // Runs while the third reply is being prepared, as if the user had switched to the old failure
    // just then. Whatever reads the active leaf after this point gets another message than the one
    // being written.
    split.tree.setActiveLineagePathIndexForNode(prompt.id, 0)
    return context
  } }] }))
  expect(await resendMessage(prompt)).toBe(true)
  // The resend succeeds, the view stays at child 0, and no notice appears. An outcome read from
  // the active leaf would have found the old error and reported it.
  expect([split.leafNode!.id, notices.mock.calls]).toEqual([prompt.children[0]!.id, []])
})

it('keeps what had arrived when it is stopped, and takes the next prompt', async () => {
  const { split, splitId } = await world.openNewChat('m-slow')
  await split.submitAndSync({ prompt: 'Count' })
  // Stopping before the first words would leave nothing to keep, so the test waits until some text
  // is there. The long timeout allows for the slow model.
  await vi.waitFor(() => expect(textOf(split.leafNode!)).not.toBe(''), { timeout: 10_000 })
  split.stopStreaming()
  await world.untilIdle(split)
  // The stored row is polled, since it is the database and not the tree that counts here. The
  // content must be exactly one text part, so an empty list would not pass.
  await vi.waitFor(async () => expect((await fetchChatSplitMessages(splitId))[1]).toMatchObject({ extras: { isStreaming: false, status: 'aborted' }, content: [{ type: 'text' }] }))
})

// Whether a reply counts as a fragment after a stopped continuation depends on its state before
// it. Cut off twice, it was never whole, so true. Whole first and cut off only while going on, it
// remains a complete reply with an addition, so false.
it.each([
  ['was never whole', 'm-slow', true],
  ['was whole before', 'm-ok', false],
] as const)('tells of a reply that is cut off when it goes on whether it %s', async (_, model, expected) => {
  const { split } = await world.openNewChat(model)
  // Takes the present length as the base and stops only once the text has grown beyond it. For a
  // continuation a mere check for some text would pass at once, before anything new had arrived.
  const cutOff = async () => {
    const before = textOf(split.leafNode!)
    await vi.waitFor(() => expect(textOf(split.leafNode!).length).toBeGreaterThan(before.length), { timeout: 10_000 })
    split.stopStreaming()
    await split.untilFree()
  }
  await split.submitAndSync({ prompt: 'Count' })
  await (model === 'm-slow' ? cutOff() : world.untilIdle(split))
  const reply = split.leafNode!
  // A reply is continued by the model recorded on it. Writing the slow model there gives the
  // second case, whose reply came from the quick one, enough time to be cut off.
  await split.tree.updateMessageNode(reply.id, { modelInfo: { ...reply.modelInfo!, id: 'm-slow' } })
  // Not awaited, because the promise covers the whole continuation and the cut has to happen while
  // it is running.
  void useEditedBranches(split).continueGeneration()
  await cutOff()
  expect(isFragment(split.leafNode!.extras!)).toBe(expected)
})

it('stores what had arrived before another workspace opens', async () => {
  const { split, splitId } = await world.openNewChat('m-slow')
  await split.submitAndSync({ prompt: 'Count' })
  await vi.waitFor(() => expect(textOf(split.leafNode!)).not.toBe(''), { timeout: 10_000 })
  // The text goes on growing while the workspace is being switched, so the stored row is expected
  // to contain this much and may hold more.
  const shown = textOf(split.leafNode!)
  // The switch fails, as the test has no workspace file to open, but stores the reply all the same.
  await useWorkspacesStore().switchWorkspace(DEFAULT_VORN_WORKSPACE_ID).catch(() => {})
  expect((await fetchChatSplitMessages(splitId))[1]).toMatchObject({ content: [{ text: expect.stringContaining(shown) }] })
  // Ends the slow reply before the world it streams from is torn down.
  split.stopStreaming()
  await world.untilIdle(split)
})

it('has stored a running reply when the page may go', async () => {
  const { split, splitId } = await world.openNewChat('m-slow')
  await split.submitAndSync({ prompt: 'Count' })
  await vi.waitFor(() => expect(textOf(split.leafNode!)).not.toBe(''), { timeout: 10_000 })
  const shown = textOf(split.leafNode!)
  // Once this promise resolves, the page may go. The row is therefore read straight away, without
  // polling: a write that came later would be lost with the page.
  await stopAllJobs()
  expect((await fetchChatSplitMessages(splitId))[1]).toMatchObject({ content: [{ text: expect.stringContaining(shown) }], extras: { status: 'aborted' } })
})

it('gives the prompt back when it could not be stored', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { split } = await world.openNewChat()
  await split.submitAndSync({ prompt: 'First' })
  await world.untilIdle(split)
  // From here on each insert of a message fails in the database itself, while reading and updating
  // still work. The first exchange is stored before, so the failure meets a conversation that
  // already exists.
  await getWorkspaceDb().run(sql`CREATE TRIGGER isFull BEFORE INSERT ON conversationTextMessages BEGIN SELECT RAISE(ABORT, 'disk is full'); END`)
  // The text has to stand in the composer as well as in the call. The composer is emptied on the
  // way, and the check is that the failed insert brings the text back.
  split.prompt = 'Second'
  await split.submitAndSync({ prompt: split.prompt })
  await world.untilIdle(split)
  expect(split.prompt).toBe('Second')
})

it('writes on in a conversation that another window has deleted', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { session, split, splitId } = await world.openNewChat()
  await split.submitAndSync({ prompt: 'First' })
  await world.untilIdle(split)
  // Deletes in the database alone, as another window would. The session here still holds the
  // conversation and its tree and knows nothing of the deletion.
  await deleteConversationTexts([session.activeConversation.id])
  await split.submitAndSync({ prompt: 'Second' })
  await world.untilIdle(split)
  // All four messages are expected, not only the new pair. Storing "Second" alone would leave it
  // hanging on a parent that is gone.
  expect((await fetchChatSplitMessages(splitId)).map(({ content }) => textOf({ content }))).toEqual(['First', 'You said: First', 'Second', 'You said: Second'])
})

it('leaves in the composer what is typed while a prompt is on its way', async () => {
  const { split } = await world.openNewChat()
  split.prompt = 'Hello'
  const sent = split.submitAndSync({ prompt: split.prompt })
  // Typed after the submit has begun but before it is through. The composer then reads "HelloAnd
  // then". Only the sent "Hello" may be taken away, so emptying the whole field would lose "And
  // then".
  split.prompt += 'And then'
  await sent
  await world.untilIdle(split)
  expect(split.prompt).toBe('And then')
})

it('gives the prompt back as it was written when its model is gone', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { split } = await world.openNewChat()
  await split.submitAndSync({ prompt: 'First' })
  await world.untilIdle(split)
  const { availableLanguageModelInferenceProviders: providers } = useLanguageModelsRegistryStore()
  // Empties the array of the store in place and keeps what was in it, so that the same entries can
  // be put back at the end. Replacing the array would not touch the one that the store holds.
  const removed = providers.splice(0)
  // The space at the end is the point: a prompt given back after trimming would come back as
  // "Second".
  split.prompt = 'Second '
  await split.submitAndSync({ prompt: split.prompt })
  await world.untilIdle(split)
  expect(split.prompt).toBe('Second ')
  expect(world.chatRequests()).toHaveLength(1)
  // The leaf is still the good reply to "First". Neither the prompt that failed nor an error reply
  // has been left in the tree.
  expect(split.leafNode).toMatchObject({ role: 'assistant', extras: { status: null } })
  providers.push(...removed)
})

it.each(['Stop', 'a page that has to go'])('gets the prompt back from %s while the model\'s server does not answer', async (reason) => {
  const { split } = await world.openNewChat()
  const registry = useLanguageModelsRegistryStore()
  registry.availableLanguageModelInferenceProviders.splice(0)
  // With no provider in the registry the split has to ask for them, and this promise never
  // settles. Waiting can end only through the stop, not through an answer or an error.
  const asking = vi.spyOn(registry, 'ensureInferenceProvidersReady').mockReturnValue(new Promise(() => {}))
  split.prompt = 'Hello'
  await split.submitAndSync({ prompt: split.prompt })
  await vi.waitFor(() => expect(asking).toHaveBeenCalled())
  // The submit has returned although the model is not ready yet, so the split itself has to tell
  // that it is occupied. Stop depends on that state too.
  expect(split.isBusy).toBe(true)
  if (reason === 'Stop')
    split.stopStreaming()
  else
    await stopAllJobs()
  // Both ways out must free the split and return the text, though the call they interrupt stays
  // open for good.
  await world.untilIdle(split)
  expect(split.prompt).toBe('Hello')
})

it('asks the model that was picked while the split was still loading', async () => {
  const { session } = await world.openNewChat()
  session.startTransientConversation({})
  const { id } = session.availableSplits[0]!
  // Loading is started but not awaited, so the pick below overtakes it. When the load finishes, it
  // must not put the stored or default model over the choice made meanwhile.
  const loading = useChatSplitOptions(id).loadChatSplit({})
  const { models } = useLanguageModelsRegistryStore().availableLanguageModelInferenceProviders[0]!
  await useChatSplitOptions(id).updateLanguageModel(models.find(model => model.id === 'm-reason')!)
  await loading
  expect(useLanguageModelInfoStore(id).findCallable()?.model.id).toBe('m-reason')
})

it('goes on with a reply under the system prompt, one click at a time', async () => {
  const { split, splitId } = await world.openNewChat()
  useChatSplitOptions(splitId).updateCurrentSystemPrompt('Be brief.')
  await split.submitAndSync({ prompt: 'Hello' })
  await world.untilIdle(split)
  // The limit may have cut the reply off.
  useLanguageModelInfoStore(splitId).updateLanguageModelParams({ modelParams: { maxOutputTokens: 900 } })
  const { continueGeneration, saveUserMessageAsBranch } = useEditedBranches(split)
  const { id, branchParentId } = split.leafNode!
  // All three calls start in the same tick. The first takes the split, and the others must see
  // that before any of them has awaited something. Each refuses in its own way: continuing answers
  // false, saving a branch gives an error result.
  const clicks = [continueGeneration(), continueGeneration(), saveUserMessageAsBranch({ originalMessageId: branchParentId!, editedContent: [] })] as const
  expect(await Promise.all(clicks)).toMatchObject([true, false, { isErr: true }])
  expect(world.chatRequests()).toHaveLength(2)
  // A continuation sends the conversation with the unfinished reply as the last message, under the
  // same system prompt. The limit of 900 was set after the first reply, so the parameters are
  // those of now and not those the reply began with.
  expect(world.chatRequests()[1]).toMatchObject({ max_tokens: 900, messages: [{ role: 'system', content: 'Be brief.' }, { content: 'Hello' }, { role: 'assistant' }] })
  // The id has not changed: going on writes into the same message, where a resend would add a
  // sibling.
  expect(split.leafNode!.id).toBe(id)
})

it('goes on with the model of the split where the one that has written is gone or was never known', async () => {
  const { split } = await world.openNewChat()
  await split.submitAndSync({ prompt: 'Hello' })
  await world.untilIdle(split)
  // Two kinds of unusable record: a model that no provider offers, and none at all. Both have to
  // fall back to the model of the split and not fail.
  for (const modelInfo of [{ id: 'gone', providerId: 'gone' }, null]) {
    await split.tree.updateMessageNode(split.leafNode!.id, { modelInfo })
    expect(await useEditedBranches(split).continueGeneration()).toBe(true)
    expect(split.leafNode!.extras?.status).toBeNull()
  }
})

it('goes on with all that a reply began with, and corrects its text alone', async () => {
  const { session, split, splitId } = await world.openNewChat()
  // Gets one entry for each request, so the context of the continuation can be held against that
  // of the first reply.
  const seen: unknown[] = []
  onTestFinished(openRoomForTest({ requestSteps: [{ id: 'tools', order: 1, collect(context) {
    const { toolsContext, attachmentsContext, projectContext, knowledgeStacksContext } = context.extraContext
    seen.push([toolsContext?.toolsetsInfo?.toolsetIds, attachmentsContext?.mode, projectContext?.includeProjectContext, knowledgeStacksContext?.knowledgeStacksInfo?.knowledgeStackIds])
    // Sources are reported by the step and end up on the reply. The corrected branch further down
    // is expected to carry them on.
    context.report({ sources: [{ id: 'page' }] })
    return context
  } }] }))
  await useSplitChoices(splitId).load('toolsetsInfo', { toolsetIds: ['browser'] })
  await useSplitChoices(splitId).load('knowledgeStacksInfo', { knowledgeStackIds: ['papers'] })
  await split.submitAndSync({ prompt: 'Hello' })
  await world.untilIdle(split)
  // The toolsets are taken out of the split between the two requests. The second entry in the list
  // still shows "browser", so a continuation takes them from the reply and not from the present
  // choice.
  await useSplitChoices(splitId).load('toolsetsInfo', null)
  // The model that has written a reply goes on with it, also when the chat's own model is gone.
  useLanguageModelInfoStore(splitId).languageModelInfo.modelInfo = { id: 'gone', providerId: 'gone' }
  const { continueGeneration, saveAssistantMessageAsBranch } = useEditedBranches(split)
  await split.tree.updateMessageNode(split.leafNode!.id, { forgeContent: { text: 'Old' } as never })
  expect(await continueGeneration()).toBe(true)
  expect(seen).toEqual([[['browser'], 'push', false, ['papers']], [['browser'], 'push', false, ['papers']]])
  // The forged form was made from the old text. After the continuation it would no longer match,
  // so it is dropped.
  expect(split.leafNode!.forgeContent).toBeNull()

  await saveAssistantMessageAsBranch({ originalMessageId: split.leafNode!.id, editedContent: [{ type: 'text', text: 'Mine' }] })
  // Only the text is replaced by the correction. What was found for the reply stays with it, and
  // the mark tells that a person has edited the words.
  expect(split.leafNode).toMatchObject({ content: [{ text: 'Mine' }], extras: { sources: [{ id: 'page' }], isManuallyEdited: true } })

  // The user may leave the conversation while the branch is being saved.
  const saved = saveAssistantMessageAsBranch({ originalMessageId: split.leafNode!.id, editedContent: [{ type: 'text', text: 'Mine again' }] })
  // Runs after the save has started and before it is done. The save must therefore not depend on
  // the conversation that the session has open when it ends.
  session.startTransientConversation({})
  expect((await saved).isOk).toBe(true)
})

it('shows how a reply grows in a tree that was built anew meanwhile', async () => {
  const { split } = await world.openNewChat('m-slow')
  await split.submitAndSync({ prompt: 'Count' })
  await vi.waitFor(() => expect(textOf(split.leafNode!)).not.toBe(''))
  // The stream began with the old nodes, and these are replaced here. Each look at the leaf below
  // reads the new tree, so its text can only grow if the stream finds the message there again.
  await split.initializeChatSplit('again', true)
  const before = textOf(split.leafNode!)
  await vi.waitFor(() => expect(textOf(split.leafNode!).length).toBeGreaterThan(before.length))
  split.stopStreaming()
  await world.untilIdle(split)
})

it('asks for no title after Stop but with the next prompt, also when the page was loaded anew', async () => {
  const { session, split, splitId } = await world.openNewChat('m-slow')
  await split.submitAndSync({ prompt: 'Count' })
  await world.untilFirstWords(split)
  // A stopped reply must not lead to a title. The naming is put off until a prompt gets a whole
  // reply, which happens only after the conversation has been loaded again.
  split.stopStreaming()
  await world.untilIdle(split)
  const { id } = session.activeConversation
  session.startTransientConversation({})
  await session.loadConversation({ conversationTextId: id })
  const reopened = await world.openSplit(splitId, 'm-ok')
  expect(world.titleRequests()).toEqual([])
  await reopened.submitAndSync({ prompt: 'Hello' })
  await vi.waitFor(() => expect(session.activeConversation.title).toBe('Hello'))
  // Stringifying turns each line break into a backslash and an n, hence the doubled backslashes in
  // the expected text. "Hello" follows directly after the heading, so the title is made from the
  // new prompt and not from the stopped "Count".
  expect(JSON.stringify(world.titleRequests())).toContain('INPUT:\\n\\nHello')
})

it('leaves a title alone that the user has given, before or while a model is asked', async () => {
  const { session, split, splitId } = await world.openNewChat('m-slow')
  await split.submitAndSync({ prompt: 'Count' })
  await world.untilFirstWords(split)
  const { id } = session.activeConversation
  // Writes the title past the session, straight into the database, while the first reply is still
  // running. Naming has to look at the stored title to notice it.
  await updateConversationText(id, { title: 'Mine' })
  split.stopStreaming()
  await world.untilIdle(split)
  await world.openSplit(splitId, 'm-ok')
  await split.submitAndSync({ prompt: 'Hello' })
  await world.untilIdle(split)
  expect(world.titleRequests()).toEqual([])
  // Calls the generator directly to reach the later moment, when a model is already being asked.
  // The provisional title "Count" no longer equals the stored "Mine", so the result must be thrown
  // away. The answer is true all the same, as nothing is left to be named.
  expect(await generateConversationTitle({ conversationId: id, chatSplitId: splitId, messages: [{ role: 'user', text: 'Hello' }], modelInfo: split.leafNode!.modelInfo!, provisionalTitle: 'Count' })).toBe(true)
  expect(await getWorkspaceDb().select().from(schemaConversationTexts)).toMatchObject([{ title: 'Mine' }])
})

it.each([
  ['no more for a title that a model never gives', null, 3],
  ['again for a title when the model could not be asked', { id: 'gone', providerId: 'gone' }, 4],
])('after the third prompt asks %s', async (_, gone, tries) => {
  const { session, splitId } = await world.openNewChat()
  await session.saveActiveConversation({ titleHint: 'One' })
  // Counts the tries, as the model is looked up only when a title is really to be asked for. The
  // second case answers with a model that does not exist.
  const findModel = vi.fn(async () => gone ?? useLanguageModelInfoStore(splitId).languageModelInfo.modelInfo!)
  for (const prompts of [['One'], ['One', 'Two'], ['One', 'Two', 'Three'], ['One', 'Two', 'Three', 'Four']])
    await nameUntitledConversation({ conversationId: session.activeConversation.id, chatSplitId: splitId, prompts, messages: [], findModel })
  // Four calls are made, with one to four prompts. With a real model the fourth no longer looks
  // for one, which gives 3. With the missing model no try has reached a model, so none counts
  // against the limit, and the fourth looks again, which gives 4.
  expect(findModel).toHaveBeenCalledTimes(tries)
})

it.each([
  ['', { checkVisibility: () => true }, 0],
  [', and tells a user who is elsewhere', null, 1],
])('frees the split when the model fails, with the reason on the message%s', async (_, field, count) => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // The notice depends on whether the user can see the chat. A field that reports itself visible
  // stands for a user who is looking at it, and null for one who is elsewhere.
  vi.spyOn(document, 'getElementById').mockReturnValue(field as HTMLElement | null)
  const told = vi.spyOn(useAppToast(), 'add').mockImplementation(() => {})
  const { split, splitId } = await world.openNewChat('m-error')
  await split.submitAndSync({ prompt: 'Hello' })
  await world.untilIdle(split)
  await vi.waitFor(async () => expect((await fetchChatSplitMessages(splitId))[1]).toMatchObject({ extras: { isStreaming: false, status: 'error', errorMessage: expect.stringMatching(/./) } }))
  // Builds a list of no or one expected notice. As lengths are compared too, the first case also
  // proves that nobody is told twice, on the message and by a notice.
  expect(told.mock.calls).toMatchObject(Array.from({ length: count }, () => [{ severity: 'error', detail: expect.stringContaining('memory') }]))
})

it('sends a prompt once in every split in sync, and keeps the list of streaming splits right', async () => {
  const { session, split } = await world.openNewChat()
  const splits = [split]
  for (let count = 0; count < 2; count++)
    splits.push(await world.openSplit((await session.addNewSplit()).id))
  // Switches syncing on for each of the three splits, so that one submit in the first reaches the
  // others.
  session.availableSplits.forEach(({ id }) => useSplitSync(id).isCurrentlySyncing.value = true)

  // A split that gets the prompt from a neighbour has not sent its own text. Its draft has to
  // survive, while the sender's composer is empty afterwards.
  splits[1]!.prompt = 'A draft'
  await split.submitAndSync({ prompt: '  go()' })
  await Promise.all(splits.map(world.untilIdle))
  expect(splits.map(({ prompt }) => prompt)).toEqual(['', 'A draft', ''])
  // One request for each split, each with the two leading spaces intact: indentation may matter in
  // code, so the prompt is not trimmed.
  expect(world.chatRequests().map(({ messages }) => messages)).toEqual(splits.map(() => [{ role: 'user', content: '  go()' }]))
  await vi.waitFor(async () => {
    const [conversation] = await getWorkspaceDb().select().from(schemaConversationTexts)
    // Three replies begin and end close together and all change the same list in one row. A lost
    // update would leave an id behind, and the conversation would look as if it were still
    // answering.
    expect(conversation!.extras).toEqual({ streamingChatSplitIds: [] })
  })
})

it('opens a conversation whose reply was cut off by a crash as a quiet one', async () => {
  const { session, split, splitId } = await world.openNewChat()
  await split.submitAndSync({ prompt: 'Hello' })
  await world.untilIdle(split)
  const { id } = session.activeConversation
  const [, reply] = await fetchChatSplitMessages(splitId)
  // Puts the row into the state a crash leaves: half a text, and a streaming mark that nothing is
  // going to remove.
  await updateConversationTextMessage(reply!.id, { extras: { isStreaming: true }, content: [{ type: 'text', text: 'You sa' }] })
  // Drops what the session holds in memory, so the conversation is really read from the database
  // again.
  await session.reset()

  await session.loadConversation({ conversationTextId: id })
  const again = await world.openSplit(splitId)
  expect(again.leafNode).toMatchObject({ id: reply!.id, content: [{ text: 'You sa' }] })
  // The mark is not believed on opening, as no stream belongs to it any more. If it were, the
  // split would seem busy and refuse the next prompt.
  expect(again.leafNode!.extras?.isStreaming).toBeFalsy()
  await again.submitAndSync({ prompt: 'Go on' })
  await world.untilIdle(again)
  expect(await fetchChatSplitMessages(splitId)).toHaveLength(4)
})

it('goes on writing a reply whose conversation was left', async () => {
  const { session, split, splitId } = await world.openNewChat('m-reason')
  await split.submitAndSync({ prompt: 'Think' })
  await vi.waitFor(() => expect(split.isStreaming).toBe(true))
  // The id has to be noted before the session moves on, since the active conversation is another
  // one afterwards.
  const { id } = session.activeConversation
  session.startTransientConversation({})
  // The conversation is no longer on the screen, so only the database can show that the reply was
  // finished. Reasoning and answer are stored as two parts in this order.
  await vi.waitFor(async () => expect((await fetchChatSplitMessages(splitId))[1]).toMatchObject({ extras: { isStreaming: false }, content: [{ type: 'reasoning' }, { text: 'Here is the answer.' }] }), { timeout: 10_000 })
  expect(useConversationTextProjectsStore().streamingSplitIds[id]).toEqual([])
})

it.each(['request step', 'tool'])('ends at once when it is stopped during a slow %s', async (kind) => {
  const { split, splitId } = await world.openNewChat('m-tool')
  const heard = vi.fn()
  // The promise never settles, not even on abort, and the listener merely notes the signal. So the
  // split can't become free by waiting for the step or the tool to give in.
  const started = vi.fn((signal: AbortSignal) => new Promise<MiddlewareContext>(() => signal.addEventListener('abort', heard)))
  const look = tool({ inputSchema: z.object({}), execute: (_, { abortSignal }) => started(abortSignal!) })
  // The same stalled call sits at two points: in the step itself, before any request, or in a tool
  // that the model calls. This is why the first case expects no chat request and the second
  // exactly one.
  const collect = (context: MiddlewareContext) => kind === 'tool' ? withTools(context, { look }) : started(context.signal)
  onTestFinished(openRoomForTest({ requestSteps: [{ id: 'slow', order: 1, collect }] }))
  await split.submitAndSync({ prompt: 'Hello' })
  await vi.waitFor(() => expect(started).toHaveBeenCalled(), { timeout: 5000 })
  const stoppedAt = performance.now()
  split.stopStreaming()
  // Polls every 5 ms, so that the time measured is that of the stop and not of the polling. The
  // default interval is coarser.
  await vi.waitFor(() => expect(split.isBusy).toBe(false), { interval: 5 })
  expect(performance.now() - stoppedAt).toBeLessThan(1000)
  expect(heard).toHaveBeenCalled()
  expect(world.chatRequests()).toHaveLength(kind === 'tool' ? 1 : 0)
  await vi.waitFor(async () => expect((await fetchChatSplitMessages(splitId))[1]).toMatchObject({ extras: { isStreaming: false, status: 'aborted' } }))
})

it('ends the message with the reason when the context cannot be gathered', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { split, splitId } = await world.openNewChat()
  const collect = () => {
    // Throws at once instead of returning a rejected promise. Both kinds of failure have to end on
    // the message, with the reason word for word.
    throw new Error('This model cannot use tools')
  }
  onTestFinished(openRoomForTest({ requestSteps: [{ id: 'files', order: 1, collect }] }))
  await split.submitAndSync({ prompt: 'Hello' })
  await world.untilIdle(split)
  await vi.waitFor(async () => expect((await fetchChatSplitMessages(splitId))[1]).toMatchObject({ extras: { isStreaming: false, status: 'error', errorMessage: 'This model cannot use tools' } }))
  expect(world.chatRequests()).toEqual([])
})

it('shows what was found for a reply while it still grows, and keeps it', async () => {
  // Stores the data row first, so that the id reported below names something that exists.
  await Result.orThrow(saveConversationTextMessageRTD([{ id: 'run' }]))
  const { split, splitId } = await world.openNewChat('m-slow')
  onTestFinished(openRoomForTest({ requestSteps: [{ id: 'search', order: 1, collect(context) {
    context.report({ rtd: { rtdId: 'run' } })
    return withSystemText(context, 'Found.')
  } }] }))
  await split.submitAndSync({ prompt: 'Look' })
  // Checked before the stop, while the reply is still streaming: what a step reports reaches the
  // message at once and not only with its final save.
  await vi.waitFor(() => expect(split.leafNode).toMatchObject({ rtdId: 'run', extras: { isStreaming: true } }))
  await vi.waitFor(() => expect(world.chatRequests()).toHaveLength(1))
  split.stopStreaming()
  await world.untilIdle(split)
  // The text a step adds for the system comes before the prompt in the request.
  expect(world.chatRequests()[0].messages[0]).toEqual({ role: 'system', content: 'Found.' })
  await vi.waitFor(async () => expect((await fetchChatSplitMessages(splitId))[1]).toMatchObject({ rtdId: 'run', extras: { status: 'aborted' } }))
})

it('goes to a message on another branch, also in a split that is hidden', async () => {
  const { session, split, splitId } = await world.openNewChat()
  await split.submitAndSync({ prompt: 'A' })
  await world.untilIdle(split)
  const first = split.leafNode!
  await useEditedBranches(split).resendMessage(split.tree.messageTree!.children[0]!)
  expect(split.leafNode!.id).not.toBe(first.id)
  // The first split can be hidden only beside another one that remains visible.
  await session.addNewSplit()
  await session.hideSplit(splitId)
  navigateToMessage(splitId, first.id)
  // The branch is switched at once, within the call, while showing the hidden split takes longer
  // and is polled for below.
  expect(split.leafNode!.id).toBe(first.id)
  await vi.waitFor(() => expect(session.visibleSplits.map(({ id }) => id)).toContain(splitId))
})

it('puts the pinned text before new prompts only, and files may go without a text', async () => {
  const { split, splitId } = await world.openNewChat()
  await split.submitAndSync({ prompt: 'A' })
  await world.untilIdle(split)
  useSplitSync(splitId).isStickyPromptPinned.value = true
  await useStickyPromptStore().setStickyPromptPayload({ payload: { prompt: 'Rhyme.' }, isEnabled: true, originator: splitId })
  // With a file selected, the blank prompt that follows is accepted. Otherwise a text of nothing
  // but a space would have nothing to send.
  await useSplitChoices(splitId).load('attachments', [{ id: 'file', isSelected: true }])
  await split.submitAndSync({ prompt: ' ' })
  await world.untilIdle(split)
  await useEditedBranches(split).resendMessage(split.tree.findNodeInTree(split.leafNode!.branchParentId!)!)
  // A pinned text cuts off what was said before. Without it the second request would carry three
  // messages: A, its reply and the new prompt.
  expect(world.chatRequests().map(({ messages }) => messages.length)).toEqual([1, 1, 1])
  // The third request is the resend. The pinned text is part of the prompt as it was stored, so it
  // goes out again with it.
  expect(world.chatRequests()[2].messages[0].content).toContain('Rhyme.')
})

it('keeps a text pinned in one chat alone over a reload', async () => {
  const { session, splitId } = await world.openNewChat()
  const ids = [splitId, (await session.addNewSplit()).id]
  const arePinned = () => ids.map(id => useSplitSync(id, { isSyncing: true }).isStickyPromptPinned.value)
  await useStickyPromptStore().setStickyPromptPayload({ payload: { prompt: 'Rhyme.' }, isEnabled: true, originator: splitId, originatorOnly: true })
  // Takes down the state of both splits, and the new Pinia below replaces the stores. Together
  // they act as a reload, after which only stored data is left.
  ids.forEach(id => cleanupSplitState({ chatSplitId: id }))
  setActivePinia(createPinia())
  // Called for its effect: the splits are set up before the pinned text has been loaded, as on a
  // real page. The loaded value has to reach them afterwards.
  arePinned()
  await useStickyPromptStore().ensureLoaded()
  await vi.waitFor(() => expect(arePinned()).toEqual([true, false]))
})

it('tells a model that refuses tools in words what it could fetch about the user, and holds the split meanwhile', async () => {
  const { split } = await world.openNewChat()
  const context = { id: 'me', name: 'Mara', retrievalToolName: USER_PERSONA_MEMORY_TOOL }
  // The persona names the memory tool as the only way to the details, and the details come along
  // by id. With no other tool in play, the model can be asked again without tools.
  onTestFinished(openRoomForTest({ answers: { findUserPersona: async () => ({ context, detailsById: { m: 'The rota turns on Tuesdays.' } }) } }))
  const { fetch } = globalThis
  const refused: unknown[] = []
  vi.stubGlobal('fetch', async (...args: Parameters<typeof fetch>) => {
    const body = String(args[1]?.body ?? '')
    // Requests that name tools are refused here and never reach the world, so its list counts only
    // those that passed. Everything else goes on to the former fetch.
    if (!body.includes('"tools"'))
      return fetch(...args)
    refused.push(body)
    // Both signs of such a refusal are needed: a status code, and the word "tools" in the message.
    // An error without a status would be shown as an ordinary failure.
    return Response.json({ error: { message: 'gemma:2b does not support tools' } }, { status: 400 })
  })
  onTestFinished(() => void vi.stubGlobal('fetch', fetch))
  await split.submitAndSync({ prompt: 'Hello' })
  await split.untilFree()
  // One refusal and one answer make a single turn for the user. The reply ends without an error,
  // and the memory stands in the system text instead of behind a tool.
  expect([refused.length, world.chatRequests().length]).toEqual([1, 1])
  expect(world.chatRequests()[0].messages[0].content).toContain('Tuesdays')
  expect(split.leafNode).toMatchObject({ content: [{ text: 'You said: Hello' }], extras: { status: null } })

  // Between the two requests nothing runs, and Stop counts all the same.
  onTestFinished(watch(useStreamingFlag(split.chatSplitId), isStreaming => isStreaming || split.stopStreaming(), { flush: 'sync' }))
  await split.submitAndSync({ prompt: 'Once more' })
  await split.untilFree()
  // The second prompt is refused like the first, which makes two. The watcher stops the split as
  // soon as the streaming flag falls, so the repeat without tools is never sent and the count of
  // answered requests stays at one.
  expect([refused.length, world.chatRequests().length]).toEqual([2, 1])
  expect(split.leafNode!.extras!.status).toBe('aborted')
})

it.each([['markdown', 'I was told'], ['forge', '<p>I was told</p>']] as const)('goes on with what its user is making of a reply as %s', async (mode, draft) => {
  onTestFinished(openRoomForTest({ answers: { writeDocument: async (_, html) => html.replace(/<.*?>/g, '') } }))
  const { split } = await world.openNewChat()
  await split.submitAndSync({ prompt: 'Hello' })
  await world.untilIdle(split)
  // A draft belongs to one reply and one way of editing. The key is computed from the leaf, which
  // stays the same message through the continuation.
  const correction = useDraft(() => editDraftKey(split.leafNode!.id, mode))
  correction.value = draft
  expect(await useEditedBranches(split).continueGeneration()).toBe(true)
  expect(world.chatRequests()[1].messages).toContainEqual({ role: 'assistant', content: 'I was told' })
  // The unsaved draft, not the stored reply, is what the model went on from. It is now part of the
  // message, so the draft is cleared; left in place, it would hide the longer text behind the
  // older one.
  expect([textOf(split.leafNode!).startsWith('I was told'), correction.value]).toEqual([true, undefined])
})

it('gives an empty conversation another model when the provider of its own is deleted, unless that one was chosen or something was written for it', async () => {
  const registry = useLanguageModelsRegistryStore()
  const { session, splitId: chosenId } = await world.openNewChat()
  // Two more splits beside the one whose model was chosen: one without a model of its own, and one
  // that gets a text below. The awaits run one after the other, so the ids keep this order.
  const [usualId, writtenId] = [await session.addNewSplit({ initialAttrs: { modelInfo: null } }), await session.addNewSplit()].map(({ id }) => id)
  for (const id of [usualId!, writtenId!])
    await useSplit(id).sending.initializeChatSplit('test')
  useSplit(writtenId!).sending.prompt = 'For your ears only'
  const [first] = registry.savedLanguageModelsProviders
  // The second provider has to be there before the first is removed, or there would be nothing to
  // switch to.
  const [added] = (await registry.addNewLanguageModelsProvider({ name: 'Second', providerId: 'openaiCompatible', credentials: { apiKey: 'key' }, models: [{ id: 'm-new', label: 'm-new', purpose: { text: true, streaming: true } }], extras: { inferenceEndpoint: 'http://127.0.0.1:9/v1' } }, {})).unwrap()
  await registry.removeModelsProvider(first!.id)
  const providerOf = (id: string) => useLanguageModelInfoStore(id).languageModelInfo.modelInfo?.providerId
  await vi.waitFor(() => expect(providerOf(usualId!)).not.toBe(first!.id))
  // Only the untouched split moves to the new provider. The other two keep pointing at the deleted
  // one, so that what was chosen or written for it does not go to another model unasked.
  expect([usualId, writtenId, chosenId].map(id => providerOf(id!))).toEqual([added!.id, first!.id, first!.id])
})

it('has a model that can do so draw what is asked for, and answer the rest in words', async () => {
  const drawn: unknown[] = []
  // Collects the files the model has drawn and answers with the attachment under which they are to
  // hang on the reply.
  onTestFinished(openRoomForTest({ answers: { attachmentsOfReply: async ({ files }) => {
    drawn.push(...files)
    return [{ id: 'picture', isSelected: true }]
  } } }))
  const { split, splitId } = await world.openNewChat('m-image')
  await split.submitAndSync({ prompt: 'Foxes live here' })
  await world.untilIdle(split)
  expect(world.chatRequests()).toHaveLength(1)
  await split.submitAndSync({ prompt: 'Draw one of them' })
  await world.untilIdle(split)

  expect(world.chatRequests()).toHaveLength(1)
  // A picture request is a single text, so the talk before it is written in front of the wish.
  // That is how "one of them" can be understood as foxes.
  expect(world.pictureRequests()).toEqual([expect.objectContaining({ model: 'm-image', prompt: expect.stringMatching(/User: Foxes live here[\s\S]*Image request: Draw one of them$/) })])
  expect(drawn).toHaveLength(1)
  await vi.waitFor(async () => expect((await fetchChatSplitMessages(splitId)).at(-1)).toMatchObject({ attachments: [{ id: 'picture' }], extras: { isStreaming: false, status: null, endReason: null } }))

  // A pinned prompt asks for a picture by itself or beside a prompt that does, and keeps out what was said before.
  for (const prompt of [withStickyPrompt('In the same style: watercolour', 'Draw an owl'), withStickyPrompt('Create an image of what I name', 'A dog')]) {
    // The prompt must match exactly here, with no earlier talk in front. In the first pair the
    // request to draw stands in the prompt, in the second in the pinned text.
    await split.submitAndSync({ prompt })
    await world.untilIdle(split)
    expect(world.pictureRequests().at(-1)).toMatchObject({ prompt })
  }
  expect(world.chatRequests()).toHaveLength(1)
})

it('keeps the prompt in its composer until it is stored', async () => {
  const { split, splitId } = await world.openNewChat()
  split.prompt = 'Hello'
  const draft = useDraft(() => `prompt:${splitId}`)
  draft.value = 'Hello'
  const seen: unknown[] = []
  // The real function is taken out before the spy replaces it. Called through the object inside
  // the spy, it would call itself without end.
  const { streamAssistantReply } = split.replies
  vi.spyOn(split.replies, 'streamAssistantReply').mockImplementation((request) => {
    // Notes the composer and its saved draft at the moment the reply is asked for. Both still hold
    // "Hello" then and are empty only at the end, so a failure before that point loses nothing.
    seen.push(split.prompt, draft.value)
    return streamAssistantReply(request)
  })
  await split.submitAndSync({ prompt: split.prompt })
  await world.untilIdle(split)
  expect([...seen, split.prompt, draft.value]).toEqual(['Hello', 'Hello', '', undefined])
})

it('leaves no empty conversation behind when the first prompt cannot go out, and sends it later', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { session, split } = await world.openNewChat()
  const { availableLanguageModelInferenceProviders: providers } = useLanguageModelsRegistryStore()
  const removed = providers.splice(0)
  const send = async () => {
    // Fills the composer only when it is empty. On the second call the text given back by the
    // failed first one is still there, and it is that text which goes out.
    split.prompt ||= 'Hello'
    await split.submitAndSync({ prompt: split.prompt })
    await world.untilIdle(split)
    return getWorkspaceDb().select().from(schemaConversationTexts)
  }
  expect(await send()).toEqual([])
  // The conversation is transient once more, so the failed try has left no row, and the later one
  // can store it as if for the first time.
  expect([split.prompt, session.activeConversation.isTransient]).toEqual(['Hello', true])
  providers.push(...removed)
  expect(await send()).toMatchObject([{ id: session.activeConversation.id }])
  expect(textOf(split.leafNode!)).toBe('You said: Hello')
})

it('leaves none behind either when no split in sync can send it', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { session, split } = await world.openNewChat()
  const neighbour = await world.openSplit((await session.addNewSplit()).id)
  useLanguageModelsRegistryStore().availableLanguageModelInferenceProviders.splice(0)
  await split.submitAndSync({ prompt: 'Hello' })
  await vi.waitFor(() => expect(session.activeConversation.isTransient).toBe(true))
  // The neighbour had nothing written in it and still holds the prompt afterwards: each split that
  // could not send keeps its own copy.
  expect([split.prompt, neighbour.prompt, await getWorkspaceDb().select().from(schemaConversationTexts)]).toEqual(['Hello', 'Hello', []])
})

it('marks the conversation as answering into which a split moves, and goes on there', async () => {
  const { session, split, splitId } = await world.openNewChat('m-slow')
  const projects = useConversationTextProjectsStore()
  await session.addNewSplit()
  await split.submitAndSync({ prompt: 'Count' })
  await vi.waitFor(() => expect(split.isStreaming).toBe(true))
  const before = session.activeConversation.id
  const { id } = (await moveSplitToNewConversation(splitId)).unwrap()
  // The move of the split and the move of its streaming mark are two steps. Without this one the
  // former conversation would go on looking as if it were answering.
  await moveStreamingMark(splitId, id)
  await session.loadConversation({ conversationTextId: id })
  expect([projects.streamingSplitIds[before], projects.streamingSplitIds[id]]).toEqual([[], [splitId]])
  const moved = await world.openSplit(splitId, 'm-ok')
  // The reply was started through the former split object. The stop comes through the one opened
  // in the new conversation and has to reach the same stream.
  moved.stopStreaming()
  await world.untilIdle(moved)
  expect([projects.streamingSplitIds[before], projects.streamingSplitIds[id]]).toEqual([[], []])
  moved.prompt = 'Go on'
  await moved.submitAndSync({ prompt: moved.prompt })
  // Checked before the reply has ended, because a mark set on the former conversation by mistake
  // would be gone again once the split is idle.
  expect(projects.streamingSplitIds[before]).toEqual([])
  await world.untilIdle(moved)
  expect(textOf(moved.leafNode!)).toContain('Go on')
})
