/*
 * Hydrates a session stored in an older form and checks which attachments its split then has
 * chosen for the next prompt.
 */
import { expect, it } from 'vitest'
import { startChatWorld } from '#test/chatWorld.ts'
import { useSplitChoices } from '#ui/chat/split/splitChoices.ts'
import { Result } from '#ui/core/result.ts'
import { saveAttachments } from '#ui/data/attachments/attachments.ts'
import { getImageStudioSplitUiState, hydrateMediaStudioState } from './mediaSession.ts'

/** As the version before this one has stored it. */
const imageStudioState = {
  activeImageIds: ['fox', 'clip'],
  additionalContext: [{ id: 'owl', enabled: false }, { id: 'hare', enabled: true }, { id: 'fox', enabled: false }, { id: 'deleted', enabled: true }],
}

// Null lets hydration fill the list from the stored state, while an empty list is already a choice
// and stays. Fox is selected although its context item is disabled, because it is among the active
// images; owl is only in the context and disabled, so it comes back unselected.
it.each([
  ['sends the pictures that an older version kept for the next prompt', null, [{ id: 'fox', isSelected: true }, { id: 'owl', isSelected: false }, { id: 'hare', isSelected: true }]],
  ['sends nothing where the user has taken all away', [], []],
])('%s', async (_, attachments, expected) => {
  const world = await startChatWorld()
  const { session, splitId } = await world.openNewChat()
  // The id 'deleted' gets no row here and so drops out of the result, as does clip, because its
  // type is a video.
  await Result.orThrow(saveAttachments(['fox', 'owl', 'hare', 'clip'].map(id => ({ id, name: id, fileId: id, type: id === 'clip' ? 'document' : 'image', metadata: { type: id === 'clip' ? 'video/mp4' : 'image/png', size: 1 } }))))
  await session.setChatSplitAttributesByKey(splitId, 'attachments', attachments)
  await session.setChatSplitAttributesByKey(splitId, 'extras', { imageStudioState })
  await hydrateMediaStudioState(getImageStudioSplitUiState(splitId))
  expect(useSplitChoices(splitId).chosen.attachments).toEqual(expected)
  await world.stop()
})
