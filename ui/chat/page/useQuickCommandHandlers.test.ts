import { expect, it, onTestFinished, vi } from 'vitest'
import { effectScope } from 'vue'
import { startChatWorld } from '#test/chatWorld.ts'
import { quickCommandBus } from '#ui/chat/quickCommands/quickCommandBus.ts'
import { quickCommandRegistry } from '#ui/chat/quickCommands/quickCommandRegistry.ts'
import { useQuickCommandHandlers } from './useQuickCommandHandlers.ts'

it('edits what the user has written to a crew, and not what the program has asked its members', async () => {
  const world = await startChatWorld()
  onTestFinished(() => world.stop())
  const { split, splitId } = await world.openNewChat()
  await split.submitAndSync({ prompt: 'Hello' })
  await world.untilIdle(split)
  const reply = split.leafNode!
  await split.tree.appendAndSaveMessageNode({ role: 'user', content: [{ type: 'text', text: 'Respond as "Eve"' }], branchParentId: reply.id, visibility: 'hidden', extras: { hiddenFromCrewContext: true } }, reply)
  const [editMessage, applyMessageAction] = [vi.fn(), vi.fn()]
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const { context } = scope.run(() => useQuickCommandHandlers(splitId, { applyMessageAction } as never, editMessage))!
  await quickCommandBus.emit({ command: quickCommandRegistry.get('edit-user')!, context: context.value, timestamp: 0 })
  expect(editMessage).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ id: reply.branchParentId }))
  expect(applyMessageAction).not.toHaveBeenCalled()
})
