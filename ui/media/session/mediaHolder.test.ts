/*
 * Runs the holder against two splits of one chat: one whose session is hydrated in memory, and one
 * known only by its stored row, since removal takes a different path for each. Both rows start
 * with the same two outputs.
 */
import type { NewOutput } from './mediaState.ts'
import { expect, it } from 'vitest'
import { startChatWorld } from '#test/chatWorld.ts'
import { Result } from '#ui/core/result.ts'
import { fetchConversationTextChatSplitById, updateConversationTextChatSplit } from '#ui/data/conversations/chatSplits.ts'
import { mediaHolder } from './mediaHolder.ts'
import { getImageStudioSplitUiState, hydrateMediaStudioState } from './mediaSession.ts'
import { addGeneration, readMediaState } from './mediaState.ts'

it('knows the outputs of sessions, and takes one out of open and closed ones', async () => {
  const world = await startChatWorld()
  const { session: chat, split, splitId } = await world.openNewChat()
  const closedId = (await chat.addNewSplit()).id
  await split.submitAndSync({ prompt: 'Hi' })
  await world.untilIdle(split)
  const state = readMediaState()
  addGeneration(state, ['fox', 'owl'].map(attachmentId => ({ attachmentId }) as NewOutput))
  for (const id of [splitId, closedId])
    await Result.orThrow(updateConversationTextChatSplit(id, { extras: { imageStudioState: { ...state, spotlightImageIds: ['fox'] } } }))
  const open = getImageStudioSplitUiState(splitId)
  await hydrateMediaStudioState(open)
  // Hydration drops outputs whose attachments are not in the library, and fox and owl were never
  // saved there, so the history is put back by hand.
  open.state.history = state.history

  const found = await mediaHolder.find('fox')
  expect(found.map(({ id }) => id).sort()).toEqual([splitId, closedId].sort())
  for (const association of found)
    await Result.orThrow(mediaHolder.remove({ ...association, holder: mediaHolder.id }, 'fox'))
  // The search reads stored rows, so this also shows that removing from the open session has
  // written its state before returning.
  expect([await mediaHolder.find('fox'), (await mediaHolder.find('owl')).length]).toEqual([[], 2])
  expect(open.state.history).toMatchObject([{ attachmentId: 'owl' }])
  // Only fox was on the stage. With it gone, the stage falls back to what is left of the latest
  // generation, which is owl.
  expect((await fetchConversationTextChatSplitById(closedId)).unwrap()?.extras?.imageStudioState).toMatchObject({ spotlightImageIds: ['owl'] })
  await world.stop()
})
