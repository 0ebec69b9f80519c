/*
 * Runs one slow picture request in a simulated chat and stops it midway. The reply must first end
 * as aborted with no picture stored, and the same message must later gain the picture.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { startChatWorld } from '#test/chatWorld.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { fetchChatSplitMessages } from '#ui/data/conversations/messages.ts'

// The stand-in passes for a service elsewhere, which is paid for what it was asked.
vi.mock('#ui/models/registry/isLocalHost.ts', () => ({ isLocalHost: () => false }))

it('ends the reply at once when it is stopped, and hangs the picture under it that comes all the same', async () => {
  const world = await startChatWorld()
  onTestFinished(() => world.stop())
  const drawn: unknown[] = []
  onTestFinished(openRoomForTest({ answers: { attachmentsOfReply: async ({ files }) => {
    drawn.push(...files)
    return [{ id: 'picture', isSelected: true }]
  } } }))
  const { split, splitId } = await world.openNewChat('m-image-slow')
  const lastMessage = async () => (await fetchChatSplitMessages(splitId)).at(-1)
  void split.submitAndSync({ prompt: 'Draw a fox' })
  // The stop has to fall while the request is under way, so the test waits until the service has
  // received it.
  await vi.waitFor(() => expect(world.pictureRequests()).toHaveLength(1), 5000)
  split.stopStreaming()
  await world.untilIdle(split)
  await vi.waitFor(async () => expect(await lastMessage()).toMatchObject({ extras: { isStreaming: false, status: 'aborted' } }))
  // This has to be checked before the second wait, during which the late picture fills `drawn`.
  expect(drawn).toEqual([])
  await vi.waitFor(async () => expect(await lastMessage()).toMatchObject({ attachments: [{ id: 'picture' }] }), 6000)
  expect(drawn).toHaveLength(1)
})
