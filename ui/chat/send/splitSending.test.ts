/*
 * Runs whole sends against a chat world that is started before each test and stopped after it, and
 * judges them mainly by the messages that end up stored. A test opens splits, chooses files for
 * them, submits a prompt and waits until the splits are idle before it reads rows. Room hooks such
 * as beforeSend and afterSend are opened to hold a send at a known point or to change the choice
 * of files midway, so the order of those steps is what each case is about.
 */
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { effectScope } from 'vue'
import { startChatWorld } from '#test/chatWorld.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { archiveConversationTexts, fetchConversationTextById } from '#ui/data/conversations/conversationTexts.ts'
import { fetchChatSplitMessages } from '#ui/data/conversations/messages.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { schemaAttachments } from '#ui/data/schema/schema.ts'
import { useSplitPrompt } from '../session/splitState.ts'
import { useSplitChoices } from '../split/splitChoices.ts'
import { useStoredPrompt } from '../split/useStoredPrompt.ts'
import { useEditedBranches } from './editedBranches.ts'
import { useSplit } from './split.ts'

let world: Awaited<ReturnType<typeof startChatWorld>>
beforeEach(async () => world = await startChatWorld())
afterEach(() => world.stop())

const file = (id: string) => ({ id, isSelected: true })
/**
 * Gives one entry for each user message: its attachment ids, an empty list if it was stored with
 * none, or undefined if the column is null. The assertions tell the last two apart.
 */
const sentTo = async (splitId: string) => (await fetchChatSplitMessages(splitId)).filter(({ role }) => role === 'user').map(({ attachments }) => attachments?.map(({ id }) => id))

it('leaves a file that is meant for the next prompt with that, whatever goes out before it', async () => {
  const { session, split, splitId } = await world.openNewChat()
  const neighbour = await world.openSplit((await session.addNewSplit()).id)
  // While held, the neighbour keeps the prompt in waitingPrompts, which leaves time to change its
  // chosen files before it sends.
  const release = neighbour.hold()
  await useSplitChoices(splitId).load('attachments', [file('asked')])
  await useSplitChoices(neighbour.chatSplitId).load('attachments', [file('own')])
  // Chooses another file as soon as a message is written, while the persona's turn and the
  // neighbour's send are still to come.
  onTestFinished(openRoomForTest({ afterSend: [({ chatSplitId }) => useSplitChoices(chatSplitId).load('attachments', [file('later')])] }))
  const critic = { id: 'Critic', name: 'Critic', systemPrompt: { text: 'Criticise.' }, extras: null, isAutoResponder: true } as never
  // Closed again before 'Next' goes out, so that no persona message follows it and the last user
  // message is the prompt itself.
  const closeRoom = openRoomForTest({ answers: { activePersona: splitId => splitId === split.chatSplitId ? critic : null } })
  await split.submitAndSync({ prompt: 'Go' })
  await world.untilIdle(split)
  closeRoom()
  await useSplitChoices(neighbour.chatSplitId).load('attachments', [file('own'), file('later')])
  release()
  await vi.waitFor(() => expect(neighbour.waitingPrompts).toEqual([]))
  await world.untilIdle(neighbour)
  // The persona's turn adds the second user message, with no files although 'later' was chosen by
  // then. The neighbour sends the asking split's file joined with its own from the time of asking,
  // so 'later', added while it waited, stays out.
  expect([await sentTo(splitId), await sentTo(neighbour.chatSplitId)]).toEqual([[['asked'], []], [['asked', 'own']]])
  await split.submitAndSync({ prompt: 'Next' })
  await world.untilIdle(split)
  expect((await sentTo(splitId)).at(-1)).toEqual(['later'])
  await world.untilIdle(neighbour)
})

it('takes along what is still being read for a neighbour, to both', async () => {
  const { session, split, splitId } = await world.openNewChat()
  const neighbour = await world.openSplit((await session.addNewSplit()).id)
  // Chooses a file only when called for the neighbour, so the asking split can have it only if the
  // send waits for both splits before it collects files.
  onTestFinished(openRoomForTest({ beforeSend: [async id => id === neighbour.chatSplitId && useSplitChoices(id).choose('attachments', [file('read')])] }))
  await split.submitAndSync({ prompt: 'Go' })
  await Promise.all([split, neighbour].map(world.untilIdle))
  expect([await sentTo(splitId), await sentTo(neighbour.chatSplitId)]).toEqual([[['read']], [['read']]])
})

it('offers a prompt to the neighbours that were left before its files were there', async () => {
  const areRead = Promise.withResolvers<void>()
  onTestFinished(openRoomForTest({ beforeSend: [() => areRead.promise] }))
  const { session, split, splitId } = await world.openNewChat()
  const [neighbourId, lonerId] = [(await session.addNewSplit()).id, (await session.addNewSplit({ isSyncOn: false })).id]
  const { id } = session.activeConversation
  await useSplitChoices(splitId).load('attachments', [file('long')])
  const sent = split.submitAndSync({ prompt: 'Summarize' })
  // The conversation must be stored before it is left, or it could not be loaded again by its id
  // further down.
  await vi.waitFor(() => expect(session.activeConversation.isTransient).toBe(false))
  session.startTransientConversation({})
  areRead.resolve()
  await sent
  await world.untilIdle(split)

  await session.loadConversation({ conversationTextId: id })
  const [neighbour, loner] = [await world.openSplit(neighbourId), await world.openSplit(lonerId)]
  // The synced neighbour holds the prompt with its file until sendWaiting is called; the split
  // with sync off was offered nothing.
  expect([neighbour.waitingPrompts, loner.waitingPrompts]).toMatchObject([[{ text: 'Summarize', attachments: [file('long')] }], []])
  await neighbour.sendWaiting()
  await world.untilIdle(neighbour)
  expect(await sentTo(neighbourId)).toEqual([['long']])
})

it('sends what was sent just before another conversation opened, though its own was still loading', async () => {
  const { session } = await world.openNewChat()
  await session.saveActiveConversation()
  const { id } = session.activeConversation
  // Leaves once for a stored conversation and once for a new one. The split id is read before
  // leaving, because availableSplits then belongs to the other conversation, whose prompt must
  // stay empty.
  for (const leave of [() => session.loadConversation({ conversationTextId: id }), () => session.startTransientConversation({})]) {
    session.startTransientConversation({})
    const splitId = session.availableSplits[0]!.id
    const split = useSplit(splitId).sending
    // Not awaited on purpose: the submit has to start while this choice is still loading.
    void useSplitChoices(splitId).load('attachments', [file('own')])
    split.prompt = 'Go'
    const sent = split.submitAndSync({ prompt: 'Go' })
    await leave()
    expect(await sent).toBe(true)
    await world.untilIdle(split)
    expect([await sentTo(splitId), useSplitPrompt(session.availableSplits[0]!.id).value]).toEqual([[['own']], ''])
  }
})

it('leaves no file that was sent in the next new conversation, which had taken it over', async () => {
  await getWorkspaceDb().insert(schemaAttachments).values({ id: 'sent', type: 'document', name: 'Will', fileId: 'will.pdf' })
  const { session, split, splitId } = await world.openNewChat()
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  scope.run(() => useStoredPrompt(splitId))
  await useSplitChoices(splitId).load('attachments', [file('sent')])
  split.prompt = 'Go'
  const sent = split.submitAndSync({ prompt: 'Go' })
  session.startTransientConversation({})
  const heirId = session.availableSplits[0]!.id
  scope.run(() => useStoredPrompt(heirId))
  // Checks that the new conversation did inherit the unsent prompt and file; without this, the
  // empty values at the end would prove nothing.
  expect([useSplitPrompt(heirId).value, useSplitChoices(heirId).chosen.attachments]).toEqual(['Go', [file('sent')]])
  expect(await sent).toBe(true)
  await world.untilIdle(split)
  expect([await sentTo(splitId), useSplitPrompt(heirId).value, useSplitChoices(heirId).chosen.attachments]).toEqual([[['sent']], '', []])
})

it('names a conversation after its first reply, though the first prompt got none, by a model that answers', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { session, split, splitId } = await world.openNewChat('m-error')
  await split.submitAndSync({ prompt: 'Plan a weekend in Lisbon for two people who like food and hate queues' })
  await world.untilIdle(split)
  // The title is the first 60 characters of the prompt and an ellipsis, and no model was asked for
  // a better one after the failed reply.
  expect([session.activeConversation.title, world.titleRequests()]).toEqual(['Plan a weekend in Lisbon for two people who like food and ha…', []])
  await world.openSplit(splitId)
  await split.submitAndSync({ prompt: 'Again' })
  await vi.waitFor(() => expect(world.titleRequests()).toMatchObject([{ model: 'm-ok' }]))
  await world.untilIdle(split)
})

it('takes a conversation out of the archive with any new message, also when no model answers or another chat is open', async () => {
  const { session, split } = await world.openNewChat()
  await session.saveActiveConversation()
  const { id } = session.activeConversation
  // A missing conversation gives undefined, not null, so toBeNull cannot pass by accident.
  const archivedAt = async () => (await fetchConversationTextById(id)).unwrap()?.archivedAt
  await archiveConversationTexts([id], '2026-01-01 00:00:00')
  await split.submitAndSync({ prompt: 'Noted', asAssistant: true })
  await world.untilIdle(split)
  expect(await archivedAt()).toBeNull()

  await split.submitAndSync({ prompt: 'Go' })
  await world.untilIdle(split)
  const { continueGeneration, resendMessage } = useEditedBranches(split)
  // The resend looks up the leaf's parent, the user message, only when it is called, since
  // continuing may have changed the tree by then. Each pass archives anew because the one before
  // has undone it.
  for (const answerAgain of [continueGeneration, () => resendMessage(split.tree.findNodeInTree(split.leafNode!.branchParentId!)!)]) {
    await archiveConversationTexts([id], '2026-01-01 00:00:00')
    expect(await answerAgain()).toBe(true)
    await world.untilIdle(split)
    expect(await archivedAt()).toBeNull()
  }

  await archiveConversationTexts([id], '2026-01-01 00:00:00')
  const areRead = Promise.withResolvers<void>()
  onTestFinished(openRoomForTest({ beforeSend: [() => areRead.promise] }))
  const sent = split.submitAndSync({ prompt: 'Summarize' })
  // The send is still held here, so the prompt is written while another conversation is active;
  // the one to restore is that of the split, not the active one.
  session.startTransientConversation({})
  areRead.resolve()
  await sent
  await world.untilIdle(split)
  expect(await archivedAt()).toBeNull()
})
