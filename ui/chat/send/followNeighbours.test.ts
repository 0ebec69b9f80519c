/*
 * Runs two splits of one chat side by side and checks when a prompt sent in the first reaches the
 * second. Each test gets a fresh world, and a shared helper opens the pair and reads back what the
 * second split's model was asked. The tests then hold, stop or reopen the second split to see
 * which prompts wait, in which order they leave and what stays unsent.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { startChatWorld } from '#test/chatWorld.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { useSplitChoices } from '../split/splitChoices.ts'

let world: Awaited<ReturnType<typeof startChatWorld>>
beforeEach(async () => world = await startChatWorld())
afterEach(() => world.stop())

const textsOf = (prompts: { text: string }[]) => prompts.map(({ text }) => text)

async function openNeighbours() {
  const { session, split } = await world.openNewChat()
  const { id } = await session.addNewSplit()
  const other = await world.openSplit(id, 'm-slow')
  // The model name tells the neighbour's requests from those of the first split.
  const asked = () => world.chatRequests().filter(({ model }) => model === 'm-slow').map(({ messages }) => messages.at(-1).content)
  const ask = async (prompt: string) => {
    await split.submitAndSync({ prompt })
    // Waits for the asking split only, so the neighbour may still be writing and prompts can pile
    // up there.
    await world.untilIdle(split)
  }
  return { session, ask, other, otherId: id, asked }
}

it('asks what a neighbour was asked once the split is free, and leaves alone what is being written', async () => {
  const { session, ask, other, asked } = await openNeighbours()
  const hidden = await world.openSplit((await session.addNewSplit()).id)
  await session.hideSplit(hidden.chatSplitId)
  const release = other.hold()
  other.prompt = 'A draft'
  // With a draft in the box, a chosen file belongs to the draft, so the waiting prompt must have
  // no attachments.
  await useSplitChoices(other.chatSplitId).load('attachments', [{ id: 'for-the-draft', isSelected: true }])
  await ask('Go')
  expect([other.waitingPrompts, asked()]).toMatchObject([[{ text: 'Go', attachments: [] }], []])
  release()
  await vi.waitFor(() => expect(asked()).toEqual(['Go']))
  expect([other.waitingPrompts, other.prompt]).toEqual([[], 'A draft'])
  expect(hidden.tree.messageTree!.children).toEqual([])
  other.stopStreaming()
  await world.untilIdle(other)
})

it('keeps what waits after Stop and over a reload, until the user sends it or a neighbour asks again', async () => {
  const { session, ask, other, otherId, asked } = await openNeighbours()
  await ask('One')
  await world.untilFirstWords(other)
  for (const prompt of ['Two', 'Three', 'Four'])
    await ask(prompt)
  expect(textsOf(other.waitingPrompts)).toEqual(['Two', 'Three', 'Four'])
  other.stopStreaming()
  await world.untilIdle(other)
  // Index 1 of Two, Three, Four is Three, which leaves Two and Four to be stored.
  other.forgetWaiting(other.waitingPrompts[1]!.id)
  await vi.waitFor(() => expect(other.isSendingWaiting).toBe(false))

  const { id } = session.activeConversation
  session.startTransientConversation({})
  await session.loadConversation({ conversationTextId: id })
  const [first, again] = [await world.openSplit(session.availableSplits[0]!.id), await world.openSplit(otherId, 'm-slow')]
  // Reopening restores the list but sends nothing: One is still the only request.
  expect([textsOf(again.waitingPrompts), asked()]).toEqual([['Two', 'Four'], ['One']])
  const untilAnswered = async (last: string) => {
    await vi.waitFor(() => expect(asked().at(-1)).toBe(last))
    await world.untilFirstWords(again)
    expect(again.prompt).toBe('')
  }
  // Not awaited, because it goes on to Four after Two unless the reply is stopped.
  void again.sendWaiting()
  await untilAnswered('Two')
  again.stopStreaming()
  await world.untilIdle(again)
  // Five joins the end of the list and restarts sending, so Four leaves first.
  await first.submitAndSync({ prompt: 'Five' })
  await untilAnswered('Four')
  expect(textsOf(again.waitingPrompts)).toEqual(['Five'])
  again.stopStreaming()
  await Promise.all([first, again].map(world.untilIdle))
  expect(again.tree.collectLineageMessageNodesInTree(again.leafNode!.id).filter(({ role }) => role === 'user').map(({ content }) => getMessageContentText(content))).toEqual(['One', 'Two', 'Four'])
})
