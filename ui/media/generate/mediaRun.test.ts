import type { MediaOutcome } from './mediaRequest.ts'
import { expect, it, vi } from 'vitest'
import { startChatWorld } from '#test/chatWorld.ts'
import { fetchConversationTextChatSplitById } from '#ui/data/conversations/chatSplits.ts'
import { getImageStudioSplitUiState } from '../session/mediaSession.ts'
import { noteJob, runMedia } from './mediaRun.ts'

const DAY_MS = 24 * 3_600_000

it('keeps where a video can be fetched as long as only its service did not answer', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const world = await startChatWorld()
  const { split, splitId } = await world.openNewChat()
  await split.submitAndSync({ prompt: 'Hi' })
  await world.untilIdle(split)
  const session = getImageStudioSplitUiState(splitId)
  const model = { id: 'film', name: 'Film', providerId: 'record', metadata: { purpose: { video: true } } } as never

  async function leftAfter(id: string, outcome: MediaOutcome, age = 0) {
    const entry = { id, prompt: 'Waves', run: { startedAt: Date.now() - age, modelId: 'film', providerId: 'record' } }
    await runMedia(session, entry, { models: [model], count: 1 }, async () => {
      await noteJob(session, entry, { operation: id })
      return [{ ...outcome, model, items: [] }]
    })
    const { extras } = (await fetchConversationTextChatSplitById(splitId)).unwrap()!
    return (extras!.imageStudioState as unknown as typeof session.state).promptHistory.find(entry => entry.id === id)?.run?.job
  }
  expect(await leftAfter('away', { errorMessage: 'Failed to fetch', isUnreached: true })).toEqual({ operation: 'away' })
  expect(await leftAfter('refused', { errorMessage: 'Refused' })).toBeUndefined()
  expect(await leftAfter('old', { errorMessage: 'Failed to fetch', isUnreached: true }, 8 * DAY_MS)).toBeUndefined()
  await world.stop()
})
