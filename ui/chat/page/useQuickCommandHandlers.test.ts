/*
 * Runs quick commands in a started chat and checks where they end up: which message an edit opens,
 * and what the model receives after a compression that failed. Both tests send a prompt, wait
 * until the split is idle, call the composable in an effect scope and emit a command on the shared
 * bus with the context it returned. Stopping the scope takes the handlers off that bus, which
 * outlives the single test.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { effectScope } from 'vue'
import { startChatWorld } from '#test/chatWorld.ts'
import { Result } from '#ui/core/result.ts'
import { quickCommandBus } from '../quickCommands/quickCommandBus.ts'
import { quickCommandRegistry } from '../quickCommands/quickCommandRegistry.ts'
import * as contextShieldSummary from '../send/contextShieldSummary.ts'
import { useQuickCommandHandlers } from './useQuickCommandHandlers.ts'

it('edits what the user has written to a crew, and not what the program has asked its members', async () => {
  const world = await startChatWorld()
  onTestFinished(() => world.stop())
  const { split, splitId } = await world.openNewChat()
  await split.submitAndSync({ prompt: 'Hello' })
  await world.untilIdle(split)
  const reply = split.leafNode!
  // This makes the latest message with the user role a hidden one that nobody typed, so a search
  // by role alone would stop here and never reach 'Hello'.
  await split.tree.appendAndSaveMessageNode({ role: 'user', content: [{ type: 'text', text: 'Respond as "Eve"' }], visibility: 'hidden', extras: { hiddenFromCrewContext: true } }, reply)
  const [editMessage, applyMessageAction] = [vi.fn(), vi.fn()]
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const { context } = scope.run(() => useQuickCommandHandlers(splitId, { applyMessageAction } as never, editMessage))!
  await quickCommandBus.emit({ command: quickCommandRegistry.get('edit-user')!, context: context.value, timestamp: 0 })
  expect(editMessage).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ id: reply.branchParentId }))
  // The prompt 'Hello' is not hidden, so no action to show it again comes before the edit.
  expect(applyMessageAction).not.toHaveBeenCalled()
})

it('shields nothing from the model when it gets no summary of that, and takes no prompt before', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const world = await startChatWorld()
  onTestFinished(() => world.stop())
  const { split, splitId } = await world.openNewChat()
  await split.submitAndSync({ prompt: 'I am Eva' })
  await world.untilIdle(split)
  // A promise left pending holds the command in the middle of its work until the test settles it.
  const summary = Promise.withResolvers<Result<never>>()
  const summarize = vi.spyOn(contextShieldSummary, 'generateContextShieldSummary').mockReturnValue(summary.promise)
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const { context } = scope.run(() => useQuickCommandHandlers(splitId, { applyMessageAction: vi.fn() } as never, vi.fn()))!
  // Not awaited yet, because `emit` settles only after the handler, which is still waiting for the
  // summary.
  const compressed = quickCommandBus.emit({ command: quickCommandRegistry.get('compress')!, context: context.value, timestamp: 0 })
  await vi.waitFor(() => expect(summarize).toHaveBeenCalled())
  expect(await split.submitAndSync({ prompt: 'Too early' })).toBe(false)
  summary.resolve(Result.err(new Error('offline')))
  await compressed
  await split.submitAndSync({ prompt: 'Who am I?' })
  await world.untilIdle(split)
  // The reply goes to the model in its own words, and 'Too early' has left no message behind.
  expect(world.chatRequests().at(-1).messages.map(({ content }: { content: string }) => content)).toEqual(['I am Eva', 'You said: I am Eva', 'Who am I?'])
})
