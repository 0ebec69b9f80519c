/*
 * Tests what useMessageSave tells the user around saving an edited message, against a chat world
 * started anew for each test. Each test sends a first prompt and waits until the split is idle,
 * then runs the composable inside an app that provides the split's services, since it gets them by
 * injection. Toast calls are spied on, so both the notices and their buttons can be checked.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createApp } from 'vue'
import { startChatWorld } from '#test/chatWorld.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { useEditedBranches } from '../../send/editedBranches.ts'
import { useActiveTextConversationSession } from '../../session/activeTextConversationSession.ts'
import { SPLIT_SERVICES } from '../../split/splitServices.ts'
import { useMessageSave } from './useMessageSave.ts'

let world: Awaited<ReturnType<typeof startChatWorld>>
beforeEach(async () => void (world = await startChatWorld()))
afterEach(() => world.stop())

it.each([
  ['', true, 0],
  [', and tells a user who sees another split in a narrow window', false, 1],
])('takes an edited prompt for saved also when the model then fails to answer it%s', async (_, isInSight, count) => {
  vi.spyOn(document, 'getElementById').mockReturnValue({ checkVisibility: () => isInSight } as HTMLElement)
  const told = vi.spyOn(useAppToast(), 'add')
  const { split } = await world.openNewChat('m-error')
  await split.submitAndSync({ prompt: 'A' })
  await world.untilIdle(split)
  await vi.waitFor(() => expect(told).toHaveBeenCalledTimes(count))
  // The spy still calls the real service, and keeps its result so that the test can wait for the
  // failure itself.
  const saved = vi.fn(useEditedBranches(split).saveUserMessageAsBranch)
  const { saveAsBranch } = createApp({}).provide(SPLIT_SERVICES.SAVE_USER_MESSAGE_AS_BRANCH, saved).runWithContext(useMessageSave)

  // True although the model fails: the promise resolves as soon as the reply's node is created,
  // before the outcome is known.
  expect(await saveAsBranch(split.tree.messageTree!.children[0]!, 'B')).toBe(true)
  expect(await saved.mock.results[0]!.value).toMatchObject({ isErr: true })
  // Lets pending promise callbacks run, so that a notice from saveAsBranch is counted below.
  await Promise.resolve()
  expect(split.tree.messageTree!.children).toHaveLength(2)
  // One notice for the first failed prompt and one for the branch, or none at all while the split
  // is in sight.
  expect(told).toHaveBeenCalledTimes(2 * count)
})

it.each([
  ['the model answers another prompt', (send: () => unknown) => send()],
  ['another conversation opens', () => useActiveTextConversationSession().startTransientConversation({})],
])('offers to ask a corrected prompt again, until %s', async (_, goOn) => {
  const { split } = await world.openNewChat()
  await split.submitAndSync({ prompt: 'A' })
  await world.untilIdle(split)
  const [told, removed] = [vi.spyOn(useAppToast(), 'add'), vi.spyOn(useAppToast(), 'remove')]
  const { saveInPlace } = createApp({})
    .provide(SPLIT_SERVICES.UPDATE_MESSAGE_NODE, split.tree.updateMessageNode)
    .provide(SPLIT_SERVICES.RESEND_MESSAGE, useEditedBranches(split).resendMessage)
    .runWithContext(useMessageSave)

  await saveInPlace(split.tree.messageTree!.children[0]!, 'B')
  // Presses the button of the latest toast, which sends the corrected prompt again.
  told.mock.lastCall![0].action!.run()
  await vi.waitFor(() => expect(world.chatRequests().at(-1).messages).toEqual([{ role: 'user', content: 'B' }]))
  await world.untilIdle(split)

  await saveInPlace(split.tree.messageTree!.children[0]!, 'C')
  // Forgets that the first offer was removed when its answer began; only the offer for 'C' counts
  // from here.
  removed.mockClear()
  await goOn(() => split.submitAndSync({ prompt: 'D' }))
  await vi.waitFor(() => expect(removed).toHaveBeenCalledWith(told.mock.lastCall![0]))
})
