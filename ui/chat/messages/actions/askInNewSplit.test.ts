/*
 * Checks, in a started chat world, which prompt a new split receives when it is opened from a
 * reply and from the user's own message.
 */
import { expect, it, onTestFinished } from 'vitest'
import { startChatWorld } from '#test/chatWorld.ts'
import { askInNewSplit } from './askInNewSplit.ts'

it('makes a reply a prompt that calls for no variables, and leaves those of the user', async () => {
  const world = await startChatWorld()
  onTestFinished(() => world.stop())
  const { session, split, splitId } = await world.openNewChat()
  await split.submitAndSync({ prompt: 'Ask {VORN_SHOP} about {VORN_KEY}' })
  await world.untilIdle(split)
  const reply = split.leafNode!
  await split.tree.updateMessageNode(reply.id, { content: [{ type: 'text', text: 'Your key is {VORN_KEY}' }] })
  for (const node of [reply, split.tree.findNodeInTree(reply.branchParentId!)!])
    await askInNewSplit(node, splitId)
  // The first split is the original chat. The reply's brace gets a blank behind it, so it no
  // longer names a variable.
  expect(session.availableSplits.slice(1).map(({ id }) => session.promptHolds.get(id))).toEqual(['Your key is { VORN_KEY}', 'Ask {VORN_SHOP} about {VORN_KEY}'])
})
