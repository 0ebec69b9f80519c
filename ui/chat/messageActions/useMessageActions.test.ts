import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createApp, effectScope } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { startChatWorld } from '#test/chatWorld.ts'
import { getMessageContentText } from '#ui/data/branches/messageContent.ts'
import { fetchChatSplitMessages } from '#ui/data/conversations/messages.ts'
import { useMessageActions } from './useMessageActions.ts'

let world: Awaited<ReturnType<typeof startChatWorld>>
let scope = effectScope()
beforeEach(async () => {
  world = await startChatWorld()
  scope = effectScope()
})
afterEach(() => {
  scope.stop()
  return world.stop()
})

const textOf = ({ content }: Pick<MessageNode, 'content'>) => getMessageContentText(content)

function actionsOf({ splitId, split }: Pick<Awaited<ReturnType<typeof world.openNewChat>>, 'splitId' | 'split'>) {
  const router = createRouter({ history: createMemoryHistory(), routes: [{ path: '/:all(.*)', component: {} }] })
  return createApp({}).use(router).runWithContext(() => scope.run(() => useMessageActions(splitId, split))!)
}

/** A chat with a prompt, its reply, and under that three branches: a, b with b1 and b2 below it, c. */
async function openBranchedChat() {
  const { split, splitId, session } = await world.openNewChat()
  await split.submitAndSync({ prompt: 'Hello' })
  await world.untilIdle(split)
  const fork = split.leafNode!
  const add = async (text: string, parent: MessageNode) => (await split.tree.appendAndSaveMessageNode({ role: 'user', content: [{ type: 'text', text }], branchParentId: parent.id }, parent)).unwrap()
  const a = await add('a', fork)
  const b = await add('b', fork)
  const c = await add('c', fork)
  await add('b1', b)
  const b2 = await add('b2', b)
  return { split, splitId, session, actions: actionsOf({ splitId, split }), fork, messages: { a, b, c, b2 } }
}

it.each([
  { deleted: ['a'], shown: 'b2', siblings: ['b', 'c'] },
  // Those below it come after "c", as they are younger.
  { deleted: ['b'], shown: 'b2', siblings: ['a', 'c', 'b1', 'b2'] },
  { deleted: ['b2'], shown: 'b1', siblings: ['a', 'b', 'c'] },
  { deleted: ['a', 'b', 'b2'], shown: 'b1', siblings: ['c', 'b1'] },
] as const)('shows the same branch after $deleted is deleted, as far as it is left', async ({ deleted, shown, siblings }) => {
  const { split, actions, fork, messages } = await openBranchedChat()
  split.tree.setActiveLineagePathIndexForNode(fork.id, 1)
  split.tree.setActiveLineagePathIndexForNode(messages.b.id, 1)
  await actions.applyMiniMapAction('DELETE_MESSAGES', deleted.map(name => messages[name].id))
  expect(split.tree.findNodeInTree(fork.id)!.children.map(textOf)).toEqual(siblings)
  expect(textOf(split.leafNode!)).toBe(shown)
})

it('copies chosen messages into a new split, one below the other, beside their own conversation only', async () => {
  const { session, splitId, actions, messages } = await openBranchedChat()
  const chosen = [messages.c.id, messages.b2.id]
  await actions.applyMiniMapAction('CLONE_INTO_SPLIT', chosen)
  const copy = session.availableSplits.find(({ id }) => id !== splitId)!
  const [first, second, ...others] = await fetchChatSplitMessages(copy.id)
  expect([first!, second!].map(({ content, branchParentId }) => [getMessageContentText(content), branchParentId])).toEqual([['b2', null], ['c', first!.id]])
  expect(others).toEqual([])

  const cloning = actions.applyMessageAction('CLONE_ANCESTORS_TO_NEW_SPLIT', messages.c)
  session.startTransientConversation({})
  await cloning
  expect(session.availableSplits).toHaveLength(1)
})

it('stops a reply that is deleted while it is written', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const chat = await world.openNewChat('m-slow')
  const { split, splitId } = chat
  await split.submitAndSync({ prompt: 'Count' })
  await vi.waitFor(() => expect(textOf(split.leafNode!)).not.toBe(''), { timeout: 10_000 })
  await actionsOf(chat).applyMessageAction('DELETE_CURRENT_MESSAGE', split.leafNode!)
  await vi.waitFor(() => expect(split.isStreaming).toBe(false), { timeout: 5000 })
  expect(await fetchChatSplitMessages(splitId)).toHaveLength(1)
})

it('takes no prompt while it sums up what a shield hides, until it is done or stopped', async () => {
  const { session, split, splitId } = await world.openNewChat('m-slow')
  await session.saveActiveConversation()
  const leaf = (await split.tree.appendAndSaveMessageNode({ role: 'user', content: [{ type: 'text', text: 'Hello' }], branchParentId: null }, split.leafNode!)).unwrap()
  const summarized = actionsOf({ splitId, split }).shieldMessage(leaf, true)
  await vi.waitFor(() => expect(world.chatRequests()).toHaveLength(1))
  await split.submitAndSync({ prompt: 'Next' })
  expect(world.chatRequests()).toHaveLength(1)
  split.stopStreaming()
  expect(await summarized).toBe(false)
  expect(split.isBusy).toBe(false)
  expect(split.tree.findNodeInTree(leaf.id)!.contextShieldInfo).toEqual({ isEnabled: true, isSummarizing: false })
})
