/*
 * Drives turnstile queues through a chat world that is started afresh for each test, and checks
 * what reaches the chat and which steps remain. A queue is found by the id of its split, filled
 * with entries and run with a send function: the split's real one where the requests matter, a
 * mock where only the course of the run does. What is kept for later conversations is written by a
 * watcher, so those tests wait a tick between a change and the look at its effect.
 */
import type { SplitPersona } from '#ui/chat/send/personas/personaAnswers.ts'
import type { PromptStep } from '#ui/chat/send/turnstileSteps.ts'
import type { SendStep } from './queueState.ts'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { nextTick } from 'vue'
import { startChatWorld } from '#test/chatWorld.ts'
import { useSplit } from '#ui/chat/send/split.ts'
import { cleanupSplitState } from '#ui/chat/session/splitState.ts'
import { useSplitDraft } from '#ui/chat/split/useSplitDraft.ts'
import { useSplitAttachmentsStore } from '#ui/context/store/splitAttachmentsStore.ts'
import { leaveRequest, mayLeavePage } from '#ui/core/background/jobs.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { deleteConversationTexts } from '#ui/data/conversations/conversationTexts.ts'
import { deleteProjectSubtree } from '#ui/data/projects/projectRows.ts'
import { keepQueue, startTurnstile } from './keptQueue.ts'
import { followLoadedTurnstiles, loadIntoQueue, useSplitTurnstileQueue } from './splitQueues.ts'

let world: Awaited<ReturnType<typeof startChatWorld>>
beforeEach(async () => world = await startChatWorld())
afterEach(() => world.stop())

/** A stored conversation whose steps wait for each other. */
async function startSteps() {
  const { session, splitId } = await world.openNewChat()
  await session.saveActiveConversation()
  const queue = useSplitTurnstileQueue(splitId)
  const sent = vi.fn(async () => 'Done')
  // The delay follows the first step, so the run rests for a minute with one step done and one
  // waiting. Steps sent as the assistant skip the check for a usable model.
  queue.applyTurnstileSyncState({ entries: ['one', 'two'].map(prompt => ({ prompt, sendAsRole: 'assistant', delayInSeconds: 60 })) })
  // Not awaited, since the run would only end after its delays; the helper returns in the middle
  // of it.
  void queue.startRunning(sent)
  await vi.waitFor(() => expect(queue.isDelaying.value).toBe(true))
  return { conversation: session.activeConversation, queue, sent }
}

it.each([
  ['conversation', ({ id }: { id: string }) => deleteConversationTexts([id])],
  ['project', ({ projectId }: { projectId: string }) => deleteProjectSubtree(projectId)],
])('lets go of the steps when their %s is deleted', async (_, remove) => {
  // The deletion comes while the run is between two steps, so it has to end a live run as well as
  // empty the queue.
  const { conversation, queue } = await startSteps()
  await remove(conversation)
  expect(queue.allQueuedEntries.value).toEqual([])
  expect(queue.isRunning.value).toBe(false)
})

it('waits for the model of a chat that has just been opened', async () => {
  const { session } = await world.openNewChat()
  session.startTransientConversation({})
  const { id } = session.availableSplits[0]!
  const queue = useSplitTurnstileQueue(id)
  queue.applyTurnstileSyncState({ entries: [{ prompt: 'one' }] })
  // The run starts right after the chat was opened, with no wait for its model and none named in
  // the entry. The promise resolves when the run is over, so the request can be read at once.
  await queue.startRunning(useSplit(id).steps.backfillAndSendMessageToAssistant)
  expect(world.chatRequests()).toMatchObject([{ messages: [{ content: 'one' }] }])
})

it('goes on with the corrected reply to a step that was answered while another conversation showed', async () => {
  const { session, splitId } = await world.openNewChat()
  await session.saveActiveConversation()
  const { id } = session.activeConversation
  const queue = useSplitTurnstileQueue(splitId)
  queue.applyTurnstileSyncState({ entries: [{ prompt: 'Write', saveOutputAs: 'draft' }, { prompt: 'Revise {{draft}}' }] })
  const { backfillAndSendMessageToAssistant: send } = useSplit(splitId).steps
  // The order matters: the request begins in the first conversation, then another one shows, and
  // the pause keeps the second step back. The answer is still handed to the queue, which captures
  // it as the draft.
  await queue.startRunning((...step) => {
    const answer = send(...step)
    session.startTransientConversation({})
    queue.pause()
    return answer
  })
  await session.loadConversation({ conversationTextId: id })
  const { tree, leafNode } = await world.openSplit(splitId)
  await tree.updateMessageNode(leafNode!.id, { content: [{ type: 'text', text: 'Mended' }] })
  // Going on compares the present reply with the remembered one. They differ, so "Mended" is
  // captured as the draft again before {{draft}} is filled in, and the second prompt becomes
  // "Revise Mended".
  await queue.continueRunning(useSplit(splitId).steps.backfillAndSendMessageToAssistant)
  expect(world.chatRequests().map(({ messages }) => messages.at(-1).content)).toEqual(['Write', 'Revise Mended'])
})

it('reads the last reply where a persona comments on each', async () => {
  onTestFinished(openRoomForTest({ answers: { activePersona: () => ({ id: 'critic', name: 'Critic', systemPrompt: { text: 'Too long?' }, isAutoResponder: true }) as unknown as SplitPersona } }))
  const { splitId } = await world.openNewChat()
  const queue = useSplitTurnstileQueue(splitId)
  queue.applyTurnstileSyncState({ entries: [{ prompt: 'Write', saveOutputAs: 'draft' }, { prompt: 'Revise {{draft}}' }] })
  await queue.startRunning(useSplit(splitId).steps.backfillAndSendMessageToAssistant)
  // The persona's comment follows each reply and is the last message by then. The third request
  // shows that the draft was still the reply to the step, "You said: Write", and not the one to
  // "Too long?".
  expect(world.chatRequests().map(({ messages }) => messages.at(-1).content)).toEqual(['Write', 'Too long?', 'Revise You said: Write', 'Too long?'])
})

it.each([
  ['outlive a reload', false, ['one', 'two']],
  ['of a vapor conversation never reach the browser\'s storage', true, []],
])('waiting steps %s', async (_, isVapor, expected) => {
  const { session, splitId } = await world.openNewChat()
  session.activeConversation.isVapor = isVapor
  await session.saveActiveConversation()
  const queue = useSplitTurnstileQueue(splitId)
  keepQueue(splitId, queue)
  queue.applyTurnstileSyncState({ entries: ['one', 'two'].map(prompt => ({ prompt, sendAsRole: 'assistant' })) })
  await nextTick()
  // For a vapor conversation the draft stays undefined, and the empty list stands in for it.
  const kept = JSON.parse(useSplitDraft(splitId, 'turnstile-queue').value ?? '{ "steps": [] }') as { steps: { entry: { prompt: string } }[] }
  expect(kept.steps.map(({ entry }) => entry.prompt)).toEqual(expected)
})

it('steps of a new conversation wait for the next one, but in no vapor one, and not once it is saved', async () => {
  const { session } = await world.openNewChat()
  // Opens a new conversation and follows its queue. Kept steps are restored within keepQueue, so
  // they can be checked as soon as this returns.
  const begin = (conversation: { isVapor?: boolean }) => {
    session.startTransientConversation(conversation)
    const { id } = session.availableSplits[0]!
    const queue = useSplitTurnstileQueue(id)
    keepQueue(id, queue)
    return queue
  }
  begin({}).applyTurnstileSyncState({ entries: [{ prompt: 'one' }] })
  await nextTick()
  // The vapor conversation neither shows the kept step nor uses it up: the next ordinary one still
  // gets it.
  expect(begin({ isVapor: true }).allQueuedEntries.value).toEqual([])
  const next = begin({})
  expect(next.allQueuedEntries.value).toMatchObject([{ status: 'waiting', entry: { prompt: 'one' } }])
  expect(next.isRunning.value).toBe(false)
  // The steps also wait when the user leaves while a file is read for the first prompt.
  const { attachmentsStore } = useSplitAttachmentsStore(session.availableSplits[0]!.id)
  // A promise that never settles holds the run before its first prompt, so the step has not been
  // sent when the user leaves.
  vi.spyOn(attachmentsStore, 'untilArrived').mockReturnValue(new Promise(() => {}))
  void next.startRunning(vi.fn())
  await nextTick()
  expect(begin({}).allQueuedEntries.value).toHaveLength(1)
  // Saving makes the split itself the owner of its steps. The watcher then drops what was kept for
  // the next new conversation, which needs the tick below.
  await session.saveActiveConversation()
  await nextTick()
  expect(begin({}).allQueuedEntries.value).toEqual([])
})

it('a studio puts its steps behind those that wait from all chats side by side, and in the place of those it gave before', async () => {
  onTestFinished(openRoomForTest({ answers: { startTurnstile } }))
  const { session, splitId } = await world.openNewChat()
  const { id: besideId } = await session.addNewSplit()
  const queues = [splitId, besideId].map(useSplitTurnstileQueue)
  keepQueue(splitId, queues[0]!)
  onTestFinished(followLoadedTurnstiles(besideId))
  // Chats in sync load this step together under one id, so it comes once when their queues are
  // joined, while the two choices applied below are separate steps.
  loadIntoQueue(splitId, { entries: [{ prompt: 'both' }] })
  queues.forEach((queue, index) => queue.applyTurnstileSyncState({ entries: [{ prompt: ['{{select:tea|milk}}', '{{select:red|blue}}'][index]! }] }))
  // In the second round "one" comes back as a step that a studio gave, is removed, and "two" takes
  // its place. The list therefore has four entries both times.
  for (const prompt of ['one', 'two']) {
    await nextTick()
    session.startTransientConversation({ featureChatHandoff: { turnstile: { entries: [{ prompt }] } } })
    const { allQueuedEntries } = useSplitTurnstileQueue(session.availableSplits[0]!.id)
    // The second choice gets a name, so that each has its own answer.
    expect(allQueuedEntries.value.map(({ entry }) => entry)).toEqual(['both', '{{select:tea|milk}}', '{{red_blue:select:red|blue}}', prompt].map(prompt => ({ prompt })))
  }
})

it('a queue goes with what is kept for its split, unless steps wait in it', async () => {
  const { splitId } = await world.openNewChat()
  const queue = useSplitTurnstileQueue(splitId)
  queue.applyTurnstileSyncState({ entries: [{ prompt: 'one' }] })
  cleanupSplitState({ chatSplitId: splitId })
  // The same object has to come back, since a waiting step keeps the queue alive through the
  // cleanup. Once it is cleared, the next cleanup lets it go and a new one is made.
  expect(useSplitTurnstileQueue(splitId)).toBe(queue)
  queue.clear()
  cleanupSplitState({ chatSplitId: splitId })
  expect(useSplitTurnstileQueue(splitId)).not.toBe(queue)
})

it('goes on with what a crew has answered once its user has asked it', async () => {
  const { session, split, splitId } = await world.openNewChat()
  await session.saveActiveConversation()
  const say = (role: 'user' | 'assistant', text: string, extras?: Record<string, unknown>) => split.tree.appendAndSaveMessageNode({ role, content: [{ type: 'text', text }], extras }, split.leafNode!)
  const queue = useSplitTurnstileQueue(splitId)
  queue.applyTurnstileSyncState({ entries: [{ prompt: 'Write', saveOutputAs: 'draft', sendAsRole: 'assistant' }, { prompt: 'Revise {{draft}}', sendAsRole: 'assistant' }] })
  // Plays a chat that takes the prompt but has no reply yet. Because it reports a stop, the run
  // pauses; because it returns text, the step still counts as done and is not sent again.
  const send = vi.fn<SendStep>(async (step, { onStopped }) => {
    const { prompt } = (step as PromptStep).snapshotArgs!
    await say('user', prompt)
    onStopped!()
    return prompt
  })
  await queue.startRunning(send)
  // Two exchanges follow while the run is paused, each message hanging on the one before. The
  // queue has to take the later answer, so the draft changes from "Write" to "Second".
  for (const text of ['First', 'Second']) {
    await say('user', 'Write', { hiddenFromCrewContext: true })
    await say('assistant', text)
  }
  await queue.continueRunning(send)
  expect(send.mock.lastCall![0]).toMatchObject({ snapshotArgs: { prompt: 'Revise Second' } })
})

it('does not let the page go between two steps without a word', async () => {
  const { queue, sent } = await startSteps()
  // Not awaited here, because the promise waits for the user's answer, which the next line gives.
  const answer = mayLeavePage()
  leaveRequest.value!.answer(true)
  expect(await answer).toBe(true)
  // Leaving aborts the job, which skips the delay and ends the run. The loop then finds that its
  // run is no longer current, so the second prompt is not sent.
  expect(queue.isRunning.value).toBe(false)
  expect(sent).toHaveBeenCalledOnce()
})
